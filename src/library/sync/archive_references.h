#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Local copies of decks that the server already has from the same archive. Their cards are never sent, so nothing
// that still waits to be sent may depend on them.
namespace library::sync::archive_references {

// After new members of a selection were queued at `sequence`: earlier unsent edits of the selection drop the cards
// of such copies that the new list no longer names.
Result<void> repair_selection(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                              std::int64_t sequence, const Json& card_ids);

// After a full snapshot: what refers to such a copy refers to the deck that the server has.
[[nodiscard]] Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope,
                                     const std::vector<Json>& entries);

}  // namespace library::sync::archive_references
