#include "library/sync/absent_places.h"

#include <algorithm>
#include <set>
#include <string>

#include "base/json_list.h"
#include "library/sync/entity_merge.h"
#include "library/sync/records.h"

namespace library::sync {

namespace {

// The entity as the server has it, or will have it after earlier edits of this kind.
Result<Json> expected(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    TRY_LET(const auto record, shadow(connection, scope, edit.kind, edit.id));
    TRY_LET(const auto newer,
            connection.row<Json>(
                "SELECT payload FROM local_outbox WHERE scope=? AND entity_kind=? AND entity_id=?"
                " AND action IN ('create',?) AND (" UNSETTLED("") " OR (json_extract(sync_receipt,'$.status')='applied'"
                                                                  " AND json_extract(sync_receipt,'$.revision')>?))"
                                                                  " ORDER BY sequence DESC LIMIT 1",
                scope, edit.kind, edit.id, edit.action, record ? (*record)["revision"].integer().value_or(0) : 0));
    if (newer) return *newer;
    return record ? (*record)["data"] : Json();
}

// Those of the entities that the server has and this device hasn't.
Result<std::set<std::string>> absent(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                     const Json& ids) {
    TRY_LET(const auto found,
            connection.rows<std::string>(
                "SELECT s.entity_id FROM json_each(?3) j CROSS JOIN local_server_shadows s"
                " ON s.scope=?1 AND s.entity_kind=?2 AND s.entity_id=j.value"
                " WHERE NOT EXISTS(SELECT 1 FROM local_folders f WHERE ?2='folder' AND f.scope=?1 AND f.id=j.value)"
                " AND NOT EXISTS(SELECT 1 FROM local_cards c WHERE ?2='card' AND c.scope=?1 AND c.id=j.value)"
                " AND json_extract(s.canonical_json,'$.action')='upsert'",
                scope, kind, ids.dump()));
    return std::set(found.begin(), found.end());
}

Result<Json> with_absent_folder(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    const char* key = edit.kind == "deck" ? "folderId" : "parentId";
    const char* at_root = edit.kind == "deck"
                              ? "SELECT 1 FROM local_decks WHERE scope=? AND id=? AND folder_id IS NULL"
                              : "SELECT 1 FROM local_folders WHERE scope=? AND id=? AND parent_id IS NULL";
    if (edit.content[key].is_string()) return Json::object();
    TRY_LET(const auto stays, connection.first_integer(at_root, scope, edit.id));
    if (!stays) return Json::object();  // the user takes it out
    TRY_LET(const Json known, expected(connection, scope, edit));
    if (!known[key].is_string()) return Json::object();
    TRY_LET(const auto missing, absent(connection, scope, "folder", Json::array({known[key]})));
    return missing.empty() ? Json::object() : Json{{key, known[key]}};
}

Result<Json> with_absent_cards(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    if (!edit.content["cardIds"].is_array()) return Json::object();
    TRY_LET(const Json known, expected(connection, scope, edit));
    if (!known["cardIds"].is_array()) return Json::object();
    TRY_LET(const auto missing, absent(connection, scope, "card", known["cardIds"]));
    if (missing.empty()) return Json::object();
    // As if another device had put them in.
    Json::Array shown = *known["cardIds"].items();
    std::erase_if(shown, [&](const Json& card) { return missing.contains(std::string(card.text())); });
    return entity_merge::merge({{"cardIds", Json(std::move(shown))}}, {{"cardIds", edit.content["cardIds"]}},
                               {{"cardIds", known["cardIds"]}}, entity_merge::Prefer::Local)
        .data;
}

}  // namespace

Result<Json> with_absent_places(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    if (edit.is("deck", "update") || edit.is("folder", "update")) return with_absent_folder(connection, scope, edit);
    if (edit.is("deck", "membership")) return with_absent_cards(connection, scope, edit);
    return Json::object();
}

}  // namespace library::sync
