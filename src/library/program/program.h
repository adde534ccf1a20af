#pragma once

#include "library/context.h"
#include "library/program/command.h"
#include "library/program/materials.h"

namespace library::program {

// One request, outside any transaction.
[[nodiscard]] Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context,
                               const Command& command);

}  // namespace library::program
