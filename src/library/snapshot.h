#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// What the interface shows of a library's materials: decks, with the numbers of their cards, folders, the server's
// catalog, downloaded programs, and the number of edits the server has yet to apply.
[[nodiscard]] Result<Json> overview(sql::Connection& connection, std::int64_t scope);

// The same with all cards, without their documents, and routes: with thousands of cards many times as much.
[[nodiscard]] Result<Json> snapshot(sql::Connection& connection, std::int64_t scope);

// Another text than a snapshot's "version" once anything was stored since, whoever did it.
[[nodiscard]] Result<std::string> version(sql::Connection& connection);

}  // namespace library
