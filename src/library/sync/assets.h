#pragma once

#include <cstdint>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

// Deletes the image rows that no card, queued edit or server version needs any more. The files go with the next
// recovery of the image store.
Result<void> cleanup_assets(sql::Connection& connection, std::int64_t scope);

}  // namespace library::sync
