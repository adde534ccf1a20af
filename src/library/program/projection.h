#pragma once

#include "library/program/materials.h"

namespace library::program {

// The program as the learner sees it: the newest state from the server, with every action on it that the server hasn't
// applied yet. The first one that no longer fits ends the view, and "problem" says why.
[[nodiscard]] Result<Json> project(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                   const Materials& materials);
// The same of the material on this device.
[[nodiscard]] Result<Json> view(sql::Connection& connection, std::int64_t scope, const std::string& id);

}  // namespace library::program
