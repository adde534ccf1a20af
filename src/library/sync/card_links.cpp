/*
 * Decides whether a queued card can be sent although its document links to cards of other decks,
 * and rewrites such links in the payload where needed. `prepare` looks up each linked card with
 * `target`, gathers the links to change in a map and applies them only once it is clear that
 * nothing has to wait. The queue row's `last_sync_problem` is brought up to date in either case.
 * When the answer is false, the payload is left as it was.
 */
#include "library/sync/card_links.h"

#include <map>
#include <optional>

#include "deck_archive/links.h"
#include "library/sync/records.h"

namespace library::sync::card_links {

namespace {

using deck_archive::links::Decision;

// What is known of a card that another one links to.
struct Target {
    std::string deck;
    bool created = false;                    // the server has it
    bool blocked = false;                    // it will never be a card of the workspace
    std::optional<std::string> replacement;  // the workspace's card of the same archive
};

// The columns come in the order of Target's members; there is no row if the card or its deck isn't
// here. A card counts as created when no unsettled 'create' of it is queued, so one that never had
// such a row counts too. The replacement holds only while both cards still have the local
// revisions noted with the mapping: with [4,7] the card must be at 4 and its replacement at 7, and
// an edit of either ends it.
Result<std::optional<Target>> target(sql::Connection& connection, std::int64_t scope, const std::string& card) {
    return connection.row<Target>(
        "SELECT c.deck_id,"
        "NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id"
        " AND o.action='create' AND " IS_UNSETTLED "),"
        "EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='deck' AND o.entity_id=c.deck_id"
        " AND o.action='create' AND o.sync_retired=0"
        " AND json_extract(o.sync_receipt,'$.code')='deck_archive_already_installed'"
        " AND o.last_sync_problem='archive_snapshot_checked')"
        " OR EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id"
        " AND o.action='create' AND o.sync_retired=0"
        " AND json_extract(o.sync_receipt,'$.status') IN ('conflict','rejected'))"
        " OR d.installer_digest IS NOT NULL"
        " OR EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=c.deck_id)"
        " OR EXISTS(SELECT 1 FROM local_download_only o WHERE o.scope=c.scope"
        " AND ((o.kind='deck' AND o.entity_id=c.deck_id) OR (o.kind='card' AND o.entity_id=c.id)))"
        " OR EXISTS(SELECT 1 FROM local_sync_card_tombstones t WHERE t.scope=c.scope AND t.card_id=c.id),"
        "(SELECT replacement.id FROM local_archive_learning_maps m"
        " JOIN json_each(m.bindings,'$.cards') mapping ON mapping.key=c.id"
        " JOIN json_each(m.bindings,'$.linkCardRevisions') evidence ON evidence.key=c.id"
        " JOIN local_cards replacement ON replacement.scope=c.scope AND replacement.id=mapping.value"
        " JOIN local_decks replacement_deck ON replacement_deck.scope=c.scope"
        " AND replacement_deck.id=replacement.deck_id"
        " WHERE m.scope=c.scope AND m.deck_id=c.deck_id"
        " AND c.local_revision=json_extract(evidence.value,'$[0]')"
        " AND replacement.local_revision=json_extract(evidence.value,'$[1]')"
        " AND replacement_deck.installer_digest IS NULL"
        " AND NOT EXISTS(SELECT 1 FROM local_material_access a"
        " WHERE a.scope=c.scope AND a.deck_id=replacement.deck_id)"
        " AND NOT EXISTS(SELECT 1 FROM local_sync_card_tombstones t"
        " WHERE t.scope=c.scope AND t.card_id=replacement.id))"
        " FROM local_cards c JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id WHERE c.scope=? AND c.id=?",
        scope, card);
}

Result<bool> removed_in_later_edit(sql::Connection& connection, std::int64_t scope, const std::string& card,
                                   std::int64_t sequence, const std::string& linked) {
    // Updates without a document say nothing about links and are passed over. If 12 and 15 carry a
    // document and 16 only other changes, then for sequence 10 it is 15 that is read: an older one
    // may be outdated by it.
    TRY_LET(const auto document,
            connection.first_text("SELECT json_extract(payload,'$.bundle.document') FROM local_outbox WHERE scope=?"
                                  " AND entity_kind='card' AND entity_id=? AND sequence>? AND action='update'"
                                  " AND sync_retired=0 AND frozen_envelope IS NULL AND sync_receipt IS NULL"
                                  " AND json_type(payload,'$.bundle.document')='object' ORDER BY sequence DESC LIMIT 1",
                                  scope, card, sequence));
    // Without a later document the link counts as still wanted.
    if (!document) return false;
    TRY_LET(const Json later, Json::parse(*document));
    return !deck_archive::links::card_links(later).targets.contains(linked);
}

}  // namespace

Result<bool> prepare(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence, const std::string& card,
                     Json& payload, bool workspace_card_links) {
    sql::Connection& connection = transaction.connection();
    // A view of text in the payload, so the payload mustn't change before the loop is over.
    const std::string_view own_deck = payload["bundle"]["deckId"].text();
    std::map<std::string, Decision> changed;
    bool kept = false;  // a link to a card of another deck stays
    bool unavailable = false;
    bool pending = false;
    for (const std::string& linked : deck_archive::links::card_links(payload["bundle"]["document"]).targets) {
        TRY_LET(auto found, target(connection, scope, linked));
        // Links to unknown cards and within the deck stay as they are; they neither delay the card
        // nor set `kept`.
        if (!found || found->deck == own_deck) continue;
        // Tested before `blocked`, because a card of an installed deck is blocked and may still
        // have a replacement to link to.
        if (found->replacement) {
            changed[linked] = {std::move(found->replacement)};
            kept = true;
            continue;
        }
        if (found->blocked) {
            TRY_LET(const bool removed, removed_in_later_edit(connection, scope, card, sequence, linked));
            if (removed) {
                // An empty decision still marks the link for a change, whereas a link without an
                // entry is left alone. `kept` isn't set, since this link won't go on.
                changed[linked] = {};
                continue;
            }
            unavailable = true;
        } else if (!found->created) {
            pending = true;
        }
        kept = true;
    }

    const std::optional<std::string> problem =
        unavailable ? std::optional<std::string>("linked_card_unavailable") : std::nullopt;
    // Sets the problem or clears it once the link is available again. A different problem noted on
    // the row is kept, as `target` relies on 'archive_snapshot_checked'.
    TRY(transaction->run("UPDATE local_outbox SET last_sync_problem=? WHERE sequence=?"
                         " AND (last_sync_problem IS NULL OR last_sync_problem='linked_card_unavailable')",
                         problem, sequence));
    // Without `workspace_card_links` a card waits as long as one link to another deck would
    // remain, even if that card is on the server.
    if (unavailable || pending || (kept && !workspace_card_links)) return false;

    if (!changed.empty()) {
        Json bundle = payload["bundle"];
        Json document = bundle["document"];
        deck_archive::links::update_direct_card_links(
            document, [&](const std::string& linked) -> std::optional<Decision> {
                const auto decision = changed.find(linked);
                return decision == changed.end() ? std::nullopt : std::optional(decision->second);
            });
        bundle.set("document", std::move(document));
        payload.set("bundle", std::move(bundle));
    }
    // Set only if a link to another deck remains, be it the old one or its replacement.
    if (kept) payload.set("workspaceCardLinks", true);
    return true;
}

}  // namespace library::sync::card_links
