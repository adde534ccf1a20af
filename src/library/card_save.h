#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "library/edit_rules.h"
#include "library/workspace.h"

namespace library {

// Creates or updates a card with its images. The edit's content becomes what is sent: without uploads, with references
// to them. `note_binding` is there when the card is a note of a learning program.
[[nodiscard]] Result<EditOutcome> save_card(sql::Transaction& transaction, const Workspace& workspace, Edit& edit,
                                            RelatedEntities& related, const std::optional<Json>& note_binding);

}  // namespace library
