#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/context.h"

// How much a workspace may hold. An edit is refused only for what it adds: a workspace already over a limit can still
// be read, changed and cut down.
namespace library::quota {

// Personal cards, their recall items, and the bytes of their images.
using Usage = std::array<std::int64_t, 3>;

// None when the context sets no limits. Where the server has counted up to a revision, only what came after it.
[[nodiscard]] Result<std::optional<Usage>> usage(sql::Connection& connection, std::int64_t scope,
                                                 const Context& context);

// After a change, with the usage from before it.
[[nodiscard]] Result<void> check(sql::Connection& connection, std::int64_t scope, const Context& context,
                                 const std::optional<Usage>& before);

}  // namespace library::quota
