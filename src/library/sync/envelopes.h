#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/sync/command.h"

namespace library::sync {

// The next operation to send: {"envelope", "fingerprint", "assetRefs", "operationId"}, or null. What was offered once
// is frozen, and offered in the same bytes until the server has answered. Before a deck's deletion it is
// {"readFirst": true}, until the request says that the server's changes were just read.
[[nodiscard]] Result<Json> prepare(sql::Transaction& transaction, std::int64_t scope, const Prepare& request);

// The server reads a section's `requirements` only when there are some. True: the payload was changed.
bool omit_null_route_requirements(Json& payload);

}  // namespace library::sync
