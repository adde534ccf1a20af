#include "library/installation/server_route.h"

#include "base/json.h"
#include "base/json_list.h"

namespace library::installation_history {

Result<ServerRoute> ServerRoute::find(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    ServerRoute route(connection, scope, deck);
    // The receipts of a deck's cards name the route that the server made for it. Only a selection has none, and a
    // default route that was arranged here has taken the place of the server's.
    TRY_LET(auto stored, connection.row<std::string, Json>(
                             "SELECT r.id,r.structure FROM local_decks d "
                             "JOIN local_routes r ON r.scope=d.scope AND r.deck_id=d.id WHERE d.scope=? AND d.id=? "
                             "AND (d.kind='selection' OR EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=r.scope "
                             "AND o.entity_kind='route' AND o.entity_id=r.id AND o.action='create' "
                             "AND json_extract(o.sync_receipt,'$.status')='applied')) "
                             "AND json_extract(r.structure,'$.isDefault')=1 LIMIT 1",
                             scope, deck));
    if (!stored) return route;
    const Json& structure = std::get<Json>(*stored);
    route.id_ = std::move(std::get<std::string>(*stored));
    const auto add = [&](const Json& items) {
        for (const Json& item : elements(items)) route.items_.emplace(item["cardId"].text(), item["id"].text());
    };
    for (const Json& section : elements(structure["sections"])) add(section["items"]);
    add(structure["unsectionedItems"]);
    return route;
}

Result<std::optional<RouteItem>> ServerRoute::item(const std::string& card) const {
    if (const auto known = items_.find(card); known != items_.end()) return RouteItem{*id_, known->second};
    TRY_LET(auto ids,
            connection_->row<RouteItem>(
                "SELECT json_extract(sync_receipt,'$.defaultRoute.routeId'),"
                "json_extract(sync_receipt,'$.defaultRoute.routeItemId') FROM local_outbox"
                " WHERE scope=? AND entity_kind='card' AND action='create' AND entity_id=?"
                " AND json_extract(payload,'$.bundle.deckId')=? AND json_extract(sync_receipt,'$.status')='applied'"
                " AND json_type(sync_receipt,'$.defaultRoute.routeId')='text'"
                " AND json_type(sync_receipt,'$.defaultRoute.routeItemId')='text' ORDER BY sequence DESC LIMIT 1",
                scope_, card, deck_));
    // A card that was taken out since: what was learned of it still belongs to the route.
    if (!ids) return id_ ? std::optional(RouteItem{*id_, card}) : std::nullopt;
    if (id_) ids->route = *id_;
    return ids;
}

}  // namespace library::installation_history
