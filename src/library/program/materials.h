#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What was downloaded of a learning program.
namespace library::program {

struct Materials {
    Json snapshot;
    std::string checksum;
};

enum class Unusable { Refused, Accepted };

// Missing without a download that can be read; ProgramRefreshing while it is being renewed, unless that is accepted.
[[nodiscard]] Result<Materials> downloaded(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                           Unusable unusable = Unusable::Refused);
[[nodiscard]] Result<bool> is_ready(sql::Connection& connection, std::int64_t scope, const std::string& id);

}  // namespace library::program
