#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Work on what another device deleted meanwhile. The server can't take it any more, so it goes on under a new id.
namespace library::sync {

// Keeps a card, selection or route that was written here, before its conflict ends with the deletion. A card of a
// deleted deck comes into a deck of its own kind: one for all that was saved from it. False: there is nothing to keep.
[[nodiscard]] Result<bool> rescue(sql::Transaction& transaction, std::int64_t scope, const Json& conflict);

}  // namespace library::sync
