#pragma once

#include <cstdint>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync::recovery {

// Operations whose answer was lost for good: a full snapshot, given as the server's records, tells what became of them.
[[nodiscard]] Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope,
                                     const std::vector<Json>& entries);

}  // namespace library::sync::recovery
