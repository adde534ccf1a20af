/*
 * Turns a stored study run or test into the JSON payload for the server, with local ids replaced
 * by server ids. Both entry points read one history row, resolve its deck and route into a Place,
 * then map the recorded items or attempts one by one; an attempt's quiz definition is replaced by
 * a hash of its wording. The mapping is all or nothing: a single id that can't be resolved makes
 * the whole payload an empty optional. Failed queries travel separately, as the error side of
 * Result.
 */
#include "library/installation/carried_payloads.h"

#include <algorithm>
#include <map>

#include "base/identifier.h"
#include "library/installation/server_route.h"
#include "library/learning/archive_map.h"
#include "store/fingerprint.h"

namespace library::installation_history {

namespace {

std::string text(const Json& value) { return std::string(value.text()); }

using IdMap = std::map<std::string, std::string, std::less<>>;  // a quiz or answer here → on the server

// None: an id of the card is ambiguous, so nothing can be said about its quizzes.
Result<std::optional<IdMap>> assessment_ids(sql::Connection& connection, std::int64_t scope, const std::string& card) {
    // The card payloads in the outbox give each quiz and answer a local id and a clientKey, and
    // the mapping table ties that key to a server id. Quizzes and answers go into one list, so one
    // map serves both. DISTINCT folds the equal pairs that several outbox rows for one card can
    // yield; the duplicate check below relies on that.
    TRY_LET(
        auto known,
        connection.rows<std::string, std::string>(
            "WITH quizzes(value) AS (SELECT quiz.value FROM local_outbox o, json_each(o.payload,'$.bundle.quizzes') quiz"
            " WHERE o.scope=?1 AND o.entity_kind='card' AND o.entity_id=?2),"
            " assessments(value) AS (SELECT value FROM quizzes"
            " UNION ALL SELECT item.value FROM quizzes q, json_each(q.value,'$.items') item)"
            " SELECT DISTINCT json_extract(a.value,'$.id'),m.server_id FROM assessments a"
            " JOIN local_sync_id_mappings m ON m.scope=?1 AND m.card_id=?2"
            " AND m.client_key=json_extract(a.value,'$.clientKey')",
            scope, card));
    IdMap ids;
    for (auto& [local, server] : known) {
        // After DISTINCT a local id can repeat only with a different server id, so a failed
        // emplace means ambiguity. Example: (a, X) stored twice arrives once and passes, while (a,
        // X) and (a, Y) give none for the card.
        if (!valid_id(server) || !ids.emplace(std::move(local), std::move(server)).second) return std::nullopt;
    }
    return ids;
}

// Questions that came from the server go by its own ids already.
const std::string* find(const IdMap& ids, const Json& local) {
    // A mapped id wins over one that is valid by itself, and null means that the id is neither.
    // The result points into the map or into the given Json, so both must outlive it.
    const auto found = ids.find(local.text());
    if (found != ids.end()) return &found->second;
    return valid_id(local.text()) ? local.string() : nullptr;
}

// The server's name for the exact wording of a quiz.
std::optional<std::string> quiz_revision(const Json& definition, const IdMap& ids) {
    const std::string* quiz = find(ids, definition["quizId"]);
    const Json::Array* answers = definition["items"].items();
    if (!quiz || !answers) return std::nullopt;
    // Ids are translated before hashing, since a local id in the hash would give a name the server
    // can't arrive at. Answers keep their stored order, which is part of the hash: the same
    // answers in another order make another revision.
    Json items = Json::array();
    for (const Json& answer : *answers) {
        const std::string* id = find(ids, answer["id"]);
        if (!id) return std::nullopt;
        items.push_back(Json::array({*id, answer["text"], answer["explanation"].text(), answer["correct"]}));
    }
    const Json& context = definition["context"];
    // The node id takes precedence over the group id. With neither, a null keeps the place in the
    // array, so the hashed shape stays the same.
    const Json node = context["nodeId"].is_string()    ? context["nodeId"]
                      : context["groupId"].is_string() ? context["groupId"]
                                                       : Json();
    return store::fingerprint(
        Json::array({*quiz, definition["prompt"], Json::array({context["kind"], node}), std::move(items)}).dump());
}

std::optional<Json> map_attempt(const Json& attempt, const IdMap& ids) {
    auto revision = quiz_revision(attempt["definition"], ids);
    if (!revision) return std::nullopt;
    // A null confirmation is passed on as null. Any other must hold a list of selected answers,
    // and each of them has to resolve, or the attempt is given up rather than sent with part of
    // its selection.
    Json confirmation = attempt["confirmation"];
    if (!confirmation.is_null()) {
        const Json::Array* chosen = confirmation["selectedItemIds"].items();
        if (!chosen) return std::nullopt;
        Json selected = Json::array();
        for (const Json& item : *chosen) {
            const std::string* id = find(ids, item);
            if (!id) return std::nullopt;
            selected.push_back(*id);
        }
        confirmation.set("selectedItemIds", std::move(selected));
    }
    return Json{{"id", attempt["id"]},
                {"quizRevision", std::move(*revision)},
                {"contextUsed", attempt["contextUsed"]},
                {"startedAt", attempt["startedAt"]},
                {"skippedAt", attempt["skippedAt"]},
                {"confirmation", std::move(confirmation)}};
}

Result<std::optional<Json>> map_attempts(sql::Connection& connection, std::int64_t scope, const std::string& card,
                                         const Json& attempts) {
    if (!attempts.items()) return std::nullopt;
    Json mapped = Json::array();
    // Returns before the id lookup, so a card that was opened but has no attempts can't hold back
    // a run because of ambiguous quiz ids.
    if (attempts.items()->empty()) return mapped;
    TRY_LET(const auto ids, assessment_ids(connection, scope, card));
    if (!ids) return std::nullopt;
    for (const Json& attempt : *attempts.items()) {
        auto result = map_attempt(attempt, *ids);
        if (!result) return std::nullopt;
        mapped.push_back(std::move(*result));
    }
    return mapped;
}

// Where the learning took place, and what the server calls it if the deck came from an archive it already has.
struct Place {
    std::string deck;
    std::string route;
    Json bindings;  // null for any other deck
    Json bound_route;
    std::optional<ServerRoute> server_route;

    static Result<std::optional<Place>> find(sql::Connection& connection, std::int64_t scope, std::string deck,
                                             std::string route) {
        Place place{std::move(deck), std::move(route), {}, {}, {}};
        TRY_LET(place.bindings, archive_learning::bindings(connection, scope, place.deck));
        place.bound_route = place.bindings["routes"][place.route];
        // A bound deck must also have bindings for this very route; without them its items have no
        // server ids to go by.
        if (place.bound() && place.bound_route.is_null()) return std::nullopt;
        // Looked up for unbound places only, so server_route may be dereferenced only in branches
        // where bound() is false.
        if (!place.bound()) {
            TRY_LET(place.server_route, ServerRoute::find(connection, scope, place.deck));
        }
        return place;
    }
    bool bound() const { return !bindings.is_null(); }
    Json server_deck() const { return bindings["deckId"].is_string() ? bindings["deckId"] : Json(deck); }
};

// The item's ids, and its card and section, as the server knows them.
Result<std::optional<Json>> map_run_item(sql::Connection& connection, std::int64_t scope, const Place& place,
                                         const Json& item, std::string& shared_route) {
    const std::string card = text(item["cardId"]);
    const Json& bound = place.bound_route["items"][item["routeItemId"].text()];
    std::optional<RouteItem> ids;
    // Three sources of ids: the archive bindings, the server's default route looked up by card, or
    // the local ids as they stand. The result is checked the same way for all three, so an invalid
    // id from any source ends the mapping.
    if (place.bound()) {
        ids = RouteItem{text(place.bound_route["id"]), text(bound["id"])};
    } else if (place.route == place.deck || item["routeItemId"] == item["cardId"]) {
        // Only on a default route does an item go by its card's id.
        TRY_LET(ids, place.server_route->item(card));
    } else {
        ids = RouteItem{place.route, text(item["routeItemId"])};
    }
    if (!ids || !valid_id(ids->route) || !valid_id(ids->item)) return std::nullopt;
    if (!shared_route.empty() && shared_route != ids->route) return std::nullopt;
    shared_route = ids->route;

    TRY_LET(auto attempts, map_attempts(connection, scope, card, item["attempts"]));
    const std::string server_card = place.bound() ? text(bound["cardId"]) : card;
    // For a bound place the card is known by two paths, through the route item and through the
    // deck's card table. Both must name the same server card, otherwise the item would be filed
    // under a card it doesn't belong to.
    if (!attempts || !valid_id(server_card) || (place.bound() && place.bindings["cards"][card] != Json(server_card))) {
        return std::nullopt;
    }
    // The item's own id is kept, as is each attempt's, so the run's currentItemId and
    // currentAttemptId can be sent unchanged and still match.
    return Json{{"id", item["id"]},
                {"routeItemId", ids->item},
                {"cardId", server_card},
                {"sectionId", (place.bound() ? bound : item)["sectionId"]},
                {"openedAt", item["openedAt"]},
                {"lastOpenedAt", item["lastOpenedAt"]},
                {"attempts", std::move(*attempts)}};
}

// Expects at least one attempt, because the default route is found through the first attempt's
// card; test_payload checks this before the call.
Result<std::optional<std::string>> test_route(const Place& place, const Json& test) {
    if (place.bound()) {
        const std::string* route = place.bound_route["id"].string();
        // A result route's sections are copied by result_route without translation through the
        // bindings, so a bound test that has one is declined here.
        if (!route || !test["resultRouteId"].is_null()) return std::nullopt;
        return *route;
    }
    if (place.route != place.deck) return place.route;
    TRY_LET(auto ids, place.server_route->item(text(test["attempts"].items()->front()["definition"]["card"]["id"])));
    if (!ids) return std::nullopt;
    return std::move(ids->route);
}

Result<std::optional<Json>> map_test_attempt(sql::Connection& connection, std::int64_t scope, const Place& place,
                                             const Json& attempt) {
    const std::string card = text(attempt["definition"]["card"]["id"]);
    // The payload doesn't carry the card id, but in a bound deck the card still has to be known to
    // the server.
    if (place.bound() && !valid_id(place.bindings["cards"][card].text())) return std::nullopt;
    TRY_LET(const auto ids, assessment_ids(connection, scope, card));
    // Ambiguous ids and an unknown quiz both end as a null pointer, so the next line dereferences
    // ids only when they exist. The quiz id is sent beside the revision, which holds it only in
    // hashed form.
    const std::string* quiz = ids ? find(*ids, attempt["definition"]["quizId"]) : nullptr;
    auto mapped = quiz ? map_attempt(attempt, *ids) : std::nullopt;
    if (mapped) mapped->set("quizId", *quiz);
    return mapped;
}

// Such a test chose its questions from the whole route, not from each section.
bool selected_globally(const Json& test) {
    const Json::Array* sections = test["sections"].items();
    // Told by the shape of the stored sections. Example: a diagnostic with sections s1 with
    // cardIds and s2 without gives true; one whose only section is "without-section" gives false,
    // whether it has cardIds or not.
    return test["kind"].text() == "diagnostic" && sections && std::ranges::any_of(*sections, [](const Json& section) {
               return section["id"] != Json("without-section") && !section.contains("cardIds");
           });
}

// The route that the learner had made from the test's result.
std::optional<Json> result_route(const Json& commands, const Json& id) {
    if (!commands.items()) return std::nullopt;
    for (const Json& command : *commands.items()) {
        const Json& payload = command["payload"];
        // The first command with this action and route id wins; other commands are passed over.
        if (command["action"].text() != "result_route" || payload["resultRoute"]["id"] != id) continue;
        return Json{{"id", id}, {"at", payload["at"]}, {"sections", payload["resultRoute"]["structure"]["sections"]}};
    }
    return std::nullopt;
}

}  // namespace

Result<std::optional<Json>> run_payload(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    TRY_LET(auto history, connection.row<std::string, std::string, Json>(
                              "SELECT deck_id,route_id,run FROM local_installation_study_history"
                              " WHERE scope=? AND id=?",
                              scope, id));
    if (!history) return std::nullopt;
    auto& [deck, route, run] = *history;
    const Json::Array* run_items = run["items"].items();
    // An empty run is declined, since the server's route id is known only from its items.
    if (!run_items || run_items->empty()) return std::nullopt;
    TRY_LET(const auto place, Place::find(connection, scope, std::move(deck), std::move(route)));
    if (!place) return std::nullopt;

    // Filled by map_run_item and read after the loop, when all items have agreed on it.
    std::string server_route;
    Json items = Json::array();
    for (const Json& item : *run_items) {
        TRY_LET(auto mapped, map_run_item(connection, scope, *place, item, server_route));
        if (!mapped) return std::nullopt;
        items.push_back(std::move(*mapped));
    }
    return Json{{"deckId", place->server_deck()},
                {"routeId", server_route},
                {"quizPolicy", run["route"]["quizPolicy"]},
                {"startedAt", run["startedAt"]},
                {"lastOpenedAt", run["lastOpenedAt"]},
                {"completedAt", run["completedAt"]},
                {"currentItemId", run["currentItemId"]},
                {"currentAttemptId", run["currentAttemptId"]},
                {"items", std::move(items)}};
}

Result<std::optional<Json>> test_payload(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    struct History {
        std::string deck;
        std::string route;
        Json test;
        Json commands;
        std::optional<std::string> superseded_at;  // when a later test took its place
    };
    // The subquery looks through the commands of tests on the same route for those that expected
    // this test to be the active one, and takes the earliest time among them. With no such command
    // min() gives NULL, which leaves superseded_at empty.
    TRY_LET(auto history,
            connection.row<History>(
                "SELECT deck_id,route_id,test,commands,("
                "SELECT min(json_extract(command.value,'$.payload.at')) FROM local_installation_test_history later,"
                "json_each(later.commands) command WHERE later.scope=h.scope AND later.route_id=h.route_id"
                " AND json_extract(command.value,'$.payload.expectedActiveId')=h.id)"
                " FROM local_installation_test_history h WHERE scope=?1 AND id=?2",
                scope, id));
    if (!history) return std::nullopt;
    auto& [deck, route, test, commands, superseded_at] = *history;
    const Json::Array* test_attempts = test["attempts"].items();
    if (!test_attempts || test_attempts->empty()) return std::nullopt;
    TRY_LET(const auto place, Place::find(connection, scope, std::move(deck), std::move(route)));
    if (!place) return std::nullopt;
    TRY_LET(const auto server_route, test_route(*place, test));
    if (!server_route) return std::nullopt;

    Json attempts = Json::array();
    for (const Json& attempt : *test_attempts) {
        TRY_LET(auto mapped, map_test_attempt(connection, scope, *place, attempt));
        if (!mapped) return std::nullopt;
        attempts.push_back(std::move(*mapped));
    }
    // Only a test still marked active becomes abandoned; a finished one keeps its status even if
    // another followed. The last opening is moved forward to the takeover, never back. Example:
    // last opened at 10:00 and superseded at 10:05 gives 10:05, but last opened at 10:07 stays
    // 10:07. Times are compared as text, so this relies on one sortable format.
    const bool abandoned = superseded_at && test["status"].text() == "active";
    const bool opened_before = abandoned && *superseded_at > test["lastOpenedAt"].text();
    Json payload{{"deckId", place->server_deck()},
                 {"routeId", *server_route},
                 {"assessmentKind", test["kind"]},
                 {"selectionSeed", test["selectionSeed"]},
                 {"currentPosition", test["currentPosition"]},
                 {"startedAt", test["startedAt"]},
                 {"lastOpenedAt", opened_before ? Json(*superseded_at) : test["lastOpenedAt"]},
                 {"completedAt", test["completedAt"]},
                 {"status", abandoned ? Json("abandoned") : test["status"]},
                 {"attempts", std::move(attempts)}};
    if (selected_globally(test)) payload.set("legacyGlobalSelection", true);
    // A test that names a result route must also have the command that made it; without its time
    // and sections the whole payload is none.
    if (test["resultRouteId"].is_string()) {
        auto result = result_route(commands, test["resultRouteId"]);
        if (!result) return std::nullopt;
        payload.set("resultRoute", std::move(*result));
    }
    return payload;
}

}  // namespace library::installation_history
