#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/context.h"

namespace library::program {

// An action on its way into the queue.
struct Step {
    sql::Connection& connection;
    std::int64_t scope;
    const Context& context;
    const std::string& program;  // the participation
    std::string_view action;
    const Json& change;               // as the interface sent it
    const Json& view;                 // the program as it stands
    Json payload;                     // what the server is told
    Json receipt;                     // what the action changed here
    std::vector<std::int64_t> after;  // operations that the server must have applied before
};

// Refuses an action that doesn't fit the program (Conflict), and completes its payload and receipt.
[[nodiscard]] Result<void> check(Step& step);

}  // namespace library::program
