/*
 * Finds the parts of an edit that would make the server drop a folder or card merely because this
 * device no longer has it, and answers those parts with the places put back. The entry point
 * chooses a helper by the edit's kind and action. Each helper reads the state that the edit builds
 * on from the server's record or the outbox, asks which ids in it are gone here, and restores
 * them. The database is only read, and it must still show the state before the edit, since that
 * tells a removal by the user from a place lost earlier.
 */
#include "library/sync/absent_places.h"

#include <algorithm>
#include <set>
#include <string>

#include "base/json_list.h"
#include "library/sync/entity_merge.h"
#include "library/sync/records.h"
#include "library/sync/route_edits.h"

namespace library::sync {

namespace {

// The entity as the server has it, or will have it after earlier edits of this kind.
Result<Json> expected(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    TRY_LET(const auto record, shadow(connection, scope, edit.kind, edit.id));
    // The server's record lags behind edits that are unsettled or were applied at a higher
    // revision than it has. With a record at revision 7, an edit applied at 9 is taken, while one
    // applied at 6 is passed over because the record has it already. The last such edit wins.
    // Without a record, 0 is the revision to beat.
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

// Those of the entities that the server has and this device hasn't. Of cards in a withdrawn deck the device may know
// only that the server's record of the edited entity names them.
Result<std::set<std::string>> absent(sql::Connection& connection, std::int64_t scope, const Edit& edit,
                                     std::string_view kind, const Json& ids) {
    // A card that exists here still counts as absent while the edited selection or route doesn't
    // show it. The server has an id if the id's own record says 'upsert'. A record with another
    // action rules it out, and only without a record does a mention in the edited entity's record
    // count. The unary plus keeps SQLite from using an index on c.id for the IN test.
    TRY_LET(const auto found,
            connection.rows<std::string>(
                "SELECT j.value FROM json_each(?3) j"
                " LEFT JOIN local_server_shadows s ON s.scope=?1 AND s.entity_kind=?2 AND s.entity_id=j.value"
                " WHERE NOT EXISTS(SELECT 1 FROM local_folders f WHERE ?2='folder' AND f.scope=?1 AND f.id=j.value)"
                " AND NOT EXISTS(SELECT 1 FROM local_cards c WHERE ?2='card' AND c.scope=?1 AND c.id=j.value"
                // A card that came back isn't shown in a selection or route again before that is settled.
                " AND +c.id IN (SELECT card_id FROM local_card_refs WHERE scope=?1 AND deck_id=?5"
                " UNION SELECT step.atom FROM local_routes r,json_tree(r.structure) step"
                " WHERE r.scope=?1 AND r.id=?5 AND step.key='cardId'))"
                " AND CASE WHEN s.entity_id IS NOT NULL THEN json_extract(s.canonical_json,'$.action')='upsert'"
                " ELSE EXISTS(SELECT 1 FROM local_server_shadows e WHERE e.scope=?1 AND e.entity_kind=?4"
                " AND e.entity_id=?5 AND instr(e.canonical_json,j.value)>0) END",
                scope, kind, ids.dump(), edit.kind, edit.id));
    return std::set(found.begin(), found.end());
}

// Say a deck lies at the root here while the server has it in folder F, which is gone here:
// renaming the deck would send no folder, so the answer is folderId F. A folder named by the edit
// is left alone.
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
    TRY_LET(const auto missing, absent(connection, scope, edit, "folder", Json::array({known[key]})));
    return missing.empty() ? Json::object() : Json{{key, known[key]}};
}

// Steps of a route name their card, selections list the cards themselves.
std::string card_of(const Json& item) { return std::string(item.is_string() ? item.text() : item["cardId"].text()); }

// The edited list with the missing cards of the one that it was made from, as if another device had put them in.
Json with_missing(const Json& edited, const Json& known, const std::set<std::string>& missing) {
    // With known [A, B, C] and B missing, the user saw [A, C]. If the edit says [A, D], the user
    // took out C and put in D, while B counts as an addition by the other side and stays. A list
    // from which nothing was missing goes through unchanged.
    Json::Array shown = elements(known);
    if (std::erase_if(shown, [&](const Json& item) { return missing.contains(card_of(item)); }) == 0) return edited;
    return entity_merge::merge({{"items", Json(std::move(shown))}}, {{"items", edited}}, {{"items", known}},
                               entity_merge::Prefer::Local)
        .data["items"];
}

// The answer holds the whole list, not just the cards put back.
Result<Json> with_absent_cards(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    const Json& cards = edit.content["cardIds"];
    if (!cards.is_array()) return Json::object();
    TRY_LET(const Json known, expected(connection, scope, edit));
    if (!known["cardIds"].is_array()) return Json::object();
    TRY_LET(const auto missing, absent(connection, scope, edit, "card", known["cardIds"]));
    return missing.empty() ? Json::object() : Json{{"cardIds", with_missing(cards, known["cardIds"], missing)}};
}

Result<Json> with_absent_steps(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    TRY_LET(Json known, expected(connection, scope, edit));
    // An edit keeps the sections under "structure", while the server's record has them at the top.
    // The rest of the method reads the latter form.
    if (known.contains("structure")) known = Json(known["structure"]);  // an edit's
    Json cards = Json::array();
    visit_steps(known, [&](const Json::Array& steps) {
        for (const Json& step : steps) cards.push_back(step["cardId"]);
    });
    TRY_LET(const auto missing, absent(connection, scope, edit, "card", cards));
    if (missing.empty()) return Json::object();

    Json structure = edit.content["structure"];
    Json sections = structure["sections"];
    if (!sections.items()) return Json::object();
    // Sections are paired by id. One that is new in the edit keeps its items as they are, and one
    // that the edit no longer has isn't brought back, nor are the missing cards in it.
    for (Json& section : *sections.items()) {
        for (const Json& before : elements(known["sections"])) {
            if (before["id"] != section["id"]) continue;
            section.set("items", with_missing(section["items"], before["items"], missing));
        }
    }
    structure.set("sections", std::move(sections));
    if (const Json* others = structure.find("unsectionedItems")) {
        structure.set("unsectionedItems", with_missing(*others, known["unsectionedItems"], missing));
    }
    return Json{{"structure", std::move(structure)}};
}

}  // namespace

Result<Json> with_absent_places(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    if (edit.is("deck", "update") || edit.is("folder", "update")) return with_absent_folder(connection, scope, edit);
    if (edit.is("deck", "membership")) return with_absent_cards(connection, scope, edit);
    if (edit.is("route", "update")) return with_absent_steps(connection, scope, edit);
    return Json::object();
}

}  // namespace library::sync
