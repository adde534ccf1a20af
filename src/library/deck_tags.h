#pragma once

#include "library/edit_rules.h"
#include "library/workspace.h"

namespace library {

// Renames a tag on every card of a deck, or removes it: its content is {id, tag, title}, with null to remove it.
[[nodiscard]] Result<void> change_deck_tag(sql::Transaction& transaction, const Workspace& workspace, const Edit& edit);

}  // namespace library
