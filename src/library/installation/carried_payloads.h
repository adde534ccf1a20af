#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What the server is told of a study run or test that was made on the device before it had an account: the same
// learning, with the server's own ids. None: something it speaks of isn't known to the server yet.
namespace library::installation_history {

[[nodiscard]] Result<std::optional<Json>> run_payload(sql::Connection& connection, std::int64_t scope,
                                                      const std::string& id);
[[nodiscard]] Result<std::optional<Json>> test_payload(sql::Connection& connection, std::int64_t scope,
                                                       const std::string& id);

}  // namespace library::installation_history
