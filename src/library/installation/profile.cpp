/*
 * Reads the profile that works without a server: which scopes belong to it, which routes its decks
 * have, and when its built-in deck stands in for a downloaded one. default_route() builds a route
 * from the cards of a deck, completed_route() uses it to fill gaps in a stored default route, and
 * deck_routes() joins both into the full list. The queries only read, so a built route is put
 * together anew on each call and follows the cards as they are then.
 */
#include <algorithm>
#include <set>

#include "base/json_list.h"
#include "library/context.h"
#include "library/installation.h"
#include "library/sync/route_edits.h"

namespace library::installation {

// A scope without a workspace row gives 0, hence false and not an error.
Result<bool> owns_scope(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto owned,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_workspaces WHERE id=? AND user_id=?)", scope,
                                     installation_user));
    return owned == 1;
}

// A card's place is its position in the deck's references, or else its creation time: a card at
// position 3 comes before an unplaced one created at 1000. An own card with a reference turns up
// in both halves with the same id and position, and UNION makes one step of the two. Equal
// positions are ordered by id.
Result<Json> default_route(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(auto items, connection.rows<Json>(
                            "SELECT json_object('id',id,'cardId',id) FROM "
                            "(SELECT c.id, coalesce(r.position, c.created_at) position FROM local_cards c "
                            "LEFT JOIN local_card_refs r ON r.scope=c.scope AND r.card_id=c.id AND r.deck_id=c.deck_id "
                            "WHERE c.scope=?1 AND c.deck_id=?2 "
                            // Cards of other decks, in a selection. Apart, so that both halves find rows by index.
                            "UNION SELECT card_id, position FROM local_card_refs WHERE scope=?1 AND deck_id=?2 "
                            "ORDER BY position,id)",
                            scope, deck));
    // The route takes the deck's id and each step its card's id, so the ids stay the same from
    // call to call.
    return Json{{"id", deck},
                {"deckId", deck},
                {"isDefault", true},
                {"revision", 0},
                {"structure", Json{{"title", "Все карточки"},
                                   {"archiveKey", "default"},
                                   {"isDefault", true},
                                   {"quizPolicy", "optional"},
                                   {"sections", Json::array()},
                                   {"unsectionedItems", std::move(items)}}}};
}

// If the deck has cards a, b and c and the stored default route lists a and c, b is added at the
// end. Routes that aren't the default come back unchanged, since they may leave cards out on
// purpose.
Result<Json> completed_route(sql::Connection& connection, std::int64_t scope, const std::string& deck, Json structure) {
    if (structure["isDefault"] != Json(true)) return structure;
    std::set<std::string, std::less<>> listed;
    sync::visit_steps(structure, [&](const Json::Array& steps) {
        for (const Json& step : steps) listed.emplace(step["cardId"].text());
    });
    TRY_LET(const Json whole, default_route(connection, scope, deck));
    Json::Array unsectioned = elements(structure["unsectionedItems"]);
    // Missing cards keep the order of default_route() among themselves; the steps already stored
    // stay in front of them.
    for (const Json& step : elements(whole["structure"]["unsectionedItems"])) {
        if (!listed.contains(step["cardId"].text())) unsectioned.push_back(step);
    }
    structure.set("unsectionedItems", std::move(unsectioned));
    return structure;
}

Result<std::vector<Json>> deck_routes(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(auto stored, connection.rows<std::string, Json>(
                             "SELECT id,structure FROM local_routes WHERE scope=? AND deck_id=?", scope, deck));
    std::vector<Json> routes;
    for (auto& [id, structure] : stored) {
        TRY_LET(Json completed, completed_route(connection, scope, deck, std::move(structure)));
        routes.push_back(Json{{"id", id}, {"structure", std::move(completed)}});
    }
    // Also true for an empty list, so a deck without stored routes still gets one.
    if (std::ranges::none_of(routes, [](const Json& route) { return route["structure"]["isDefault"] == Json(true); })) {
        TRY_LET(routes.emplace_back(), default_route(connection, scope, deck));
    }
    return routes;
}

// None when the built-in deck isn't there, was excluded, or has a match in the given scope: a
// visible system deck of the same line, downloaded and with complete thumbnails. The scope in the
// answer is the one where the built-in deck lies, not the one passed in.
Result<std::optional<OnboardingSource>> onboarding_fallback(sql::Connection& connection, std::int64_t scope) {
    return connection.row<OnboardingSource>(
        "SELECT d.scope,w.workspace_id FROM local_decks d JOIN local_workspaces w ON w.id=d.scope "
        "WHERE w.user_id=?3 AND d.id=?2 AND d.installer_digest IS NOT NULL "
        "AND NOT EXISTS(SELECT 1 FROM installation_deck_exclusions WHERE line_id=?2) "
        "AND NOT EXISTS(SELECT 1 FROM local_library_catalog_visible c "
        "JOIN local_deck_downloads a USING(scope,deck_id) "
        "WHERE c.scope=?1 AND a.state='ready' AND a.thumbnails_complete=1 "
        "AND json_extract(c.metadata,'$.type')='system' "
        "AND json_extract(c.metadata,'$.line_id')=?2)",
        scope, installer_deck_id, installation_user);
}

}  // namespace library::installation
