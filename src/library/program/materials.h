#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Learning programs as the downloads left them on this device. `id` is always that of the participation.
namespace library::program {

struct Materials {
    Json snapshot;         // the server's document of the program
    std::string checksum;  // of the version of the material that the snapshot belongs to
};

enum class Unusable { Refused, Accepted };

// Missing when the program isn't on this device, ProgramRefreshing while it is being downloaded anew. With
// Unusable::Accepted the latter is handed out too.
[[nodiscard]] Result<Materials> downloaded(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                           Unusable unusable = Unusable::Refused);
// Whether the program is there to be worked with.
[[nodiscard]] Result<bool> is_ready(sql::Connection& connection, std::int64_t scope, const std::string& id);

// The version of a module as the route has it.
std::optional<std::int64_t> module_version(const Json& route, const Json& module);
// The diagnostic test that waits for the module and version of an action. Null: there is none.
const Json* prepared_test(const Json& view, const Json& payload);

}  // namespace library::program
