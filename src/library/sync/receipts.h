#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

// Records the server's answer to an operation that was sent, once and for all. An answer to other bytes than those
// frozen, or a second and different answer, is a conflict.
[[nodiscard]] Result<void> acknowledge(sql::Transaction& transaction, std::int64_t scope, const Json& receipt);

}  // namespace library::sync
