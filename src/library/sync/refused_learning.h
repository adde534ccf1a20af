#pragma once

#include <cstdint>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

// A study run or test can't go on step by step once its route has changed, or another device went on with it. What was
// done here is then sent as a whole, like learning from before the account.
[[nodiscard]] Result<void> carry_refused_learning(sql::Transaction& transaction, std::int64_t scope, std::int64_t now);

}  // namespace library::sync
