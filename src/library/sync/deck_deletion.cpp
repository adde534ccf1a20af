/*
 * Saves the cards of a deleted deck that the deleting device had not seen. seen() notes the
 * revision of each card known at the time, keep_unseen() compares these with the server's card
 * records and copies the newer ones, and rescue_unseen() makes cards of the copies once the
 * deletion is applied. The steps hand over through the payload of the deletion's outbox row, so
 * their order matters. The copies are taken from the shadows, which must still exist when
 * keep_unseen() runs.
 */
#include "library/sync/deck_deletion.h"

#include <algorithm>
#include <optional>

#include "base/json_list.h"
#include "library/sync/records.h"
#include "library/sync/rescue.h"
#include "library/workspace.h"

namespace library::sync::deck_deletion {

// A card counts as seen only if it is in local_cards and its record has materialized set to 1. One
// that the server has but that was not yet written here is missing from the list, and so is
// rescued later.
Result<Json> seen(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    // A deck without such cards gets an empty object, not null, and so still passes the test for
    // cards in keep_unseen(). The outer json() makes the list nest as an object instead of a
    // quoted text.
    TRY_LET(auto found,
            connection.row<Json>(
                "SELECT json_object('title',title,'description',description,'cards',json(("
                "SELECT json_group_object(c.id,json_extract(s.canonical_json,'$.revision')) FROM local_cards c"
                " CROSS JOIN local_server_shadows s ON s.scope=c.scope AND s.entity_kind='card' AND s.entity_id=c.id"
                " WHERE c.scope=?1 AND c.deck_id=?2 AND json_extract(s.canonical_json,'$.materialized')=1)))"
                " FROM local_decks WHERE scope=?1 AND id=?2",
                scope, deck));
    return std::move(found).value_or(Json());
}

Result<void> keep_unseen(sql::Transaction& transaction, std::int64_t scope, std::string_view deck) {
    // Its answer may have been lost. One that was never sent, or met a newer deck, deleted nothing.
    TRY_LET(const auto deletion,
            transaction->row<std::int64_t, Json, Json>(
                "SELECT sequence,json_extract(payload,'$._seen.cards') cards,"
                "coalesce(json_extract(payload,'$._unseen'),'[]') FROM local_outbox WHERE scope=?"
                " AND entity_kind='deck' AND entity_id=? AND action='delete' AND sync_retired=0"
                " AND frozen_envelope IS NOT NULL AND json_extract(sync_receipt,'$.status') IS NOT 'conflict'"
                " AND cards IS NOT NULL",
                scope, deck));
    // A deletion without a receipt does get this far, because IS NOT 'conflict' also holds for
    // NULL.
    if (!deletion) return {};
    const auto& [sequence, seen, kept] = *deletion;
    // Left out are the versions that this device sent itself.
    TRY_LET(const auto cards,
            transaction->rows<std::string, std::int64_t>(
                "SELECT entity_id,json_extract(canonical_json,'$.revision') revision FROM local_server_shadows s"
                " WHERE scope=? AND entity_kind='card' AND json_extract(canonical_json,'$.deckId')=?"
                " AND json_extract(canonical_json,'$.action')='upsert' AND NOT EXISTS(SELECT 1 FROM local_outbox o"
                " WHERE o.scope=s.scope AND o.entity_kind='card' AND o.entity_id=s.entity_id"
                " AND json_extract(o.sync_receipt,'$.revision')>=json_extract(s.canonical_json,'$.revision')"
                " AND json_extract(o.sync_receipt,'$.status')='applied')"
                " ORDER BY json_extract(canonical_json,'$.data.sortOrder'),revision",
                scope, deck));
    // The deck's record may come again when some or all of its cards' have followed it: what was put aside stays.
    Json::Array unseen = elements(kept);
    for (const auto& [card, revision] : cards) {
        // Seen at revision 3, a record at 3 is skipped and one at 5 is put aside. A card that
        // isn't in the list gives an empty optional, which is less than any revision, so it is put
        // aside too.
        if (seen[card].integer() >= revision) continue;
        const auto earlier = std::ranges::find(unseen, card, [](const Json& record) { return record["id"].text(); });
        // A card that was put aside before is overwritten with the record as it is now, so a
        // repeated call makes no duplicates.
        Json& record = earlier == unseen.end() ? unseen.emplace_back() : *earlier;
        TRY_LET(record, shadow(transaction.connection(), scope, "card", card));
    }
    if (unseen.empty()) return {};
    TRY(transaction->run("UPDATE local_outbox SET payload=json_set(payload,'$._unseen',json(?)) WHERE sequence=?",
                         Json(std::move(unseen)).dump(), sequence));
    return {};
}

Result<std::int64_t> rescue_unseen(sql::Transaction& transaction, std::int64_t scope) {
    TRY_LET(const auto deletions,
            transaction->rows<std::int64_t, std::string, std::string, std::optional<std::string>, Json>(
                "SELECT sequence,entity_id,json_extract(payload,'$._seen.title'),"
                "json_extract(payload,'$._seen.description'),json_extract(payload,'$._unseen') unseen FROM local_outbox"
                " WHERE scope=? AND entity_kind='deck' AND action='delete'"
                " AND json_extract(sync_receipt,'$.status')='applied' AND unseen IS NOT NULL",
                scope));
    std::int64_t count = 0;
    for (const auto& [sequence, deck, title, description, unseen] : deletions) {
        TRY(rescue_records(transaction, scope, {deck, title, description}, elements(unseen)));
        // Without this the next run would find _unseen again and make the same cards a second
        // time.
        TRY(transaction->run("UPDATE local_outbox SET payload=json_remove(payload,'$._seen','$._unseen')"
                             " WHERE sequence=?",
                             sequence));
        TRY(raise_workspace_revision(transaction.connection(), scope));
        count += std::ssize(elements(unseen));
    }
    return count;
}

}  // namespace library::sync::deck_deletion
