/*
 * Splits the state of a run or test among the decks its cards belong to. The stored server records
 * first tell where each card stands on a default route; the steps are then grouped by deck and
 * route, and each group in which something was done gets its own copy of the state. Both public
 * functions share this path, differ in the list they deal out, and close the resulting parts at
 * the end. The database is only read.
 */
#include "library/sync/own_decks.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/json_list.h"

namespace library::sync {

namespace {

// The item and section are ids on that route; the section is null for an item outside all
// sections.
struct Place {
    std::string deck;
    std::string route;
    Json item;
    Json section;
};
using Places = std::map<std::string, Place, std::less<>>;  // by card

// From the server's records, which also a withdrawn deck keeps. A selection's default route is no card's own.
Result<Places> default_places(sql::Connection& connection, std::int64_t scope, const Json::Array& cards) {
    // The inner query leads from the cards to their decks, the outer one to the default routes of
    // these decks. The result may therefore also hold places of cards that were not asked for.
    TRY_LET(
        const auto routes,
        connection.rows<Json>(
            "SELECT canonical_json FROM local_server_shadows WHERE scope=?1 AND entity_kind='route'"
            " AND json_extract(canonical_json,'$.data.isDefault')=1 AND json_extract(canonical_json,'$.deckId') IN ("
            "SELECT json_extract(canonical_json,'$.deckId') FROM local_server_shadows WHERE scope=?1"
            " AND entity_kind='card' AND entity_id IN (SELECT value FROM json_each(?2)))",
            scope, Json(cards).dump()));
    Places places;
    for (const Json& route : routes) {
        const auto add = [&](const Json& items, const Json& section) {
            for (const Json& item : elements(items)) {
                // emplace keeps the first place of a card. Sections are read before unsectioned
                // items, so within a route the place in a section wins.
                places.emplace(item["cardId"].text(), Place{std::string(route["deckId"].text()),
                                                            std::string(route["id"].text()), item["id"], section});
            }
        };
        for (const Json& section : elements(route["data"]["sections"])) add(section["items"], section["id"]);
        add(route["data"]["unsectionedItems"], {});
    }
    return places;
}

// A run has items, and a test attempts.
struct Steps {
    const char* list;
    const Json& (*card)(const Json& step);
    const char* done;  // the member that tells so
};

// Deals the steps out to copies of the state, one for each deck in which something was done.
Result<OnOwnDecks> deal_out(sql::Connection& connection, std::int64_t scope, Json state, const Steps& steps) {
    // Copied out before the erase, which leaves a state without steps as the template for every
    // part.
    const Json::Array all = elements(state[steps.list]);
    state.erase(steps.list);
    Json::Array cards;
    for (const Json& step : all) cards.push_back(steps.card(step));
    TRY_LET(const Places places, default_places(connection, scope, cards));

    const auto is_done = [&](const Json& step) { return !step[steps.done].is_null(); };
    OnOwnDecks moved;
    std::map<std::pair<std::string, std::string>, Json::Array> by_route;
    for (Json step : all) {
        const auto found = places.find(steps.card(step).text());
        if (found == places.end()) {
            // A step whose card has no known place is dropped. That makes the result incomplete
            // only if something had been done in it.
            moved.complete = moved.complete && !is_done(step);
            continue;
        }
        const Place& place = found->second;
        // The item id is replaced only where the step has one, while the section is always set, if
        // need be to null.
        if (step.contains("routeItemId")) step.set("routeItemId", place.item);
        step.set("sectionId", place.section);
        by_route[{place.deck, place.route}].push_back(std::move(step));
    }
    for (auto& [place, own] : by_route) {
        // One done step keeps the whole group. With three items in deck A, one of them opened, and
        // two unopened in deck B, the result is a single part for A with all three items.
        if (std::ranges::none_of(own, is_done)) continue;
        moved.parts.push_back({place.first, place.second, state});
        moved.parts.back().state.set(steps.list, std::move(own));
    }
    return moved;
}

}  // namespace

Result<OnOwnDecks> run_on_own_decks(sql::Connection& connection, std::int64_t scope, const Json& run) {
    // The return type is spelled out because the lambda would otherwise return a copy and not
    // convert to the function pointer in Steps.
    const auto card = [](const Json& item) -> const Json& { return item["cardId"]; };
    TRY_LET(OnOwnDecks moved, deal_out(connection, scope, run, {"items", card, "openedAt"}));
    for (auto& [deck, route, state] : moved.parts) {
        // A run that was completed keeps its time; an open one ends when it was last opened.
        if (run["completedAt"].is_null()) state.set("completedAt", run["lastOpenedAt"]);
        // back() has an item to return, since deal_out makes no part without at least one done
        // step.
        state.set("currentItemId", elements(state["items"]).back()["id"]);
        state.set("currentAttemptId", nullptr);
    }
    return moved;
}

Result<OnOwnDecks> test_on_own_decks(sql::Connection& connection, std::int64_t scope, const Json& test) {
    const auto card = [](const Json& attempt) -> const Json& { return attempt["definition"]["card"]["id"]; };
    TRY_LET(OnOwnDecks moved, deal_out(connection, scope, test, {"attempts", card, "confirmation"}));
    for (auto& [deck, route, state] : moved.parts) {
        // Only an active test becomes abandoned; any other status is kept.
        if (test["status"].text() == "active") state.set("status", "abandoned");
        // Counts the attempts of this part, not of the whole test: five attempts dealt out as
        // three and two give the positions 3 and 2.
        state.set("currentPosition", elements(state["attempts"]).size());
        // A route that was made of its results goes by itself, if its deck is still there.
        state.set("resultRouteId", nullptr);
    }
    return moved;
}

}  // namespace library::sync
