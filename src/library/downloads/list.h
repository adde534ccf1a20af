#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "library/workspace.h"

namespace library::downloads {

// Every download with its state, what should be here and what must not, and the room there is.
[[nodiscard]] Result<Json> list(const Workspace& workspace);

}  // namespace library::downloads
