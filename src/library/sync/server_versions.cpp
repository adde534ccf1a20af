/*
 * Turns the server's records of folders, decks, cards and routes into local rows. write_version()
 * handles one record and notes each folder or deck that had no row before; restore_contents()
 * takes these notes and writes what belongs inside from the stored shadows. The restoring queries
 * only name entities, and write_shadows() reads each record and passes it back through
 * write_version(), so one restored folder can lead to the next. A shadow is marked materialized
 * only after its record was accepted. All of it runs in the caller's transaction.
 */
#include "library/sync/server_versions.h"

#include <optional>
#include <utility>

#include "library/card_bundle.h"
#include "library/search.h"
#include "library/sync/assets.h"
#include "library/sync/records.h"

namespace library::sync {

namespace {

// The parent is looked up rather than taken as given, so a parent without a local row becomes NULL
// and the folder stands at the top level. restore_contents() moves it once that parent has been
// written.
Result<void> apply_folder(sql::Transaction& transaction, std::int64_t scope, const std::string& id, const Json& data) {
    TRY(transaction->run("INSERT INTO local_folders(scope,id,parent_id,title)"
                         " VALUES (?1,?2,(SELECT id FROM local_folders WHERE scope=?1 AND id=?3),?4)"
                         " ON CONFLICT(scope,id) DO UPDATE SET parent_id=excluded.parent_id,title=excluded.title,"
                         "revision=revision+1",
                         scope, id, data["parentId"].optional_text(), data["title"].text()));
    return {};
}

// For a deck that exists, only title, description and folder change; line, kind and creation time
// stay as first inserted. A folder without a local row becomes NULL, as in apply_folder().
Result<void> apply_deck(sql::Transaction& transaction, std::int64_t scope, const std::string& id, const Json& data) {
    TRY(transaction->run("INSERT INTO local_decks(scope,id,line_id,folder_id,title,description,kind,created_at)"
                         " VALUES (?1,?2,?3,(SELECT id FROM local_folders WHERE scope=?1 AND id=?4),?5,?6,?7,?8)"
                         " ON CONFLICT(scope,id) DO UPDATE SET title=excluded.title,description=excluded.description,"
                         "folder_id=excluded.folder_id,revision=revision+1",
                         scope, id, data["lineId"].text(), data["folderId"].optional_text(), data["title"].text(),
                         data["description"].optional_text(), data["kind"].text(), data["createdAt"].integer()));
    // A record that doesn't mention the cover leaves the present one alone, which is why this
    // isn't part of the upsert.
    if (const Json* cover = data.find("coverCardId")) {
        TRY(transaction->run("UPDATE local_decks SET cover_card_id=? WHERE scope=? AND id=?", cover->optional_text(),
                             scope, id));
    }
    if (data["kind"].text() != "selection") return {};
    // The list is replaced as a whole, so cards that the server took out of the selection
    // disappear here too.
    TRY(transaction->run("DELETE FROM local_card_refs WHERE scope=? AND deck_id=?", scope, id));
    // The position is the index in the server's list, and cards without a local row are left out.
    // For a, b, c with b missing, a gets 0 and c gets 2, so the order holds. restore_mentions()
    // can fill the gap when b is back.
    TRY(transaction->run("INSERT INTO local_card_refs(scope,deck_id,card_id,position)"
                         " SELECT ?1,?2,j.value,j.key FROM json_each(?3) j"
                         " JOIN local_cards c ON c.scope=?1 AND c.id=j.value",
                         scope, id, data["cardIds"].dump()));
    return {};
}

// The whole `data` is kept as the structure. Unlike apply_card(), an update leaves the deck of an
// existing route as it is.
Result<void> apply_route(sql::Transaction& transaction, std::int64_t scope, const std::string& id,
                         const std::string& deck, const Json& data) {
    TRY(transaction->run("INSERT INTO local_routes(scope,id,deck_id,structure) VALUES (?,?,?,?)"
                         " ON CONFLICT(scope,id) DO UPDATE SET structure=excluded.structure,revision=revision+1",
                         scope, id, deck, data.dump()));
    return {};
}

// What is inside moves to the top level: the server tells of each entity by itself.
Result<void> delete_folder(sql::Transaction& transaction, std::int64_t scope, const std::string& id) {
    TRY(transaction->run("UPDATE local_decks SET folder_id=NULL,revision=revision+1 WHERE scope=? AND folder_id=?",
                         scope, id));
    TRY(transaction->run("UPDATE local_folders SET parent_id=NULL,revision=revision+1 WHERE scope=? AND parent_id=?",
                         scope, id));
    // This comes last: subfolders that still pointed here would go with the row.
    TRY(transaction->run("DELETE FROM local_folders WHERE scope=? AND id=?", scope, id));
    return {};
}

// Edits of the deck's contents that never reached the server would go with it.
Result<void> delete_deck_if_no_pending_work(sql::Transaction& transaction, std::int64_t scope, const std::string& id) {
    // The payload may name the deck directly or inside a bundle, so both places are searched,
    // whatever the kind of the operation. When one is found, the deck stays and the call still
    // succeeds, so write_version() answers true either way.
    TRY(transaction->run("DELETE FROM local_decks WHERE scope=?1 AND id=?2 AND NOT EXISTS("
                         "SELECT 1 FROM local_outbox WHERE scope=?1"
                         " AND (json_extract(payload,'$.bundle.deckId')=?2 OR json_extract(payload,'$.deckId')=?2)"
                         " AND " UNSETTLED("") ")",
                         scope, id));
    return {};
}

// Deleting a row that isn't there succeeds as well, so the same deletion may come twice. A kind
// not named here changes nothing.
Result<void> delete_version(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                            const std::string& id) {
    if (kind == "folder") return delete_folder(transaction, scope, id);
    if (kind == "deck") return delete_deck_if_no_pending_work(transaction, scope, id);
    if (kind == "card") TRY(transaction->run("DELETE FROM local_cards WHERE scope=? AND id=?", scope, id));
    if (kind == "route") TRY(transaction->run("DELETE FROM local_routes WHERE scope=? AND id=?", scope, id));
    return {};
}

// Writes the shadows that a query lists by kind and id.
Result<void> write_shadows(sql::Transaction& transaction, std::int64_t scope, std::string_view sql,
                           const Json::Array& parents, Returned& returned) {
    // The query must take the scope as ?1 and a JSON array as ?2, and give kind and id in this
    // order.
    TRY_LET(const auto missing, transaction->rows<std::string, std::string>(sql, scope, Json(parents).dump()));
    for (const auto& [kind, id] : missing) {
        TRY_LET(const auto record, shadow(transaction.connection(), scope, kind, id));
        if (!record) continue;
        // New folders and decks are added to `returned`, which belongs to the caller. That is how
        // restore_contents() learns what to look into next.
        TRY_LET(const bool written, write_version(transaction, scope, *record, returned));
        // When the deck is missing, the flag stays as it was, so the record isn't taken for
        // written.
        if (written) TRY(set_materialized(transaction, scope, kind, id, true));
    }
    return {};
}

Json::Array list(const std::vector<std::string>& ids) { return {ids.begin(), ids.end()}; }

}  // namespace

// Writes the card's row, its links to assets and its search entry, which must change together. The
// caller's transaction keeps them in step if one of the later steps fails.
Result<void> apply_card(sql::Transaction& transaction, std::int64_t scope, const std::string& id,
                        const std::string& deck, const Json& data) {
    const Json& bundle = data["bundle"];
    Json tags = Json::array();
    // Without a list of tags the card gets an empty one, and entries that aren't strings are
    // skipped.
    if (const Json::Array* written = bundle["meta"]["tags"].items()) {
        for (const Json& tag : *written) {
            if (tag.is_string()) tags.push_back(normalize_tag(tag.text()));
        }
    }
    // The upsert keeps an existing row and its rowid, and RETURNING gives that rowid for an insert
    // and an update alike. The search entry depends on it. created_at is set by the insert only.
    TRY_LET(const auto rowid,
            transaction->first_integer(
                "INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,canonical_editor_revision,"
                "canonical_content_version,canonical_links_version,bundle,normalized_tags)"
                " VALUES (?,?,?,?,?,?,?,?,?,?,?) ON CONFLICT(scope,id) DO UPDATE SET deck_id=excluded.deck_id,"
                "title=excluded.title,card_key=excluded.card_key,local_revision=local_revision+1,"
                "canonical_editor_revision=excluded.canonical_editor_revision,"
                "canonical_content_version=excluded.canonical_content_version,"
                "canonical_links_version=excluded.canonical_links_version,bundle=excluded.bundle,"
                "normalized_tags=excluded.normalized_tags RETURNING rowid",
                scope, id, deck, data["cardKey"].text(), bundle["title"].text(), data["createdAt"].integer(),
                data["editorRevision"].integer(), bundle["contentVersion"].integer(), bundle["linksVersion"].integer(),
                bundle.dump(), tags.dump()));
    if (!rowid) return std::unexpected(LibraryError::Storage);

    // The links are built anew, so handles that the record no longer lists don't stay behind.
    TRY(transaction->run("DELETE FROM local_card_assets WHERE scope=? AND card_id=?", scope, id));
    if (const Json::Array* references = data["assetRefs"].items()) {
        for (const Json& reference : *references) {
            // The asset is recorded before the link that names it.
            TRY(remember_asset(transaction, scope, reference));
            TRY(transaction->run("INSERT INTO local_card_assets VALUES (?,?,?,?)", scope, id,
                                 reference["handle"].text(), reference["assetId"].text()));
        }
    }
    return search::update(transaction.connection(), *rowid, bundle);
}

Result<bool> write_version(sql::Transaction& transaction, std::int64_t scope, const Json& record, Returned& returned) {
    const std::string_view kind = record["kind"].text();
    const std::string id(record["id"].text());
    const std::string deck(record["deckId"].text());
    const Json& data = record["data"];
    // Deletion is settled before the deck is looked for, so a card or route can be deleted even if
    // its deck has no row.
    if (record["action"].text() == "deleted") {
        TRY(delete_version(transaction, scope, kind, id));
        return true;
    }
    // Nothing is written, yet the answer is true: the record has been dealt with, and
    // write_awaited() then marks its shadow materialized.
    if (record["action"].text() != "upsert") return true;

    if (kind == "folder") {
        // This must be asked before the upsert, after which the row exists in any case. Only a
        // folder that was missing needs its contents restored; the same goes for decks below.
        TRY_LET(const bool known, row_exists(transaction.connection(), scope, kind, id));
        TRY(apply_folder(transaction, scope, id, data));
        if (!known) returned.folders.push_back(id);
        return true;
    }
    if (kind == "deck") {
        TRY_LET(const bool known, row_exists(transaction.connection(), scope, kind, id));
        TRY(apply_deck(transaction, scope, id, data));
        if (!known) returned.decks.push_back(id);
        return true;
    }
    TRY_LET(const bool has_deck, row_exists(transaction.connection(), scope, "deck", deck));
    // A card can come before its deck. It is left to its shadow, and restore_contents() finds it
    // there once the deck has been written.
    if (!has_deck) return false;
    // Folders and decks have returned by now, so whatever isn't a card is written as a route.
    TRY(kind == "card" ? apply_card(transaction, scope, id, deck, data)
                       : apply_route(transaction, scope, id, deck, data));
    return true;
}

// Folders come first because their rounds may write missing decks, which are added to the list
// that the last query uses. With nothing returned, this does nothing.
Result<void> restore_contents(sql::Transaction& transaction, std::int64_t scope, Returned returned) {
    // Each round finds the subfolders of the last one's.
    while (!returned.folders.empty()) {
        // Emptying the list leaves only what the coming round adds. If B is in A and C is in B,
        // [A] brings back B, [B] brings back C, and [C] finds nothing more. An existing folder is
        // moved but not listed again, so the rounds come to an end.
        const Json::Array folders = list(std::exchange(returned.folders, {}));
        // A missing row and a row in the wrong place both have to match. The first gives NULL for
        // the present parent, which IS NOT treats as different, where != would give NULL and drop
        // it. What already stands in its folder is skipped.
        TRY(write_shadows(
            transaction, scope,
            "SELECT s.entity_kind,s.entity_id FROM local_server_shadows s"
            " LEFT JOIN local_folders f ON s.entity_kind='folder' AND f.scope=s.scope AND f.id=s.entity_id"
            " LEFT JOIN local_decks d ON s.entity_kind='deck' AND d.scope=s.scope AND d.id=s.entity_id"
            " JOIN json_each(?2) parent ON parent.value="
            "coalesce(json_extract(s.canonical_json,'$.data.parentId'),"
            "json_extract(s.canonical_json,'$.data.folderId'))"
            " WHERE s.scope=?1 AND s.entity_kind IN ('folder','deck')"
            " AND coalesce(f.parent_id,d.folder_id) IS NOT parent.value"
            " AND json_extract(s.canonical_json,'$.action')='upsert' AND " SHADOW_CURRENT,
            folders, returned));
    }
    if (returned.decks.empty()) return {};
    // First those without a row: few, and only their documents are read.
    return write_shadows(transaction, scope,
                         "WITH missing AS MATERIALIZED (SELECT rowid number FROM local_server_shadows k"
                         " WHERE k.scope=?1 AND k.entity_kind IN ('card','route')"
                         " AND NOT EXISTS(SELECT 1 FROM local_cards c"
                         " WHERE k.entity_kind='card' AND c.scope=k.scope AND c.id=k.entity_id)"
                         " AND NOT EXISTS(SELECT 1 FROM local_routes r"
                         " WHERE k.entity_kind='route' AND r.scope=k.scope AND r.id=k.entity_id))"
                         " SELECT s.entity_kind,s.entity_id FROM missing"
                         " CROSS JOIN local_server_shadows s ON s.rowid=missing.number"
                         " WHERE json_extract(s.canonical_json,'$.deckId') IN (SELECT value FROM json_each(?2))"
                         " AND json_extract(s.canonical_json,'$.action')='upsert' AND " SHADOW_CURRENT,
                         list(returned.decks), returned);
}

// The card's row must be there first, as apply_deck() keeps only ids that have one. The id is
// searched for in the whole text of the shadow, which covers routes, selections and covers without
// knowing where each one stores it.
Result<void> restore_mentions(sql::Transaction& transaction, std::int64_t scope, const std::string& card) {
    Returned returned;
    return write_shadows(transaction, scope,
                         "SELECT s.entity_kind,s.entity_id FROM local_server_shadows s JOIN json_each(?2) card"
                         " WHERE s.scope=?1 AND s.entity_kind IN ('deck','route')"
                         " AND instr(s.canonical_json,card.value)>0"
                         " AND json_extract(s.canonical_json,'$.action')='upsert' AND " SHADOW_CURRENT,
                         {card}, returned);
}

Result<void> write_awaited(sql::Transaction& transaction, std::int64_t scope, const std::string& kind,
                           const std::string& id) {
    Returned returned;
    TRY_LET(const auto record,
            transaction->row<Json>("SELECT s.canonical_json FROM local_server_shadows s"
                                   " WHERE s.scope=? AND s.entity_kind=? AND s.entity_id=?"
                                   " AND json_extract(s.canonical_json,'$.materialized')=0 AND " SHADOW_CURRENT,
                                   scope, kind, id));
    // Nothing is waiting: there is no current shadow, or its record was written before.
    if (!record) return {};
    TRY_LET(const bool written, write_version(transaction, scope, *record, returned));
    if (written) TRY(set_materialized(transaction, scope, kind, id, true));
    // The awaited record may itself be a folder or deck that had no row, so its contents are
    // looked for as well.
    return restore_contents(transaction, scope, std::move(returned));
}

}  // namespace library::sync
