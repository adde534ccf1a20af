#pragma once

#include "library/context.h"
#include "library/program/command.h"
#include "library/program/materials.h"

// What the learner does in a program. Each action is checked against the program as the learner sees it, and queued for
// the server with what it changed here; the view replays it until the server has applied it.
namespace library::program {

// Outside any transaction: the check and the record see the same state. A repeated request answers as receipt() does.
[[nodiscard]] Result<Json> commit(sql::Connection& connection, std::int64_t scope, const Context& context,
                                  const Commit& request);
// What became of an action: the server's answer, or {"status": "pending"} with the "code" of what holds it back.
[[nodiscard]] Result<Json> receipt(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                   const std::string& operation);

}  // namespace library::program
