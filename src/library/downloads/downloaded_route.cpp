/*
 * Looks up, in one query, the route marked as default among the members of a downloaded deck and
 * hands it back as parsed JSON.
 */
#include "library/downloads/downloaded_route.h"

#include "library/visibility.h"

namespace library::downloads {

Result<Json> downloaded_route(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(
        const auto text,
        connection.first_text(
            "SELECT json_object('id',m.entity_id,'deckId',m.deck_id,'structure',json_extract(m.learning,'$.structure'))"
            " FROM local_download_members m JOIN local_deck_downloads d USING(scope,deck_id)"
            " WHERE m.scope=? AND m.deck_id=? AND " USABLE_DECK_ROOT(
                "d") " AND d.root_kind='deck'"
                     " AND m.kind='route' AND json_extract(m.learning,'$.defaultRoute')=1"
                     " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=m.scope AND "
                     "a.deck_id=m.deck_id) LIMIT 1",
            scope, deck));
    // A deck without a route marked defaultRoute=1, a root that isn't a deck and a deck with a row
    // in local_material_access all end here, as null and not as an error.
    if (!text) return Json();
    TRY_LET(Json route, Json::parse(*text));
    return route;
}

}  // namespace library::downloads
