/*
 * Collects the contents of a workspace into one JSON object. overview() gathers decks, folders,
 * counts, catalog and programs; snapshot() takes that object and adds the version, cards and
 * routes. The list queries let the database write the JSON and carry the visibility conditions
 * themselves. While an account has to borrow the onboarding deck, both functions add it from the
 * other scope by separate queries without those conditions.
 */
#include "library/snapshot.h"

#include <algorithm>

#include "library/card_summary.h"
#include "library/context.h"
#include "library/decks.h"
#include "library/downloads/roots.h"
#include "library/installation.h"
#include "library/sync/records.h"
#include "library/visibility.h"
#include "library/workspace.h"
#include "library/written_list.h"

namespace library {

namespace {

// Ends before WHERE, so users add their own, with the alias r. json() embeds the structure as an
// object and not as a quoted string. isDefault is the database's value, so a true arrives as the
// number 1.
#define ROUTE_SUMMARY                                                                                                  \
    "SELECT json_object('id',id,'deckId',deck_id,'revision',revision,'structure',json(structure),"                     \
    "'isDefault',json_extract(structure,'$.isDefault')) FROM local_routes r"

Result<void> add_decks(WrittenList& list, sql::Connection& connection, std::int64_t scope) {
    static const std::string sql =
        std::string(deck_summary_query) + " WHERE d.scope=? AND " DECK_VISIBLE " AND " DECK_ACCESSIBLE " ORDER BY d.id";
    return list.add_rows(connection, sql, scope);
}

// A folder without a download-only mark is listed. A marked one needs a downloaded deck with a
// usable root linked to it in local_download_members, so it disappears with the last such deck.
Result<void> add_folders(WrittenList& list, sql::Connection& connection, std::int64_t scope) {
    return list.add_rows(
        connection,
        "SELECT json_object('id',id,'parentId',parent_id,'title',title,'revision',revision)"
        " FROM local_folders f WHERE scope=? AND (NOT EXISTS(SELECT 1 FROM local_download_only o"
        " WHERE o.scope=f.scope AND o.kind='folder' AND o.entity_id=f.id)"
        " OR EXISTS(SELECT 1 FROM local_download_members m JOIN local_deck_downloads dl USING(scope,deck_id)"
        " WHERE m.scope=f.scope AND m.kind='folder' AND m.entity_id=f.id"
        " AND " USABLE_DECK_ROOT("dl") ")) ORDER BY id",
        scope);
}

// Three conditions apply together: the deck has no row in local_material_access, a download-only
// route has a usable downloaded deck, and no server shadow records the route as deleted.
Result<void> add_routes(WrittenList& list, sql::Connection& connection, std::int64_t scope) {
    return list.add_rows(
        connection,
        ROUTE_SUMMARY
        " WHERE scope=? AND NOT EXISTS(SELECT 1 FROM local_material_access a"
        " WHERE a.scope=r.scope AND a.deck_id=r.deck_id)"
        " AND (NOT EXISTS(SELECT 1 FROM local_download_only o"
        " WHERE o.scope=r.scope AND o.kind='route' AND o.entity_id=r.id)"
        " OR EXISTS(SELECT 1 FROM local_deck_downloads dl WHERE dl.scope=r.scope AND dl.deck_id=r.deck_id"
        " AND " USABLE_DECK_ROOT(
            "dl") "))"
                  " AND NOT EXISTS(SELECT 1 FROM local_server_shadows s WHERE s.scope=r.scope AND s.entity_kind='route'"
                  " AND s.entity_id=r.id AND json_extract(s.canonical_json,'$.action')='deleted') ORDER BY id",
        scope);
}

// A list for each deck: its id and how many cards, questions and quizzes it has.
#define COUNTED "count(*),sum(c.recall_items_count),sum(c.quizzes_count))"

// The two queries are not merged: a deck with 3 cards of its own and 2 referenced ones gets two
// arrays, with counts 3 and 2. A deck without visible cards gets none. INDEXED BY makes the first
// statement fail if that index is gone.
Result<void> add_counts(WrittenList& list, sql::Connection& connection, std::int64_t scope) {
    TRY(list.add_rows(connection,
                      "SELECT json_array(c.deck_id," COUNTED " FROM local_cards c INDEXED BY local_card_list"
                      " WHERE c.scope=? AND " CARD_VISIBLE " AND " CARD_ACCESSIBLE " GROUP BY c.deck_id",
                      scope));
    return list.add_rows(connection,
                         "SELECT json_array(r.deck_id," COUNTED " FROM local_card_refs r"
                         " JOIN local_cards c ON c.scope=r.scope AND c.id=r.card_id"
                         " WHERE r.scope=? AND " CARD_VISIBLE " AND " CARD_ACCESSIBLE " GROUP BY r.deck_id",
                         scope);
}

// Until an account has its own complete copy, it shows the onboarding deck of the installation profile.
Result<std::optional<std::int64_t>> borrowed_onboarding(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto onboarding, installation::onboarding_fallback(connection, scope));
    // If the fallback is this very scope, the ordinary queries cover its deck, and adding it again
    // would list it twice.
    if (!onboarding || onboarding->scope == scope) return std::nullopt;
    return onboarding->scope;
}

Result<void> add_onboarding_routes(WrittenList& list, sql::Connection& connection, std::int64_t source) {
    TRY_LET(auto routes,
            connection.rows<Json>(ROUTE_SUMMARY " WHERE scope=? AND deck_id=? ORDER BY id", source, installer_deck_id));
    // Compared with 1 and not true, because ROUTE_SUMMARY takes the flag from SQL. If no stored
    // route is the default, one is generated and put last.
    if (std::ranges::none_of(routes, [](const Json& route) { return route["isDefault"] == Json(1); })) {
        TRY_LET(Json route, installation::default_route(connection, source, installer_deck_id));
        routes.push_back(std::move(route));
    }
    for (const Json& route : routes) list.add(route.dump());
    return {};
}

}  // namespace

Result<std::string> version(sql::Connection& connection) {
    // total_changes counts this connection's own writes and data_version changes when another
    // connection commits, so either kind alters the text. Two texts can be compared only if they
    // come from the same connection.
    TRY_LET(const auto others, connection.first_integer("PRAGMA data_version"));
    return std::to_string(connection.total_changes()) + " " + std::to_string(others.value_or(0));
}

Result<Json> overview(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    WrittenList decks, folders, counts;
    TRY(add_decks(decks, connection, scope));
    TRY(add_folders(folders, connection, scope));
    TRY(add_counts(counts, connection, scope));
    TRY_LET(const bool installed, installation::owns_scope(connection, scope));
    // Stays empty for the installation's own scope and is then reported as 0.
    std::optional<std::int64_t> pending;
    if (!installed) {  // without an account nothing is ever sent
        TRY_LET(pending, connection.first_integer("SELECT count(*) FROM local_outbox o WHERE scope=? AND " UNSETTLED(
                                                      "") " AND NOT " AWAITS_DECK,
                                                  scope));
    }
    TRY_LET(auto catalog,
            connection.rows<Json>("SELECT metadata FROM local_library_catalog_visible WHERE scope=? ORDER BY deck_id",
                                  scope));
    TRY_LET(const auto onboarding, borrowed_onboarding(connection, scope));
    if (onboarding) {
        // The deck itself is added below, so its catalog entry would be a second one for it.
        std::erase_if(catalog, [](const Json& entry) {
            return entry["type"].text() == "system" && entry["line_id"].text() == installer_deck_id;
        });
        static const std::string deck_sql = std::string(deck_summary_query) + " WHERE d.scope=? AND d.id=?";
        // Added after the sorted rows, so the list as a whole need not be ordered by id.
        TRY(decks.add_rows(connection, deck_sql, *onboarding, installer_deck_id));
        TRY(counts.add_rows(connection,
                            "SELECT json_array(c.deck_id," COUNTED " FROM local_cards c WHERE c.scope=? AND c.deck_id=?"
                            " GROUP BY c.deck_id",
                            *onboarding, installer_deck_id));
    }
    TRY_LET(auto programs, downloads::library_programs(connection, scope));

    return Json{{"revision", revision},
                {"pendingOperations", pending.value_or(0)},
                {"decks", std::move(decks).json()},
                {"folders", std::move(folders).json()},
                {"counts", std::move(counts).json()},
                {"catalog", std::move(catalog)},
                {"programs", std::move(programs)}};
}

Result<Json> snapshot(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(std::string read_version, version(connection));  // first: what changes meanwhile is read again
    TRY_LET(Json whole, overview(connection, scope));
    CardTable cards;
    TRY(cards.add(connection, "c.scope=? AND " CARD_VISIBLE " AND " CARD_ACCESSIBLE, {scope}));
    WrittenList routes;
    TRY(add_routes(routes, connection, scope));
    // Looked up again, since the overview doesn't tell whether it borrowed the deck.
    TRY_LET(const auto onboarding, borrowed_onboarding(connection, scope));
    if (onboarding) {
        TRY(cards.add(connection, "c.scope=? AND c.deck_id=?", {*onboarding, installer_deck_id}));
        TRY(add_onboarding_routes(routes, connection, *onboarding));
    }
    // These keys join those of the overview. "version" follows changes to the database and is
    // distinct from "revision", the workspace's own counter.
    whole.set("version", std::move(read_version));
    whole.set("cards", std::move(cards).json());
    whole.set("routes", std::move(routes).json());
    return whole;
}

}  // namespace library
