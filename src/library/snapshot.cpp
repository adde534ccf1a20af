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

#define ROUTE_SUMMARY                                                                                                  \
    "SELECT json_object('id',id,'deckId',deck_id,'revision',revision,'structure',json(structure),"                     \
    "'isDefault',json_extract(structure,'$.isDefault')) FROM local_routes r"

Result<void> add_decks(WrittenList& list, sql::Connection& connection, std::int64_t scope) {
    static const std::string sql =
        std::string(deck_summary_query) + " WHERE d.scope=? AND " DECK_VISIBLE " AND " DECK_ACCESSIBLE " ORDER BY d.id";
    return list.add_rows(connection, sql, scope);
}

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

struct Material {
    WrittenList decks;
    CardTable cards;
    WrittenList routes;
    std::vector<Json> catalog;
};

// Until an account has its own complete copy, it shows the onboarding deck of the installation profile.
Result<void> borrow_onboarding(sql::Connection& connection, std::int64_t source, Material& material) {
    std::erase_if(material.catalog, [](const Json& entry) {
        return entry["type"].text() == "system" && entry["line_id"].text() == INSTALLER_DECK_ID;
    });
    static const std::string deck_sql = std::string(deck_summary_query) + " WHERE d.scope=? AND d.id=?";
    TRY(material.decks.add_rows(connection, deck_sql, source, INSTALLER_DECK_ID));
    TRY(material.cards.add(connection, "c.scope=? AND c.deck_id=?", {source, INSTALLER_DECK_ID}));
    TRY_LET(auto routes,
            connection.rows<Json>(ROUTE_SUMMARY " WHERE scope=? AND deck_id=? ORDER BY id", source, INSTALLER_DECK_ID));
    if (std::ranges::none_of(routes, [](const Json& route) { return route["isDefault"] == Json(1); })) {
        TRY_LET(Json route, installation::default_route(connection, source, INSTALLER_DECK_ID));
        routes.push_back(std::move(route));
    }
    for (const Json& route : routes) material.routes.add(route.dump());
    return {};
}

}  // namespace

Result<std::string> version(sql::Connection& connection) {
    TRY_LET(const auto others, connection.first_integer("PRAGMA data_version"));
    return std::to_string(connection.total_changes()) + " " + std::to_string(others.value_or(0));
}

Result<Json> snapshot(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(std::string read_version, version(connection));  // first: what changes meanwhile is read again
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    Material material;
    TRY(add_decks(material.decks, connection, scope));
    WrittenList folders;
    TRY(add_folders(folders, connection, scope));
    TRY(material.cards.add(connection, "c.scope=? AND " CARD_VISIBLE " AND " CARD_ACCESSIBLE, {scope}));
    TRY(add_routes(material.routes, connection, scope));
    TRY_LET(const bool installed, installation::owns_scope(connection, scope));
    std::optional<std::int64_t> pending;
    if (!installed) {  // without an account nothing is ever sent
        TRY_LET(pending, connection.first_integer("SELECT count(*) FROM local_outbox o WHERE scope=? AND " UNSETTLED(
                                                      "") " AND NOT " AWAITS_DECK,
                                                  scope));
    }
    TRY_LET(material.catalog,
            connection.rows<Json>("SELECT metadata FROM local_library_catalog_visible WHERE scope=? ORDER BY deck_id",
                                  scope));
    TRY_LET(const auto onboarding, installation::onboarding_fallback(connection, scope));
    if (onboarding && onboarding->scope != scope) TRY(borrow_onboarding(connection, onboarding->scope, material));
    TRY_LET(auto programs, downloads::library_programs(connection, scope));

    return Json{{"version", std::move(read_version)},
                {"revision", revision},
                {"pendingOperations", pending.value_or(0)},
                {"decks", std::move(material.decks).json()},
                {"folders", std::move(folders).json()},
                {"cards", std::move(material.cards).json()},
                {"routes", std::move(material.routes).json()},
                {"catalog", std::move(material.catalog)},
                {"programs", std::move(programs)}};
}

}  // namespace library
