#pragma once

#include <cstdint>
#include <string>

#include "base/sqlite.h"
#include "library/edit_rules.h"

namespace library {

// Creates, updates or deletes a study route of one deck; the change carries "deckId" and the whole "structure".
Result<EditOutcome> route_mutation(sql::Transaction& transaction, std::int64_t scope, const Edit& edit,
                                   RelatedEntities& related);

// Takes a card that is about to be deleted out of the sections of its deck's routes.
Result<void> prune_route_items(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                               const std::string& card_id);

}  // namespace library
