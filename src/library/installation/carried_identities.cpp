/*
 * Finds the id under which the server knows what a carried-over import speaks of, and rewrites the
 * payload to match. Runs and tests keep their id and get a newly built payload; openings and
 * ratings are translated, through the bindings to the account's own copy of the deck where there
 * are any. An empty result means that no usable id was found, which is different from an error.
 * The payload may be partly changed by then, so it is of use only together with an id.
 */
#include "base/identifier.h"
#include "library/installation/carried_payloads.h"
#include "library/installation/server_route.h"
#include "library/installation_history.h"
#include "library/learning/archive_map.h"

namespace library::installation_history {

namespace {

std::optional<std::string> identifier(const Json& value) {
    return valid_id(value.text()) ? std::optional(std::string(value.text())) : std::nullopt;
}

// The payload is whole and the entity keeps its id.
Result<std::optional<std::string>> replace(Json& payload, std::optional<Json> built, const std::string& id) {
    if (!built) return std::nullopt;
    payload = std::move(*built);
    return id;
}

// The card's item on the same route of the account's own copy of the deck, or else on any: what counts is that the card
// was opened.
const Json* bound_item(const Json& bindings, const Json*& route, const std::string& item, const Json& card) {
    // The item must have a valid id and also stand for the same card, so a matching item id alone
    // isn't enough.
    const auto fits = [&](const Json& found) {
        return valid_id(found["id"].text()) && found["cardId"] == bindings["cards"][card.text()];
    };
    if (const Json& same = (*route)["items"][item]; fits(same)) return &same;
    if (!bindings["routes"].members()) return nullptr;
    for (const auto& [id, other] : *bindings["routes"].members()) {
        if (!other["items"].members()) continue;
        for (const auto& [local, found] : *other["items"].members()) {
            if (!fits(found)) continue;
            // The caller reads the route's id through this pointer, so it has to move along with
            // the item. Both point into `bindings` and last only as long as that does.
            route = &other;
            return &found;
        }
    }
    return nullptr;
}

// The route's item, which is what was opened.
Result<std::optional<std::string>> resolve_opening(sql::Connection& connection, std::int64_t scope,
                                                   const std::string& id, const Json& bindings, Json& payload) {
    // Read before the key is erased below. Its presence decides, not its value.
    const bool of_default_route = payload.contains("_defaultRouteFrom");
    payload.erase("routeItemId");
    payload.erase("_defaultRouteFrom");
    if (!bindings.is_null()) {
        const Json* route = &bindings["routes"][payload["routeId"].text()];
        const Json* item = bound_item(bindings, route, id, payload["cardId"]);
        if (!item) return std::nullopt;
        payload.set("deckId", bindings["deckId"]);
        payload.set("routeId", (*route)["id"]);
        payload.set("cardId", (*item)["cardId"]);
        return identifier((*item)["id"]);
    }
    // On a route that was saved, the item's own id serves, and the payload's route and deck stay
    // as they are.
    if (!of_default_route) return valid_id(id) ? std::optional(id) : std::nullopt;

    // An item of a default route has only its card's id on the device, so the route and item ids
    // are looked up by deck and card.
    TRY_LET(const auto route, ServerRoute::find(connection, scope, std::string(payload["deckId"].text())));
    TRY_LET(auto opened, route.item(std::string(payload["cardId"].text())));
    if (!opened || !valid_id(opened->route) || !valid_id(opened->item)) return std::nullopt;
    payload.set("routeId", opened->route);
    return std::move(opened->item);
}

// The recall item that was rated.
Result<std::optional<std::string>> resolve_rating(sql::Connection& connection, std::int64_t scope, const Json& bindings,
                                                  Json& payload) {
    // Copied first, because the keys that enqueue_reviews added for this look-up must not stay in
    // the payload.
    const Json question = payload["_question"];
    payload.erase("_fromDeckId");
    payload.erase("_question");
    // enqueue_reviews adds no question when several cards claim the recall item or it has no
    // client key.
    if (question.is_null()) return std::nullopt;
    if (!bindings.is_null()) {
        if (!valid_id(bindings["cards"][question["cardId"].text()].text())) return std::nullopt;
        payload.set("deckId", bindings["deckId"]);
        payload.set("sourceDeckId", bindings["deckId"]);
    }
    // The look-up goes by the card's id on the device even where bindings exist; the bound card's
    // id was only checked above.
    TRY_LET(auto server,
            connection.first_text("SELECT server_id FROM local_sync_id_mappings WHERE scope=? AND card_id=?"
                                  " AND client_key=?",
                                  scope, question["cardId"].text(), question["clientKey"].text()));
    if (!server || !valid_id(*server)) return std::nullopt;
    return server;
}

}  // namespace

Result<std::optional<std::string>> resolve_identity(sql::Connection& connection, std::int64_t scope,
                                                    std::string_view kind, const std::string& id, Json& payload) {
    if (kind == "study_run") {
        TRY_LET(auto built, run_payload(connection, scope, id));
        return replace(payload, std::move(built), id);
    }
    if (kind == "test_session") {
        TRY_LET(auto built, test_payload(connection, scope, id));
        return replace(payload, std::move(built), id);
    }
    if (!payload.is_object() || (kind != "study_open" && kind != "review_event")) {
        return std::unexpected(LibraryError::Storage);
    }
    // For a rating, enqueue_reviews has already put the source deck into `deckId`, so the bindings
    // found are those of the deck that holds the question. They are read before either function
    // replaces that id.
    TRY_LET(const Json bindings, archive_learning::bindings(connection, scope, std::string(payload["deckId"].text())));
    return kind == "study_open" ? resolve_opening(connection, scope, id, bindings, payload)
                                : resolve_rating(connection, scope, bindings, payload);
}

}  // namespace library::installation_history
