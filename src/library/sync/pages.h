#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/sync/command.h"

// What the server sends comes in pages. A page of changes is taken in at once; a snapshot is collected and taken in
// with its last page.
namespace library::sync {

// The page, its cursor and how far learning has come there: all of it or nothing.
[[nodiscard]] Result<void> apply_page(sql::Connection& connection, std::int64_t scope, const Apply& page);

// Where an interrupted snapshot goes on: {"token", "offset", "scope"}, or null.
[[nodiscard]] Result<Json> snapshot_state(sql::Connection& connection, std::int64_t scope);
[[nodiscard]] Result<void> stage_snapshot(sql::Connection& connection, std::int64_t scope, const StageSnapshot& page);

}  // namespace library::sync
