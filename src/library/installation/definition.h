#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::installation {

// What the server would say about learning a route, built on the device for the profile that has no server.
struct Definition {
    std::string deck_id;
    Json learning;  // {"study", "test", "diagnostic"}, each with a checksum over its exact JSON text
};

// None when the scope isn't the installation profile's or the route isn't one of its routes.
[[nodiscard]] Result<std::optional<Definition>> definition(sql::Connection& connection, std::int64_t scope,
                                                           const std::string& route);

}  // namespace library::installation
