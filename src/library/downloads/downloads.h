#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "library/downloads/command.h"
#include "library/workspace.h"

namespace library::downloads {

// One request, outside any transaction. The workspace gets its row if it has none.
[[nodiscard]] Result<Json> run(Workspace workspace, Command command);

}  // namespace library::downloads
