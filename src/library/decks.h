#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/sqlite.h"
#include "library/edit_rules.h"

namespace library {

// One deck as the interface knows it, as JSON text. The caller adds its own WHERE over `d`.
inline constexpr std::string_view deck_summary_query =
    "SELECT json_object('id',d.id,'lineId',d.line_id,'folderId',d.folder_id,'title',d.title,"
    "'description',d.description,'kind',d.kind,'createdAt',d.created_at,'revision',d.revision,"
    "'coverCardId',d.cover_card_id,'installerDeck',d.installer_digest IS NOT NULL,"
    "'downloadOnly',EXISTS(SELECT 1 FROM local_download_only o"
    " WHERE o.scope=d.scope AND o.kind='deck' AND o.entity_id=d.id),"
    "'cardIds',json(coalesce((SELECT json_group_array(card_id) FROM (SELECT r.card_id FROM local_card_refs r"
    " WHERE r.scope=d.scope AND r.deck_id=d.id ORDER BY r.position)),'[]'))) FROM local_decks d";

// Creates, updates or deletes a deck or a selection, or replaces the cards of a selection ("membership").
Result<EditOutcome> deck_mutation(sql::Transaction& transaction, std::int64_t scope, std::uint64_t created_at,
                                  const Edit& edit, RelatedEntities& related);

}  // namespace library
