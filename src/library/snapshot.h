#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// Everything the interface shows of one library at once: decks, folders, cards without their documents, routes, the
// server's catalog, downloaded programs, and the number of edits the server has yet to apply.
[[nodiscard]] Result<Json> snapshot(sql::Connection& connection, std::int64_t scope);

}  // namespace library
