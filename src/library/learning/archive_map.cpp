/*
 * Pairs a locally imported deck with the server's copy by content and position, and keeps the
 * result as one JSON text per scope and local deck. `reconcile` has `bind_routes` compare the
 * routes one after another, adds the card pairs and their revisions, stores the text, and then has
 * `release_learning` remove the queue dependencies that the pairing makes needless. A route that
 * can't be paired beyond doubt is left out, and the rest of the map is still written. All writes
 * happen in the caller's transaction, which is not committed here. `bindings` reads the stored
 * text back.
 */
#include "library/learning/archive_map.h"

#include <algorithm>
#include <optional>

#include "base/identifier.h"
#include "library/installation.h"
#include "library/installation_history.h"
#include "library/sync/records.h"

namespace library::archive_learning {

namespace {

std::string text(const Json& value) { return std::string(value.text()); }

bool same(const Json& left, const Json& right, std::initializer_list<std::string_view> keys) {
    return std::ranges::all_of(keys, [&](std::string_view key) { return left[key] == right[key]; });
}

// Pairs the items of two lists by position; false: the lists don't correspond.
bool same_items(const Json& local, const Json& server, const Json& server_section, const CardMap& cards,
                Json::Object& items) {
    // Items are matched by index alone, so both sides have to be lists of equal length before
    // either is indexed.
    if (!local.items() || !server.items() || local.items()->size() != server.items()->size()) return false;
    for (std::size_t i = 0; i < local.items()->size(); ++i) {
        const Json& ours = (*local.items())[i];
        const Json& theirs = (*server.items())[i];
        // The local card is translated before the comparison: if the map leads c1 to s9, a local
        // item of c1 fits only a server item whose `cardId` is s9. A card that has no pair fails
        // the whole route.
        const auto card = cards.find(text(ours["cardId"]));
        if (card == cards.end() || theirs["cardId"].text() != card->second || !valid_id(theirs["id"].text()) ||
            !valid_id(ours["id"].text()) || !same(ours, theirs, {"titleOverride"})) {
            return false;
        }
        Json item{{"id", theirs["id"]}, {"cardId", card->second}, {"sectionId", server_section}};
        // `try_emplace` adds nothing when the key is taken. `match` passes the same object for
        // every section, so a local item id that occurs twice fails the match even when the two
        // are in different sections.
        if (!items.try_emplace(text(ours["id"]), std::move(item)).second) return false;
    }
    return true;
}

// The server's item for each local one.
std::optional<Json::Object> match(const Json& local, const Json& server, const CardMap& cards) {
    const Json::Array* ours = local["sections"].items();
    const Json::Array* theirs = server["sections"].items();
    if (!same(local, server, {"title", "description", "quizPolicy"}) || !ours || !theirs ||
        ours->size() != theirs->size()) {
        return std::nullopt;
    }
    Json::Object items;
    // Sections are paired by index too, and their items all land in one flat object. When a later
    // section doesn't fit, the pairs gathered so far are dropped with it.
    for (std::size_t i = 0; i < ours->size(); ++i) {
        const Json& section = (*theirs)[i];
        // The key must be a string, since the equality test after it would also hold for two
        // nulls.
        if (!valid_id(section["id"].text()) || !(*ours)[i]["archiveKey"].is_string() ||
            !same((*ours)[i], section, {"archiveKey", "title", "description", "requirements"}) ||
            !same_items((*ours)[i]["items"], section["items"], section["id"], cards, items)) {
            return std::nullopt;
        }
    }
    // Items outside sections get a null `sectionId`, which tells them apart from those in a
    // section.
    if (!same_items(local["unsectionedItems"], server["unsectionedItems"], nullptr, cards, items)) return std::nullopt;
    return items;
}

bool same_route(const Json& local, const Json& change, const std::string& server_deck) {
    const Json& server = change["data"];
    if (change["kind"].text() != "route" || change["deckId"].text() != server_deck ||
        server["isDefault"] != local["isDefault"]) {
        return false;
    }
    const std::string_view key = local["archiveKey"].text();
    // The server's default route may come without a key, while the local one is keyed "default".
    // `isDefault` was found equal above, so requiring it to be true here covers both sides. Any
    // other local route needs the same key on the server.
    if (server["archiveKey"].is_null()) return key == "default" && local["isDefault"] == Json(true);
    return server["archiveKey"].is_string() && server["archiveKey"].text() == key;
}

// {"id", "items"} of the server's route, or null.
Result<Json> bind_route(sql::Connection& connection, std::int64_t scope, const Json& local,
                        const std::string& server_deck, const CardMap& cards, const std::vector<Json>& changes) {
    if (local["archiveKey"].text().empty()) return Json();
    const auto matches = [&](const Json& change) { return same_route(local, change, server_deck); };
    const auto found = std::ranges::find_if(changes, matches);
    // Exactly one record may match. With two candidates nothing tells which is right, and a wrong
    // binding would attach the learning to the other route, so the route stays unbound.
    if (found == changes.end() || std::any_of(found + 1, changes.end(), matches)) return Json();
    const std::string_view id = (*found)["id"].text();
    if (!valid_id(id)) return Json();
    auto items = match(local, (*found)["data"], cards);
    if (!items) return Json();

    // The server's route must also be stored here, in the server's deck, with no unsettled
    // operation in the outbox. While one waits, the stored route can differ from the record that
    // was just compared.
    TRY_LET(const auto settled,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_routes r WHERE r.scope=?1 AND r.id=?2"
                                     " AND r.deck_id=?3 AND NOT EXISTS(SELECT 1 FROM local_outbox o"
                                     " WHERE o.scope=r.scope AND o.entity_kind='route' AND o.entity_id=r.id"
                                     " AND " IS_UNSETTLED "))",
                                     scope, id, server_deck));
    if (settled != 1) return Json();
    return Json{{"id", id}, {"items", std::move(*items)}};
}

// Gives an object from local route id to binding. A null from `bind_route` means no pair and skips
// that route, while an error from the database ends the whole run.
Result<Json> bind_routes(sql::Connection& connection, std::int64_t scope, const std::string& local_deck,
                         const std::string& server_deck, const CardMap& cards, const std::vector<Json>& changes) {
    TRY_LET(const auto routes, installation::deck_routes(connection, scope, local_deck));
    Json bound = Json::object();
    for (const Json& route : routes) {
        TRY_LET(Json binding, bind_route(connection, scope, route["structure"], server_deck, cards, changes));
        if (!binding.is_null()) bound.set(route["id"].text(), std::move(binding));
    }
    return bound;
}

// What was learned in the local deck no longer waits for the deck, cards and routes that the server refused.
Result<void> release_learning(sql::Transaction& transaction, std::int64_t scope, const std::string& local_deck,
                              const std::string& bindings) {
    // Picks imported learning, and ratings whose `_signedRecallRevision` is a text, as long as the
    // payload names the local deck. Rows that are retired, have a receipt or have a frozen
    // envelope are passed over and keep their dependencies.
    TRY_LET(auto waiting,
            transaction->rows<Json>(
                "SELECT json_object('seq',sequence,'kind',entity_kind,'id',entity_id,'payload',json(payload))"
                " FROM local_outbox WHERE scope=? AND sync_retired=0 AND sync_receipt IS NULL"
                " AND frozen_envelope IS NULL"
                " AND ((action='import' AND entity_kind IN ('study_open','study_run','test_session','review_event'))"
                " OR (action='rate' AND entity_kind='review_event'"
                " AND json_type(payload,'$._signedRecallRevision')='text'))"
                " AND json_extract(payload,'$.deckId')=? ORDER BY sequence",
                scope, local_deck));
    for (const Json& row : waiting) {
        Json payload = row["payload"];
        TRY_LET(const auto identity,
                installation_history::resolve_identity(transaction.connection(), scope, row["kind"].text(),
                                                       text(row["id"]), payload));
        // An entry for which no identity is found goes on waiting: its dependencies stay as they
        // are.
        if (!identity) continue;
        // The keys of `cards` and `routes` are local ids, so only dependencies on the local deck
        // itself and on what was paired are removed. With {"c1": "s9"} under `cards`, an entry
        // stops waiting for c1 but still waits for an unpaired c2.
        TRY(transaction->run("DELETE FROM local_outbox_dependencies WHERE sequence=?1 AND depends_on IN ("
                             "SELECT p.sequence FROM local_outbox p WHERE p.scope=?2 AND ("
                             "(p.entity_kind='deck' AND p.entity_id=?3)"
                             " OR (p.entity_kind='card' AND p.entity_id IN (SELECT key FROM json_each(?4,'$.cards')))"
                             " OR (p.entity_kind='route'"
                             " AND p.entity_id IN (SELECT key FROM json_each(?4,'$.routes')))))",
                             row["seq"].integer(), scope, local_deck, bindings));
    }
    return {};
}

}  // namespace

// The routes are bound first because the stored text contains them, and the dependencies go last
// because `release_learning` takes its ids from that same text.
Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope, const std::string& local_deck,
                       const std::string& server_deck, const CardMap& cards, const std::vector<Json>& changes) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(Json routes, bind_routes(connection, scope, local_deck, server_deck, cards, changes));

    const Json pairs(Json::Object(cards.begin(), cards.end()));
    // A link may be led to the server's card as long as both are as they were compared.
    Json revisions = Json::object();
    // For c1 at revision 3 and its pair s9 at revision 7 this yields "c1": [3, 7]. Both joins are
    // inner, so a pair with either card absent from `local_cards` gets no revisions, though it
    // stays under `cards`.
    TRY_LET(const auto compared,
            connection.rows<Json>("SELECT json_object('source',source.id,'revisions',json_array(source.local_revision,"
                                  "target.local_revision)) FROM json_each(?2) mapping"
                                  " JOIN local_cards source ON source.scope=?1 AND source.id=mapping.key"
                                  " JOIN local_cards target ON target.scope=?1 AND target.id=mapping.value",
                                  scope, pairs.dump()));
    for (const Json& pair : compared) revisions.set(pair["source"].text(), pair["revisions"]);

    const std::string bindings = Json{
        {"deckId", server_deck},
        {"cards", pairs},
        {"routes", std::move(routes)},
        {"linkCardRevisions",
         std::move(revisions)}}.dump();
    // A later run replaces the whole text instead of merging, so a route that was bound before and
    // no longer matches drops out of the map.
    TRY(connection.run("INSERT INTO local_archive_learning_maps VALUES (?,?,?)"
                       " ON CONFLICT(scope, deck_id) DO UPDATE SET bindings=excluded.bindings",
                       scope, local_deck, bindings));
    return release_learning(transaction, scope, local_deck, bindings);
}

// Null means that no map is stored for the deck. Stored text that doesn't parse is returned as an
// error, not as null.
Result<Json> bindings(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(const auto written,
            connection.first_text("SELECT bindings FROM local_archive_learning_maps WHERE scope=? AND deck_id=?", scope,
                                  deck));
    if (!written) return Json();
    TRY_LET(Json bindings, Json::parse(*written));
    return bindings;
}

}  // namespace library::archive_learning
