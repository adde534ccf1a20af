/*
 * Makes unsent work refer to the server's deck where a local deck turned out to be a copy of it.
 * After a snapshot, reconcile pairs the cards of each copy with the server's, hands the pairs to
 * archive_learning, and then rewrites selections that name the local cards. When the user changes
 * a selection, repair_selection strips copied cards from its older edits. Selection edits are
 * rewritten only while they have neither a frozen envelope nor a receipt, and the dependencies on
 * the removed cards go with them, all inside the caller's transaction.
 */
#include "library/sync/archive_references.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "base/identifier.h"
#include "base/text.h"
#include "library/learning/archive_map.h"
#include "library/sync/equivalence.h"
#include "library/sync/records.h"

namespace library::sync::archive_references {

namespace {

// One row of blocked_edits, with the fields in the order of its columns. blocked_cards is a JSON
// array of card ids.
struct PendingEdit {
    std::int64_t sequence = 0;
    Json payload;
    Json blocked_cards;
};

// Earlier unsent edits of the selection that wait for cards of duplicate decks.
Result<std::vector<PendingEdit>> blocked_edits(sql::Connection& connection, std::int64_t scope,
                                               const std::string& deck_id, std::int64_t sequence) {
    // The inner joins leave out edits that wait for no such card. A card with several outbox
    // entries can appear more than once in the array; the set in repair_selection takes care of
    // that. The bound on the sequence excludes the edit that was just queued.
    return connection.rows<PendingEdit>(
        "WITH duplicates AS (SELECT entity_id FROM local_outbox WHERE scope=?1 AND " ALREADY_INSTALLED ")"
        " SELECT o.sequence, o.payload, json_group_array(c.entity_id) FROM local_outbox o"
        " JOIN local_outbox_dependencies dependency ON dependency.sequence=o.sequence"
        " JOIN local_outbox c ON c.sequence=dependency.depends_on AND c.scope=o.scope AND c.entity_kind='card'"
        " JOIN duplicates d ON d.entity_id=json_extract(c.payload,'$.bundle.deckId')"
        " WHERE o.scope=?1 AND o.entity_kind='deck' AND o.entity_id=?2 AND o.sequence<?3"
        " AND o.action IN ('create','membership') AND o.sync_retired=0 AND o.frozen_envelope IS NULL"
        " AND o.sync_receipt IS NULL GROUP BY o.sequence",
        scope, deck_id, sequence);
}

using archive_learning::CardMap;

// An edit may depend on several outbox entries of one card, such as its creation and a later
// update, so the dependencies on all of them go.
Result<void> remove_card_dependency(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence,
                                    std::string_view card) {
    TRY(transaction->run("DELETE FROM local_outbox_dependencies WHERE sequence=? AND depends_on IN ("
                         "SELECT sequence FROM local_outbox WHERE scope=? AND entity_kind='card' AND entity_id=?)",
                         sequence, scope, card));
    return {};
}

// One difference is enough to keep the local card, since selections would otherwise show the
// server's content in place of the user's. Images agree if asset_mapping can pair the two lists.
bool same_card(const Json& local, const Json& server) {
    const Json& ours = local["bundle"];
    const Json& theirs = server["bundle"];
    return same_fields(ours, theirs, {"title", "assignment"}) &&
           equivalent_document(ours["document"], theirs["document"]) &&
           ours["description"].text() == theirs["description"].text() &&
           ours["meta"]["tags"] == theirs["meta"]["tags"] &&
           asset_mapping(local["assetRefs"], server["assetRefs"]).has_value();
}

// Here, not withdrawn, and without work on its way that could change it.
Result<bool> usable(sql::Connection& connection, std::int64_t scope, std::string_view card, const std::string& deck) {
    // Selections will point to this card, so it has to be in the server's deck on this device
    // already. Being in the snapshot alone isn't enough.
    TRY_LET(const auto found,
            connection.first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_cards c WHERE scope=?1 AND id=?2 AND deck_id=?3"
                " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=c.deck_id)"
                " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope"
                " AND o.entity_kind='card' AND o.entity_id=c.id AND " IS_UNSETTLED "))",
                scope, card, deck));
    return found == 1;
}

// The cards of the local deck that are the same as the server's, whose questions are then known by their server ids.
Result<CardMap> map_cards(sql::Transaction& transaction, std::int64_t scope, const std::string& local_deck,
                          const std::string& server_deck, const std::vector<Json>& upserts) {
    // Keys and pointers refer into `upserts`, which must stay unchanged while this map is in use.
    // If two records have the same cardKey, the later one counts.
    std::map<std::string_view, const Json*> by_key;
    for (const Json& record : upserts) {
        const Json& key = record["data"]["cardKey"];
        if (record["kind"].text() == "card" && record["deckId"].text() == server_deck && key.is_string() &&
            valid_id(record["id"].text())) {
            by_key[key.text()] = &record;
        }
    }
    // The newest outbox entry that wasn't retired supplies the card's content, and a card whose
    // newest entry is neither a create nor an update is left out. The last EXISTS admits only
    // cards that were created from an archive under the key they have now, so a key shared with
    // the server's card points to the same card of the archive.
    TRY_LET(const auto cards,
            transaction->rows<Json>(
                "SELECT json_object('id',c.id,'key',c.card_key,'payload',json(o.payload)) FROM local_cards c"
                " JOIN local_outbox o ON o.sequence=(SELECT max(latest.sequence) FROM local_outbox latest"
                " WHERE latest.scope=c.scope AND latest.entity_kind='card' AND latest.entity_id=c.id"
                " AND latest.sync_retired=0)"
                " WHERE c.scope=? AND c.deck_id=? AND o.action IN ('create','update')"
                " AND EXISTS(SELECT 1 FROM local_outbox first WHERE first.scope=c.scope AND first.entity_kind='card'"
                " AND first.entity_id=c.id AND first.action='create'"
                " AND json_extract(first.payload,'$.archiveKey')=c.card_key)",
                scope, local_deck));
    CardMap mapped;
    for (const Json& card : cards) {
        const auto server = by_key.find(card["key"].text());
        if (server == by_key.end()) continue;
        const Json& data = (*server->second)["data"];
        const std::string_view server_id = (*server->second)["id"].text();
        if (!same_card(card["payload"], data)) continue;
        // A card whose questions can't be paired is skipped as a whole, before anything is stored
        // for it.
        const auto assessments = assessment_mapping(card["payload"]["bundle"], data["bundle"]);
        if (!assessments) continue;
        TRY_LET(const bool ready, usable(transaction.connection(), scope, server_id, server_deck));
        if (!ready) continue;
        mapped.insert_or_assign(std::string(card["id"].text()), std::string(server_id));
        // Stored under the local card's id, so that its question keys lead to the server's ids. A
        // repeated run overwrites the earlier ids instead of failing on the conflict.
        for (const auto& [key, id] : *assessments->members()) {
            TRY(transaction->run("INSERT INTO local_sync_id_mappings VALUES (?,?,?,?)"
                                 " ON CONFLICT(scope, card_id, client_key) DO UPDATE SET server_id=excluded.server_id",
                                 scope, card["id"].text(), key, id.text()));
        }
    }
    return mapped;
}

// Puts the server's cards in the place of the mapped ones, each once, and answers which were replaced.
std::vector<std::string> remap_ids(Json::Array& ids, const CardMap& cards) {
    // With a mapped to x, [a, b, x] first becomes [x, b, x] and then [x, b], and the answer is
    // [a]. A list without mapped cards is left as it was, repeats included, and the empty answer
    // tells the caller that there is nothing to write.
    std::vector<std::string> replaced;
    for (Json& id : ids) {
        const auto found = cards.find(std::string(id.text()));
        if (found == cards.end()) continue;
        replaced.push_back(found->first);
        id = found->second;
    }
    if (replaced.empty()) return replaced;
    std::set<std::string> seen;
    std::erase_if(ids, [&](const Json& id) { return !seen.emplace(id.text()).second; });
    return replaced;
}

// Selections that were not sent yet name the server's cards instead.
Result<void> remap_selections(sql::Transaction& transaction, std::int64_t scope, const CardMap& cards) {
    TRY_LET(auto pending,
            transaction->rows<Json>(
                "SELECT json_object('sequence',o.sequence,'deckId',o.entity_id,'payload',json(o.payload))"
                " FROM local_outbox o JOIN local_decks d ON d.scope=o.scope AND d.id=o.entity_id"
                " AND d.kind='selection' WHERE o.scope=? AND o.entity_kind='deck'"
                " AND o.action IN ('create','membership') AND o.sync_retired=0 AND o.frozen_envelope IS NULL"
                " AND o.sync_receipt IS NULL ORDER BY o.sequence",
                scope));
    std::set<std::string> selections;
    for (const Json& edit : pending) {
        Json payload = edit["payload"];
        Json members = payload["cardIds"];
        if (!members.items()) continue;
        const auto replaced = remap_ids(*members.items(), cards);
        if (replaced.empty()) continue;
        payload.set("cardIds", std::move(members));
        const std::int64_t sequence = edit["sequence"].integer().value_or(0);
        TRY(transaction->run("UPDATE local_outbox SET payload=? WHERE sequence=?", payload.dump(), sequence));
        // The local card is never sent, so an edit that kept waiting for it would be held back for
        // good. Payload and dependencies therefore change together.
        for (const std::string& card : replaced) TRY(remove_card_dependency(transaction, scope, sequence, card));
        selections.emplace(edit["deckId"].text());
    }
    // The stored members follow the edits, but only for selections with a rewritten edit. The rows
    // are read before they are deleted and then numbered anew from 0, because dropping a repeated
    // card shifts the positions after it.
    for (const std::string& selection : selections) {
        TRY_LET(Json::Array members, transaction->rows<Json>("SELECT json_quote(card_id) FROM local_card_refs"
                                                             " WHERE scope=? AND deck_id=? ORDER BY position",
                                                             scope, selection));
        if (remap_ids(members, cards).empty()) continue;
        TRY(transaction->run("DELETE FROM local_card_refs WHERE scope=? AND deck_id=?", scope, selection));
        for (std::size_t i = 0; i < members.size(); ++i) {
            TRY(transaction->run("INSERT INTO local_card_refs VALUES (?,?,?,?)", scope, selection, members[i].text(),
                                 i));
        }
    }
    return {};
}

// The deck named in the receipt must itself be in the snapshot, with the same line in any letter
// case and the same archive version. The label has to be a string, or two missing labels would
// count as equal.
bool holds_archive(const std::vector<Json>& upserts, std::string_view server_deck, const Json& payload) {
    const Json& version = payload["archiveImport"]["versionLabel"];
    return version.is_string() && std::ranges::any_of(upserts, [&](const Json& record) {
               const Json& data = record["data"];
               return record["kind"].text() == "deck" && record["id"].text() == server_deck &&
                      data["kind"].text() == "deck" &&
                      text::lower(data["lineId"].text()) == text::lower(payload["lineId"].text()) &&
                      data["archive"]["versionLabel"] == version;
           });
}

}  // namespace

Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope, const std::vector<Json>& entries) {
    TRY_LET(const auto duplicates,
            transaction->rows<Json>("SELECT json_object('sequence',sequence,'id',entity_id,"
                                    "'canonical',json_extract(sync_receipt,'$.installedDeck.id'),"
                                    "'payload',json(payload)) FROM local_outbox"
                                    " WHERE scope=? AND " ALREADY_INSTALLED,
                                    scope));
    if (duplicates.empty()) return {};
    std::vector<Json> upserts;
    // Deletions and records of another projection version are left out here, so none of the steps
    // below can match them.
    std::ranges::copy_if(entries, std::back_inserter(upserts), [](const Json& record) {
        return record["action"].text() == "upsert" && record["projectionVersion"] == Json(1);
    });
    CardMap all;
    for (const Json& duplicate : duplicates) {
        const std::string server_deck(duplicate["canonical"].text());
        if (valid_id(server_deck) && holds_archive(upserts, server_deck, duplicate["payload"])) {
            const std::string local_deck(duplicate["id"].text());
            TRY_LET(CardMap cards, map_cards(transaction, scope, local_deck, server_deck, upserts));
            TRY(archive_learning::reconcile(transaction, scope, local_deck, server_deck, cards, upserts));
            // Has to come after archive_learning::reconcile, because merge moves entries out of
            // `cards`.
            all.merge(std::move(cards));
        }
        // Set for each duplicate, also when the snapshot lacks its archive or none of its cards
        // matched.
        TRY(transaction->run("UPDATE local_outbox SET last_sync_problem='archive_snapshot_checked' WHERE sequence=?",
                             duplicate["sequence"].integer()));
    }
    // Runs once all duplicates are done, so that a selection with cards from several of them is
    // rewritten in one go.
    return all.empty() ? Result<void>() : remap_selections(transaction, scope, all);
}

// Say an earlier edit lists [a, b, c] and waits for a and b, and the new list is [b, c]. Then b is
// struck from `blocked`, a is taken out of the earlier payload, and the dependency on a is
// deleted, while the edit still waits for b. If card_ids is no array, nothing is struck and all
// blocked cards are dropped.
Result<void> repair_selection(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                              std::int64_t sequence, const Json& card_ids) {
    TRY_LET(auto edits, blocked_edits(transaction.connection(), scope, deck_id, sequence));
    for (PendingEdit& edit : edits) {
        std::set<std::string_view> blocked;
        // json_group_array yields an array for each row, so items() isn't null here. The views in
        // `blocked` point into edit.blocked_cards, which must not change while they are in use.
        for (const Json& card : *edit.blocked_cards.items()) blocked.insert(card.text());
        if (const Json::Array* requested = card_ids.items()) {
            for (const Json& card : *requested) blocked.erase(card.text());
        }
        Json members = edit.payload["cardIds"];
        if (blocked.empty() || !members.items()) continue;

        std::erase_if(*members.items(), [&](const Json& card) { return blocked.contains(card.text()); });
        edit.payload.set("cardIds", std::move(members));
        TRY(transaction->run("UPDATE local_outbox SET payload=? WHERE sequence=?", edit.payload.dump(), edit.sequence));
        for (const std::string_view card : blocked) {
            TRY(remove_card_dependency(transaction, scope, edit.sequence, card));
        }
    }
    return {};
}

}  // namespace library::sync::archive_references
