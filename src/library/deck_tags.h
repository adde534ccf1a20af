#pragma once

#include "base/json.h"
#include "library/workspace.h"

namespace library {

// Renames a tag on every card of a deck, or removes it: `change` is {id, tag, title}, without a title to remove.
[[nodiscard]] Result<void> change_deck_tag(sql::Transaction& transaction, const Workspace& workspace,
                                           const Json& change);

}  // namespace library
