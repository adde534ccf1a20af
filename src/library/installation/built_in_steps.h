#pragma once

#include <cstdint>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::installation_history {

// The built-in deck stays on the device, and its cards leave the selections. So they leave the runs and tests on those
// selections too, which the server would otherwise refuse together with the answers on the learner's own cards. `from`
// has the built-in deck, `to` the carried-over runs and tests.
[[nodiscard]] Result<void> leave_built_in_steps(sql::Connection& connection, std::int64_t from, std::int64_t to);

}  // namespace library::installation_history
