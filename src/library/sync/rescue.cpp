/*
 * Saves local work from a conflict by queueing it as new creations under fresh ids. rescue chooses
 * a helper by kind and passes the old queue rows on to the new creation, while rescue_records
 * copies whole cards into the deck for rescued ones. Cards should be rescued before the selections
 * and routes that name them, because those look up the existing copies and otherwise keep the
 * original id. The list of RescuedCard is gathered across calls and given to link_rescued_cards
 * once the copies exist.
 */
#include "library/sync/rescue.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/text.h"
#include "deck_archive/links.h"
#include "library/archive.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"
#include "library/sync/resolve.h"
#include "library/sync/route_edits.h"
#include "library/sync/server_versions.h"

namespace library::sync {

namespace {

// Whole seconds since the epoch, rounded down; used for createdAt and as the time from which new
// ids are made.
std::int64_t now() {
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::floor<std::chrono::seconds>(time).count();
}
std::string new_id() { return archive::id_at(now()); }

// Queues the creation and shows it in the library.
Result<std::int64_t> create(sql::Transaction& transaction, std::int64_t scope, const std::string& kind,
                            const std::string& deck, const Json& payload, Json data) {
    // Only the local record gets the creation time; the payload that is queued stays without it.
    data.set("createdAt", now());
    Returned returned;
    // Shaped like a record from the server, so that write_version can put it into the library. The
    // id comes from the payload, which must therefore have its id already.
    const Json record{
        {"kind", kind}, {"id", payload["id"]}, {"deckId", deck}, {"action", "upsert"}, {"data", std::move(data)}};
    TRY(write_version(transaction, scope, record, returned));
    return enqueue_resolution(transaction, scope, kind, payload["id"].text(), payload, {});
}

// The deck for what was saved from a deleted one. It bears that one's id as its line, so that later finds, also those
// of other devices, come into the same deck.
Result<std::string> deck_for_rescued(sql::Transaction& transaction, std::int64_t scope, const DeletedDeck& deleted) {
    // Looks for an earlier rescue deck: its line is the deleted deck's id, but its own id differs.
    // Decks with a row in local_material_access are passed over. Thus the second card saved from
    // deck D lands in the deck made for the first.
    TRY_LET(const auto known,
            transaction->first_text("SELECT d.id FROM local_decks d WHERE d.scope=?1 AND d.line_id=?2 AND d.id!=?2"
                                    " AND NOT EXISTS(SELECT 1 FROM local_material_access a"
                                    " WHERE a.scope=d.scope AND a.deck_id=d.id) LIMIT 1",
                                    scope, deleted.id));
    if (known) return *known;
    std::string id = new_id();
    // The title is cut before the suffix is added, so a long title can't push the suffix out. The
    // new deck lies in no folder.
    Json content{{"lineId", deleted.id},
                 {"title", std::string(text::start(deleted.title, 150)) + " (восстановлено)"},
                 {"description", deleted.description},
                 {"folderId", nullptr}};
    // The same content is used twice with different meanings of kind: in the payload it names the
    // type of record and deckKind the sort of deck, in the local data it is the sort of deck
    // itself.
    Json payload = content;
    // The id is passed as a C string so that all the pairs have one type, which the braced list
    // needs; it outlives the loop.
    for (const auto& [key, value] : {std::pair("kind", "deck"), std::pair("action", "create"),
                                     std::pair("deckKind", "deck"), std::pair("id", id.c_str())}) {
        payload.set(key, value);
    }
    content.set("kind", "deck");
    TRY(create(transaction, scope, "deck", id, payload, std::move(content)));
    return id;
}

// Each answers the sequence of the creation that it queued.
using Rescued = Result<std::optional<std::int64_t>>;

// The copies of rescued cards by their originals, also those of earlier runs.
using Copies = std::map<std::string, std::string, std::less<>>;

// Follows each replacement from the retired row to the new one. The join with local_cards drops
// copies that have since been removed, and the last condition drops cards that were only sent
// again under their own id.
Result<Copies> rescued_cards(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto rows,
            connection.rows<std::tuple<std::string, std::string>>(
                "SELECT o.entity_id,n.entity_id FROM local_sync_replacements r"
                " JOIN local_outbox o ON o.sequence=r.retired_sequence"
                " JOIN local_outbox n ON n.sequence=r.replacement_sequence"
                " JOIN local_cards c ON c.scope=n.scope AND c.id=n.entity_id"
                " WHERE o.scope=? AND o.entity_kind='card' AND n.entity_kind='card' AND n.entity_id!=o.entity_id",
                scope));
    Copies copies;
    for (const auto& [original, copy] : rows) copies.insert_or_assign(original, copy);
    return copies;
}

// A card without a copy keeps its id, so callers can map whole lists without asking first.
Json present(const Copies& copies, const Json& card) {
    const auto copy = copies.find(card.text());
    return copy == copies.end() ? card : Json(copy->second);
}

// The server takes only cards that it knows.
Result<void> send_after_cards(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence,
                              const Json::Array& cards) {
    // Adds a dependency for each named card whose creation is still unsettled. Cards without such
    // a row add nothing, and a card named twice, as a route may do, gives no second row.
    TRY(transaction->run("INSERT OR IGNORE INTO local_outbox_dependencies SELECT ?,sequence FROM local_outbox"
                         " WHERE scope=? AND entity_kind='card' AND action='create' AND " UNSETTLED(
                             "") " AND entity_id IN (SELECT value FROM json_each(?))",
                         sequence, scope, Json(cards).dump()));
    return {};
}

// The copy waits for the creation of its deck if that is still unsettled; for a deck the server
// already knows, the SELECT finds no row and nothing is added. The entry appended to cards is what
// link_rescued_cards later needs to redirect links.
Result<std::int64_t> copy_into(sql::Transaction& transaction, std::int64_t scope, const std::string& deck,
                               const Json& payload, std::vector<RescuedCard>& cards) {
    const std::string copy = new_id();
    TRY_LET(const std::int64_t sequence,
            copy_card(transaction, scope, copy, deck, payload, payload["bundle"]["title"].text()));
    TRY(transaction->run("INSERT INTO local_outbox_dependencies SELECT ?,sequence FROM local_outbox WHERE scope=?"
                         " AND entity_kind='deck' AND entity_id=? AND action='create' AND " UNSETTLED(""),
                         sequence, scope, deck));
    cards.push_back({std::string(payload["id"].text()), copy, deck});
    return sequence;
}

Rescued rescue_card(sql::Transaction& transaction, std::int64_t scope, const Json& conflict,
                    const std::vector<QueuedWork>& work, std::vector<RescuedCard>& cards) {
    const Json& local = conflict["local"];
    // A conflict without a card bundle, or one that belongs to a program, isn't rescued.
    if (!local["bundle"].is_object() || !local["programParticipationId"].is_null()) return std::nullopt;
    // Renaming a tag of a deck is no work on its cards.
    if (std::ranges::all_of(work, [](const QueuedWork& each) { return !each.payload["deckTag"].is_null(); })) {
        // all_of also holds for an empty list, so a card without any unsettled work ends here too.
        return std::nullopt;
    }
    std::string deck(local["bundle"]["deckId"].text());
    TRY_LET(const auto here, transaction->row<DeletedDeck>(
                                 "SELECT id,title,description FROM local_decks WHERE scope=? AND id=?", scope, deck));
    TRY_LET(const bool deleted, deleted_on_server(transaction.connection(), scope, "deck", deck));
    // A deck that is still here and not deleted on the server takes the copy itself. Otherwise the
    // copy goes to the rescue deck, with a stand-by title if the old deck's row is gone and its
    // name can't be read.
    if (!here || deleted) {
        TRY_LET(deck, deck_for_rescued(transaction, scope, here.value_or(DeletedDeck{deck, "Удалённая колода", {}})));
    }
    TRY_LET(const std::int64_t sequence, copy_into(transaction, scope, deck, local, cards));
    return sequence;
}

Rescued rescue_selection(sql::Transaction& transaction, std::int64_t scope, const Json& conflict) {
    const Json& local = conflict["local"];
    // Only a deck with a list of cards, a selection, is rebuilt here; for others rescue answers
    // false.
    if (!local["cardIds"].is_array()) return std::nullopt;
    const std::string id = new_id();
    TRY_LET(const Copies copies, rescued_cards(transaction.connection(), scope));
    Json::Array cards = *local["cardIds"].items();
    // With a copy A2 of A, the list A,B becomes A2,B: the order and the cards without a copy stay
    // as they are.
    for (Json& card : cards) card = present(copies, card);
    Json data = local;
    data.set("cardIds", Json(cards));
    data.set("kind", "selection");
    data.set("lineId", id);
    // The new selection starts a line of its own, so its lineId is its own new id and not that of
    // the deleted one.
    Json payload{{"kind", "deck"}, {"action", "create"}, {"id", id}, {"deckKind", "selection"}, {"lineId", id}};
    for (const char* key : {"title", "description", "folderId", "cardIds"}) payload.set(key, data[key]);
    TRY_LET(const std::int64_t sequence, create(transaction, scope, "deck", id, payload, std::move(data)));
    // Needs the sequence that create has just answered. It gets the mapped ids, because the
    // creations to wait for are those of the copies.
    TRY(send_after_cards(transaction, scope, sequence, cards));
    return sequence;
}

Rescued rescue_route(sql::Transaction& transaction, std::int64_t scope, const Json& conflict) {
    Json payload = conflict["local"];
    const std::string deck(payload["deckId"].text());
    TRY_LET(const bool deleted, deleted_on_server(transaction.connection(), scope, "deck", deck));
    if (deleted || payload["structure"]["isDefault"] == Json(true))
        return std::nullopt;  // it orders cards that are gone
    TRY_LET(const Copies copies, rescued_cards(transaction.connection(), scope));
    // Collects the mapped ids while the steps are being changed, so the route waits for exactly
    // the cards it will name.
    Json::Array cards;
    Json structure = payload["structure"];
    visit_steps(structure, [&](Json::Array& steps) {
        for (Json& step : steps) {
            cards.push_back(present(copies, step["cardId"]));
            step.set("cardId", cards.back());
        }
    });
    // The payload gets its copy of the structure first, since the structure itself is moved into
    // create as the local data.
    payload.set("structure", structure);
    payload.set("action", "create");
    // create reads the id from the payload, so the new one must be set before; the deckId stays,
    // as the route remains in its deck.
    payload.set("id", new_id());
    TRY_LET(const std::int64_t sequence, create(transaction, scope, "route", deck, payload, std::move(structure)));
    TRY(send_after_cards(transaction, scope, sequence, cards));
    return sequence;
}

}  // namespace

Result<bool> rescue(sql::Transaction& transaction, std::int64_t scope, const Json& conflict,
                    std::vector<RescuedCard>& cards) {
    const std::string_view kind = conflict["kind"].text();
    const std::string_view action = conflict["local"]["action"].text();
    if (action != "create" && action != "update" && action != "membership") return false;
    // A card may be rescued whatever the server did with it, but a deck or a route only if the
    // server has deleted it.
    if (kind != "card" && ((kind != "deck" && kind != "route") || conflict["server"]["action"].text() != "deleted")) {
        return false;
    }
    // What was deleted here as well, maybe with its deck, isn't missed.
    TRY_LET(const bool here, row_exists(transaction.connection(), scope, kind, conflict["id"].text()));
    if (!here) return false;
    // The rows still queued under the old id. rescue_card looks at them to see whether there was
    // real work, and pass_on below ties them to the new creation.
    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, kind, conflict["id"].text()));
    TRY_LET(const auto created, kind == "card"   ? rescue_card(transaction, scope, conflict, work, cards)
                                : kind == "deck" ? rescue_selection(transaction, scope, conflict)
                                                 : rescue_route(transaction, scope, conflict));
    // The helpers decline before their first write, so answering false leaves nothing half done.
    if (!created) return false;
    // What waits for a card, and may be rescued later itself, finds its copy by this.
    TRY(pass_on(transaction, work, *created));
    return true;
}

Result<void> rescue_records(sql::Transaction& transaction, std::int64_t scope, const DeletedDeck& deleted,
                            const Json::Array& records) {
    // The deck is found or made before the loop, so it comes into being even if there are no
    // records.
    TRY_LET(const std::string deck, deck_for_rescued(transaction, scope, deleted));
    std::vector<RescuedCard> cards;
    for (const Json& record : records) {
        const Json& data = record["data"];
        const Json payload{
            {"kind", "card"}, {"id", record["id"]}, {"bundle", data["bundle"]}, {"assetRefs", data["assetRefs"]}};
        TRY(copy_into(transaction, scope, deck, payload, cards));
    }
    // Links are redirected only after the loop, because a card may name one that is copied later.
    return link_rescued_cards(transaction, scope, cards);
}

Result<void> link_rescued_cards(sql::Transaction& transaction, std::int64_t scope,
                                const std::vector<RescuedCard>& cards) {
    for (auto card = cards.begin(); card != cards.end(); ++card) {
        // The server takes a link to another deck only when it knows the card, so two that name each other there would
        // wait for ever.
        const auto decide = [&](const std::string& linked) -> std::optional<deck_archive::links::Decision> {
            // Finds the linked card by its original id. For a card that isn't in the list no
            // decision is given.
            const auto found = std::ranges::find(cards, linked, &RescuedCard::original);
            // Take A in deck D1 and then B in deck D2, each linking to the other. A gets no
            // decision for B, which comes later in another deck, while B's link is turned to the
            // copy of A. Within one deck both directions are redirected.
            if (found == cards.end() || (found > card && found->deck != card->deck)) return std::nullopt;
            return deck_archive::links::Decision{found->copy};
        };
        TRY_LET(const auto stored, transaction->first_text("SELECT json_extract(bundle,'$.document') FROM local_cards"
                                                           " WHERE scope=? AND id=?",
                                                           scope, card->copy));
        // Each entry must have its copy stored by now, so a missing one is an error and not a card
        // to pass over.
        if (!stored) return std::unexpected(LibraryError::Storage);
        TRY_LET(const Json document, Json::parse(*stored));
        Json linked = document;
        deck_archive::links::update_direct_card_links(linked, decide);
        // Without a changed link neither row is written.
        if (linked == document) continue;
        // The library row and the queued payload below get the same document, so what is shown and
        // what is sent agree. json(?) stores it as an object and not as a quoted string.
        TRY(transaction->run("UPDATE local_cards SET bundle=json_set(bundle,'$.document',json(?))"
                             " WHERE scope=? AND id=?",
                             linked.dump(), scope, card->copy));
        TRY(transaction->run("UPDATE local_outbox SET payload=json_set(payload,'$.bundle.document',json(?))"
                             " WHERE scope=? AND entity_kind='card' AND entity_id=?",
                             linked.dump(), scope, card->copy));
    }
    return {};
}

}  // namespace library::sync
