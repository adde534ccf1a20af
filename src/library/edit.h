#pragma once

#include <string>

#include "base/json.h"
#include "library/edit_rules.h"
#include "library/workspace.h"

// The one road of every change of a folder, deck, card or route: it changes the tables and queues the change for the
// server, or does neither. A repeated operation answers its first receipt.
namespace library {

// In a transaction of its own. A "deck_tag" edits every card with the tag.
[[nodiscard]] Result<Json> edit(const Workspace& workspace, const std::string& operation, Edit edit);
// In the caller's; the workspace's row must be there.
[[nodiscard]] Result<Json> edit_in(sql::Transaction& transaction, const Workspace& workspace,
                                   const std::string& operation, Edit edit);

}  // namespace library
