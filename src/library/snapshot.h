#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// Everything the interface shows of one library at once: decks, folders, cards without their documents, routes, the
// server's catalog, downloaded programs, and the number of edits the server has yet to apply.
[[nodiscard]] Result<Json> snapshot(sql::Connection& connection, std::int64_t scope);

// Another text than a snapshot's "version" once anything was stored since, whoever did it.
[[nodiscard]] Result<std::string> version(sql::Connection& connection);

}  // namespace library
