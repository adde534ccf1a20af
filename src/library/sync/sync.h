#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/sync/command.h"
#include "library/workspace.h"

namespace library::sync {

// One request, outside any transaction. The workspace gets its row if it has none.
[[nodiscard]] Result<Json> run(Workspace workspace, const Command& command);

// What the interface needs to plan a run and to tell how the last one went.
[[nodiscard]] Result<Json> state(sql::Connection& connection, std::int64_t scope);

}  // namespace library::sync
