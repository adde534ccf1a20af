#pragma once

#include <cstdint>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::downloads {

// Removes what is on this device only because of downloads, once no download lists it and no queued edit needs it.
[[nodiscard]] Result<void> prune_members(sql::Transaction& transaction, std::int64_t scope);

}  // namespace library::downloads
