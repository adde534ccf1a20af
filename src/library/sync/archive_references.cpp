#include "library/sync/archive_references.h"

#include <set>
#include <vector>

namespace library::sync::archive_references {

namespace {

struct PendingEdit {
    std::int64_t sequence = 0;
    Json payload;
    std::set<std::string, std::less<>> blocked_cards;
};

// Earlier unsent edits of the selection that wait for cards of duplicate decks.
Result<std::vector<PendingEdit>> blocked_edits(sql::Connection& connection, std::int64_t scope,
                                               const std::string& deck_id, std::int64_t sequence) {
    TRY_LET(auto rows, connection.query(
        "WITH duplicates AS (SELECT entity_id FROM local_outbox WHERE scope=?1 AND"
        " entity_kind='deck' AND action='create' AND sync_retired=0"
        " AND json_extract(sync_receipt,'$.code')='deck_archive_already_installed'"
        " AND json_type(sync_receipt,'$.installedDeck.id')='text')"
        " SELECT o.sequence, o.payload, json_group_array(c.entity_id) FROM local_outbox o"
        " JOIN local_outbox_dependencies dependency ON dependency.sequence=o.sequence"
        " JOIN local_outbox c ON c.sequence=dependency.depends_on AND c.scope=o.scope AND c.entity_kind='card'"
        " JOIN duplicates d ON d.entity_id=json_extract(c.payload,'$.bundle.deckId')"
        " WHERE o.scope=?1 AND o.entity_kind='deck' AND o.entity_id=?2 AND o.sequence<?3"
        " AND o.action IN ('create','membership') AND o.sync_retired=0 AND o.frozen_envelope IS NULL"
        " AND o.sync_receipt IS NULL GROUP BY o.sequence",
        scope, deck_id, sequence));
    std::vector<PendingEdit> edits;
    while (true) {
        TRY_LET(const bool row, rows.step());
        if (!row) return edits;
        PendingEdit edit;
        TRY_LET(edit.sequence, rows.integer(0));
        TRY_LET(const std::string payload, rows.text(1));
        TRY_LET(edit.payload, Json::parse(payload));
        TRY_LET(const std::string cards, rows.text(2));
        TRY_LET(const Json blocked, Json::parse(cards));
        for (const Json& card : *blocked.items()) edit.blocked_cards.emplace(card.text());
        edits.push_back(std::move(edit));
    }
}

}  // namespace

Result<void> repair_selection(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                              std::int64_t sequence, const Json& card_ids) {
    TRY_LET(auto edits, blocked_edits(transaction.connection(), scope, deck_id, sequence));
    for (PendingEdit& edit : edits) {
        if (const Json::Array* requested = card_ids.items()) {
            for (const Json& card : *requested) edit.blocked_cards.erase(std::string(card.text()));
        }
        Json members = edit.payload["cardIds"];
        if (edit.blocked_cards.empty() || !members.items()) continue;

        std::erase_if(*members.items(), [&](const Json& card) { return edit.blocked_cards.contains(card.text()); });
        edit.payload.set("cardIds", std::move(members));
        TRY(transaction->run("UPDATE local_outbox SET payload=? WHERE sequence=?", edit.payload.dump(),
                             edit.sequence));
        for (const std::string& card : edit.blocked_cards) {
            TRY(transaction->run("DELETE FROM local_outbox_dependencies WHERE sequence=? AND depends_on IN ("
                                 "SELECT sequence FROM local_outbox WHERE scope=? AND entity_kind='card'"
                                 " AND entity_id=?)",
                                 edit.sequence, scope, card));
        }
    }
    return {};
}

}  // namespace library::sync::archive_references
