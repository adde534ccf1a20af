/*
 * Keeps the local record of which decks the library offers and which of them are held on this
 * device. One function takes in a new list of decks, one withdraws decks to which access was
 * denied, and one turns offline keeping on or off for a deck; each works in one immediate
 * transaction and raises the workspace revision before it commits changes. The others read lists
 * of deck ids. An exclusion written when offline keeping is turned off later stops a new list from
 * queueing that deck again.
 */
#include "library/catalog.h"

#include <algorithm>
#include <set>

#include "base/identifier.h"
#include "base/text.h"
#include "library/downloads/program_roots.h"
#include "library/downloads/pruning.h"
#include "library/sync/projection.h"
#include "library/sync/records.h"
#include "library/workspace.h"

namespace library::catalog {

namespace {

// Drafts are kept as "editor-draft:create:" with the deck and "editor-draft:edit:" with the card.
constexpr const char* pending_decks =
    "SELECT entity_id FROM local_outbox o WHERE scope=?1 AND entity_kind='deck' AND " IS_UNSETTLED
    " UNION SELECT coalesce(json_extract(payload,'$.deckId'),"
    "(SELECT deck_id FROM local_cards c WHERE c.scope=o.scope AND c.id=o.entity_id),"
    "(SELECT deck_id FROM local_routes r WHERE r.scope=o.scope AND r.id=o.entity_id))"
    " FROM local_outbox o WHERE scope=?1 AND entity_kind IN ('card','route') AND " IS_UNSETTLED
    " UNION SELECT CASE WHEN w.id LIKE 'editor-draft:create:%' THEN substr(w.id,21) ELSE c.deck_id END"
    " FROM profile_work w JOIN local_workspaces s USING(user_id,workspace_id)"
    " LEFT JOIN local_cards c ON c.scope=s.id AND w.id='editor-draft:edit:'||c.id"
    " WHERE s.id=?1 AND w.id LIKE 'editor-draft:%'";

// The statement must return one column and take the scope as its one parameter, which may appear
// in it many times as ?1.
Result<std::vector<Json>> ids(sql::Connection& connection, std::int64_t scope, const char* statement) {
    TRY_LET(auto rows, connection.rows<std::optional<std::string>>(statement, scope));
    std::vector<Json> found;
    // An edit or draft may have outlived its card: then it holds no deck.
    for (auto& id : rows) {
        if (id) found.emplace_back(std::move(*id));
    }
    return found;
}

}  // namespace

Result<Json> replace(sql::Connection& connection, std::int64_t scope, std::vector<Json> decks,
                     const std::vector<std::string>& downloadable) {
    // An immediate transaction takes the write lock before the first read, so no other connection
    // can change the catalog between the comparison and the rewrite.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    const std::set<std::string_view> offered(downloadable.begin(), downloadable.end());
    // Sorted by id like the query below; otherwise the same decks in another order would count as
    // a change.
    std::ranges::stable_sort(decks, {}, [](const Json& deck) { return deck["id"].text(); });
    std::vector<Json> entries;
    for (Json& deck : decks) {
        const int offer = offered.contains(deck["id"].text()) ? 1 : 0;
        entries.push_back(Json::array({std::move(deck), offer}));
    }
    TRY_LET(
        const auto known,
        connection.rows<Json>("SELECT json_array(json(metadata),downloadable) FROM local_library_catalog WHERE scope=?"
                              " ORDER BY deck_id",
                              scope));
    bool changed = entries != known;
    if (changed) {
        // The list is replaced whole, so decks absent from the new one disappear. One bad id or
        // blank title returns before the commit.
        TRY(transaction->run("DELETE FROM local_library_catalog WHERE scope=?", scope));
        for (const Json& entry : entries) {
            const Json& deck = entry.items()->front();
            if (!valid_id(deck["id"].text()) || text::trimmed(deck["title"].text()).empty()) {
                return std::unexpected(LibraryError::invalid("Некорректный состав библиотеки."));
            }
            TRY(transaction->run("INSERT INTO local_library_catalog VALUES (?,?,?,?)", scope, deck["id"].text(),
                                 deck.dump(), *entry.items()->back().integer()));
        }
    }
    // Runs even with an unchanged catalog, because exclusions and pending deletions may have
    // changed since. A deck that already has a download row keeps its state through OR IGNORE; an
    // excluded one, or one with an unretired delete in the outbox, isn't queued.
    TRY_LET(const std::int64_t queued,
            transaction->run("INSERT OR IGNORE INTO local_deck_downloads(scope,deck_id,title,state)"
                             " SELECT c.scope,c.deck_id,json_extract(c.metadata,'$.title'),'queued'"
                             " FROM local_library_catalog c WHERE c.scope=?1 AND c.downloadable=1"
                             " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=c.scope"
                             " AND e.deck_id=c.deck_id)"
                             " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope"
                             " AND o.entity_kind='deck' AND o.entity_id=c.deck_id AND o.action='delete'"
                             " AND o.sync_retired=0)",
                             scope));
    // Decks that may be edited since, but were downloaded for reading.
    TRY_LET(const std::int64_t outdated,
            transaction->run("UPDATE local_deck_downloads AS d SET state='stale' WHERE d.scope=?1 AND d.state='ready'"
                             " AND EXISTS(SELECT 1 FROM local_library_catalog_visible c WHERE c.scope=d.scope"
                             " AND c.deck_id=d.deck_id AND c.downloadable=1"
                             " AND json_extract(c.metadata,'$.capabilities.edit_metadata')=1)"
                             " AND EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=d.scope"
                             " AND m.deck_id=d.deck_id AND m.kind='deck' AND m.entity_id=d.deck_id"
                             " AND json_type(m.learning,'$.editable') IS NULL)",
                             scope));
    // A download is outdated when its deck's learning data has no editable key at all; a key set
    // to false counts as present. Once stale, a row no longer matches state='ready', so a repeated
    // call doesn't count it again and leaves the revision alone.
    changed = changed || queued > 0 || outdated > 0;
    if (changed) TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return changed;
}

Result<Json> deny(sql::Connection& connection, std::int64_t scope, const std::vector<std::string>& ids,
                  std::int64_t position) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    bool changed = false;
    for (const std::string& id : ids) {
        if (!valid_id(id) || position < 0) {
            return std::unexpected(LibraryError::invalid("Некорректная проверка доступа."));
        }
        // Positions put denials in order. With 7 stored for a deck, a denial at 7 changes nothing
        // and one at 8 is taken. An access version above the given position blocks the insert too,
        // so a late denial can't undo newer access.
        TRY_LET(const std::int64_t news,
                transaction->run("INSERT INTO local_download_access(scope,deck_id,position) SELECT ?1,?2,?3"
                                 " WHERE NOT EXISTS(SELECT 1 FROM local_sync_access_versions"
                                 " WHERE scope=?1 AND deck_id=?2 AND revision>?3)"
                                 " ON CONFLICT(scope,deck_id) DO UPDATE SET position=excluded.position"
                                 " WHERE position IS NULL OR excluded.position>position",
                                 scope, id, position));
        if (news == 0) continue;
        TRY(transaction->run("DELETE FROM local_library_catalog WHERE scope=? AND deck_id=?", scope, id));
        TRY(sync::invalidate_downloads(transaction, scope, "deck", id, id));
        // Rows with another root kind, such as a program's download, are left alone here.
        TRY(transaction->run("DELETE FROM local_deck_downloads WHERE scope=? AND deck_id=? AND root_kind='deck'", scope,
                             id));
        changed = true;
    }
    if (changed) {
        TRY(downloads::prune_members(transaction, scope));
        TRY(raise_workspace_revision(connection, scope));
    }
    TRY(transaction.commit());
    return changed;
}

Result<void> set_offline(sql::Connection& connection, std::int64_t scope, const std::string& deck, bool keep) {
    if (!valid_id(deck)) return std::unexpected(LibraryError::Missing);
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    if (keep) {
        TRY_LET(const std::int64_t returned,
                transaction->run("DELETE FROM local_offline_exclusions WHERE scope=? AND deck_id=?", scope, deck));
        // Programs are refreshed only if an exclusion was really lifted; a second call with keep
        // finds no row to delete.
        if (returned > 0) TRY(downloads::refresh_programs_for_deck(transaction, scope, deck));
        // A deck that is absent from the catalog or not downloadable queues nothing, and the call
        // still succeeds.
        TRY(transaction->run("INSERT OR IGNORE INTO local_deck_downloads(scope,deck_id,title,state)"
                             " SELECT scope,deck_id,json_extract(metadata,'$.title'),'queued'"
                             " FROM local_library_catalog WHERE scope=? AND deck_id=? AND downloadable=1",
                             scope, deck));
    } else {
        // Checked under the write lock, so no edit can slip in before the deletions. Deck edits
        // count directly; card and route edits count through the deckId in their payload or else
        // the deck of their row. A create draft holds its deck id from character 21 on, behind the
        // 20 of its prefix; an edit draft leads to the deck through its card.
        TRY_LET(const auto pending, ids(connection, scope, pending_decks));
        if (std::ranges::find(pending, Json(deck)) != pending.end()) {
            return std::unexpected(LibraryError::invalid("На устройстве есть черновик или неотправленные правки."));
        }
        // The exclusion outlives the download row: replace reads it and doesn't queue the deck
        // again.
        TRY(transaction->run("INSERT OR IGNORE INTO local_offline_exclusions VALUES (?,?)", scope, deck));
        TRY(transaction->run("DELETE FROM local_deck_downloads WHERE scope=? AND deck_id=? AND root_kind='deck'", scope,
                             deck));
        TRY(downloads::remove_program_deck(transaction, scope, deck));
        TRY(downloads::prune_members(transaction, scope));
    }
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return {};
}

// Unites three sources without duplicates: the catalog, deck downloads, and server shadows of
// decks whose stored action is upsert. A shadow is passed over when its deck is download-only and
// a member of a program's download, though the first two sources can still name that deck.
Result<Json> known(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto decks,
            ids(connection, scope,
                "SELECT deck_id FROM local_library_catalog WHERE scope=?1"
                " UNION SELECT deck_id FROM local_deck_downloads WHERE scope=?1 AND root_kind='deck'"
                " UNION SELECT entity_id FROM local_server_shadows WHERE scope=?1 AND entity_kind='deck'"
                " AND json_extract(canonical_json,'$.action')='upsert' AND NOT EXISTS("
                "SELECT 1 FROM local_download_only o JOIN local_download_members m USING(scope,kind,entity_id)"
                " JOIN local_deck_downloads d USING(scope,deck_id) WHERE o.scope=?1 AND o.kind='deck'"
                " AND o.entity_id=local_server_shadows.entity_id AND d.root_kind='program')"));
    return Json::array(std::move(decks));
}

Result<Inventory> inventory(sql::Connection& connection, std::int64_t scope) {
    Inventory lists;
    TRY_LET(lists.excluded, ids(connection, scope, "SELECT deck_id FROM local_offline_exclusions WHERE scope=?"));
    // A deck is expected if it is visible, downloadable and not excluded, whether or not a
    // download exists for it yet.
    TRY_LET(lists.expected,
            ids(connection, scope,
                "SELECT c.deck_id FROM local_library_catalog_visible c WHERE c.scope=?1 AND c.downloadable=1"
                " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=?1 AND e.deck_id=c.deck_id)"));
    TRY_LET(lists.pending, ids(connection, scope, pending_decks));
    // A deck counts as own unless one of these conditions speaks against it. A missing catalog row
    // or a missing capability leaves it in, since NULL=0 isn't true in SQL; edit_metadata set to
    // false extracts as 0 and takes it out.
    TRY_LET(lists.own,
            ids(connection, scope,
                "SELECT d.id FROM local_decks d WHERE d.scope=?"
                " AND NOT EXISTS(SELECT 1 FROM local_download_only o WHERE o.scope=d.scope AND o.kind='deck'"
                " AND o.entity_id=d.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=d.scope AND e.deck_id=d.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_library_catalog c WHERE c.scope=d.scope AND c.deck_id=d.id"
                " AND json_extract(c.metadata,'$.capabilities.edit_metadata')=0)"));
    TRY_LET(lists.visible, ids(connection, scope, "SELECT deck_id FROM local_library_catalog_visible WHERE scope=?"));
    return lists;
}

}  // namespace library::catalog
