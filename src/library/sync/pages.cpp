/*
 * Brings the server's changes into the local database, in one of two ways. An ordinary page is
 * applied at once, together with its learning positions. A snapshot is collected page by page,
 * starting at offset 0 and in unbroken order, and applied as a whole when its last page arrives; a
 * full one also yields deletions for what it no longer mentions. Each call works in one
 * transaction and commits only after every step has succeeded.
 */
#include "library/sync/pages.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "library/sync/archive_references.h"
#include "library/sync/projection.h"
#include "library/sync/recovery.h"

namespace library::sync {

namespace {

// Both positions only move forward.
Result<void> note_learning(sql::Transaction& transaction, std::int64_t scope, const Apply& page) {
    if (page.learning_history_access) TRY(page.learning_history_access->store(transaction.connection(), scope));
    // A missing position counts as 0: learning 40 and review 55 give 55, and with neither the
    // result is 0.
    const std::int64_t newest = std::max(page.learning_position.value_or(0), page.review_position.value_or(0));
    TRY(learning::skip_untouched_decks(transaction, scope, newest, page.changes));
    if (page.learning_position) {
        if (*page.learning_position < 0) {
            return std::unexpected(LibraryError::invalid("Некорректная позиция учебных данных."));
        }
        // With 120 stored, a page that says 90 leaves 120 in place, so pages that arrive late do
        // no harm to the position.
        TRY(transaction->run("INSERT INTO local_learning_watermark VALUES (?,?) ON CONFLICT(scope) DO UPDATE SET"
                             " position=max(local_learning_watermark.position,excluded.position)",
                             scope, *page.learning_position));
    }
    if (page.review_position) {
        if (*page.review_position < 0) {
            return std::unexpected(LibraryError::invalid("Некорректная позиция повторений."));
        }
        // Unlike the position, these are overwritten by each page that has a review position. If
        // it brings no versions, algorithm and parameters become null and eligibility false.
        const auto& versions = page.review_versions;
        TRY(transaction->run("INSERT INTO local_review_watermark(scope,position,algorithm,parameters,eligibility)"
                             " VALUES (?,?,?,?,?) ON CONFLICT(scope) DO UPDATE SET"
                             " position=max(local_review_watermark.position,excluded.position),"
                             "algorithm=excluded.algorithm,parameters=excluded.parameters,"
                             "eligibility=excluded.eligibility",
                             scope, *page.review_position, versions ? std::optional(versions->algorithm) : std::nullopt,
                             versions ? std::optional(versions->parameters) : std::nullopt,
                             versions && versions->eligibility));
    }
    return {};
}

// Whether this page is the one that follows those collected so far.
Result<bool> continues(sql::Connection& connection, std::int64_t scope, const StageSnapshot& page,
                       const std::string& projection_scope) {
    // The stored next_offset is the end of the page before. A repeated or skipped page therefore
    // finds no row, and neither does one with another token, cursor or projection scope.
    TRY_LET(const auto found,
            connection.first_integer("SELECT 1 FROM local_sync_snapshot WHERE scope=? AND token=? AND cursor=?"
                                     " AND next_offset=? AND projection_scope=?",
                                     scope, page.token, page.cursor, page.offset, projection_scope));
    return found.has_value();
}

Result<void> keep_page(sql::Transaction& transaction, std::int64_t scope, const StageSnapshot& page,
                       const std::string& projection_scope) {
    // A page that others follow must move the offset on. With offset 100 and after 100 the next
    // page would have the same offset again.
    if (page.after <= page.offset) return std::unexpected(LibraryError::Conflict);
    // The first page replaces whatever collection this scope had begun, so a snapshot can be
    // restarted at any point. For later pages stage_snapshot has already checked token, cursor and
    // projection scope, and only the offset moves.
    if (page.offset == 0) {
        TRY(transaction->run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
        TRY(transaction->run("INSERT INTO local_sync_snapshot VALUES (?,?,?,?,?)", scope, page.token, page.cursor,
                             page.after, projection_scope));
    } else {
        TRY(transaction->run("UPDATE local_sync_snapshot SET next_offset=? WHERE scope=?", page.after, scope));
    }
    TRY(transaction->run("INSERT INTO local_sync_snapshot_pages VALUES (?,?,?)", scope, page.offset,
                         Json(page.changes).dump()));
    return {};
}

// All records of the snapshot that ends with this page.
Result<std::vector<Json>> all_entries(sql::Connection& connection, std::int64_t scope, const StageSnapshot& last) {
    // A snapshot of a single page was never stored. Returning here also keeps pages of an
    // unfinished collection out of it.
    if (last.offset == 0) return last.changes;
    // The position is the page's offset, so this order is the one in which the pages followed each
    // other.
    TRY_LET(auto pages, connection.rows<Json>(
                            "SELECT entries FROM local_sync_snapshot_pages WHERE scope=? ORDER BY position", scope));
    std::vector<Json> entries;
    for (Json& page : pages) {
        if (!page.items()) return std::unexpected(LibraryError::Storage);
        std::ranges::move(*page.items(), std::back_inserter(entries));
    }
    // The last page goes straight from memory to the end, as only pages with a successor are
    // stored.
    entries.insert(entries.end(), last.changes.begin(), last.changes.end());
    return entries;
}

// Has the form of a record, so that it can be appended to the delivered entries and applied along
// with them.
Json deletion(std::string_view kind, std::string_view id, std::string_view deck, const Json& version,
              std::int64_t revision) {
    return {{"action", "deleted"},          {"deckId", deck},      {"id", id}, {"kind", kind},
            {"projectionVersion", version}, {"revision", revision}};
}

// What the server once had and the whole snapshot no longer holds was deleted there. Cards and routes that never left
// this device stay, and so does everything in decks that the snapshot doesn't deliver.
Result<void> add_deletions(sql::Connection& connection, std::int64_t scope, const Json& versions,
                           std::vector<Json>& entries) {
    // Only decks delivered with an upsert can lose cards or routes here. The listed set holds
    // records of any action, so one that the snapshot itself reports as deleted gets no second
    // deletion.
    std::set<std::string, std::less<>> decks;
    std::set<std::pair<std::string, std::string>> listed;
    for (const Json& record : entries) {
        const std::string id(record["id"].text());
        if (record["kind"].text() == "deck" && record["action"].text() == "upsert") decks.insert(id);
        if (record["kind"].is_string() && record["id"].is_string()) listed.emplace(record["kind"].text(), id);
    }

    // Children come from the server's records, with a revision, and from the local tables, without
    // one; confirmed holds what the server has applied from the outbox. An entity with neither
    // revision never reached the server and is filtered out. The deletion carries the highest
    // revision known: 7 in the record and 9 in a receipt give 9.
    TRY_LET(const auto known,
            connection.rows<std::string, std::string, std::string, std::int64_t>(
                "WITH children(kind,id,deck,revision) AS ("
                "SELECT entity_kind,entity_id,json_extract(canonical_json,'$.deckId'),"
                "json_extract(canonical_json,'$.revision') FROM local_server_shadows WHERE scope=?1"
                " AND entity_kind IN ('card','route') AND json_extract(canonical_json,'$.action')='upsert'"
                " UNION ALL SELECT 'card',id,deck_id,NULL FROM local_cards WHERE scope=?1"
                " UNION ALL SELECT 'route',id,deck_id,NULL FROM local_routes WHERE scope=?1),"
                "confirmed(kind,id,revision) AS ("
                "SELECT entity_kind,entity_id,max(json_extract(sync_receipt,'$.revision')) FROM local_outbox"
                " WHERE scope=?1 AND entity_kind IN ('card','route')"
                " AND json_extract(sync_receipt,'$.status')='applied' GROUP BY entity_kind,entity_id)"
                " SELECT kind,id,deck,max(max(coalesce(children.revision,0)),coalesce(max(confirmed.revision),0))"
                " FROM children LEFT JOIN confirmed USING(kind,id)"
                " WHERE children.revision IS NOT NULL OR confirmed.revision IS NOT NULL GROUP BY kind,id,deck",
                scope));
    for (const auto& [kind, id, deck, revision] : known) {
        // A kind without a version is not covered by this snapshot, so its absence proves nothing.
        const Json* version = versions.find(kind);
        if (!version || !decks.contains(deck) || listed.contains({kind, id})) continue;
        entries.push_back(deletion(kind, id, deck, *version, revision));
    }

    const Json* folder_version = versions.find("folder");
    if (!folder_version) return {};
    // Folders hang on no deck, so every one known from the server is compared, except those marked
    // as download only. In the deletion the folder's own id also fills the deck's place.
    TRY_LET(const auto folders,
            connection.rows<std::string, std::int64_t>(
                "SELECT entity_id,json_extract(canonical_json,'$.revision') FROM local_server_shadows s"
                " WHERE scope=? AND entity_kind='folder' AND json_extract(canonical_json,'$.action')='upsert'"
                " AND NOT EXISTS(SELECT 1 FROM local_download_only o WHERE o.scope=s.scope"
                " AND o.kind='folder' AND o.entity_id=s.entity_id)",
                scope));
    for (const auto& [id, revision] : folders) {
        if (!listed.contains({"folder", id})) entries.push_back(deletion("folder", id, id, *folder_version, revision));
    }
    return {};
}

Result<void> finish_snapshot(sql::Transaction& transaction, std::int64_t scope, const StageSnapshot& page,
                             std::vector<Json> entries) {
    // For a scoped snapshot this is replaced by the cursor already stored, so that applying it
    // doesn't move the ordinary pull.
    std::optional<std::string> cursor = page.cursor;
    if (page.scoped) {
        // It brings what was missing of some kinds; the pull goes on where it was.
        TRY_LET(cursor, transaction->first_text("SELECT cursor FROM local_sync_state WHERE scope=?", scope));
    } else {
        // Recovery gets the entries as delivered; the deletions are appended only afterwards, and
        // both are then applied together.
        TRY(recovery::reconcile(transaction, scope, entries));
        TRY(add_deletions(transaction.connection(), scope, page.versions, entries));
    }
    // A scoped snapshot is applied like an ordinary page, because what it leaves out may well
    // still exist.
    TRY(apply_projection(transaction, scope, cursor, entries, page.scoped ? Source::Page : Source::FullSnapshot));
    if (!page.scoped) TRY(archive_references::reconcile(transaction, scope, entries));
    // Only a full snapshot clears needs_snapshot. json_patch merges the versions by key:
    // {"route":3} added to {"card":2} keeps both, and a key present in both takes the new value.
    TRY(transaction->run("UPDATE local_sync_state SET needs_snapshot=CASE WHEN ? THEN needs_snapshot ELSE 0 END,"
                         "projections=json_patch(projections,?) WHERE scope=?",
                         page.scoped, page.versions.dump(), scope));
    // With the row gone, a late page of this snapshot no longer continues anything, and
    // snapshot_state returns null again.
    TRY(transaction->run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
    return {};
}

}  // namespace

Result<void> apply_page(sql::Connection& connection, std::int64_t scope, const Apply& page) {
    // An immediate transaction takes SQLite's write lock at the start, so no other connection can
    // write between the steps. Changes and learning positions become visible together or not at
    // all.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY(apply_projection(transaction, scope, page.cursor, page.changes, Source::Page));
    TRY(note_learning(transaction, scope, page));
    TRY(transaction.commit());
    return {};
}

Result<Json> snapshot_state(sql::Connection& connection, std::int64_t scope) {
    // The offset is the one the next page must have. json() embeds the stored scope as an object;
    // without it the scope would come out as a quoted string.
    TRY_LET(auto staged, connection.rows<Json>(
                             "SELECT json_object('token',token,'offset',next_offset,'scope',json(projection_scope))"
                             " FROM local_sync_snapshot WHERE scope=?",
                             scope));
    return staged.empty() ? Json() : std::move(staged.front());
}

Result<void> stage_snapshot(sql::Connection& connection, std::int64_t scope, const StageSnapshot& page) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // Compared as text with what the first page stored, so a page with other versions or another
    // scoped flag can't join the collection.
    const std::string projection_scope = Json{{"scoped", page.scoped}, {"versions", page.versions}}.dump();
    if (page.offset != 0) {
        TRY_LET(const bool follows, continues(connection, scope, page, projection_scope));
        // Returns before anything is written, so the pages collected so far stay as they are.
        if (!follows) return std::unexpected(LibraryError::Storage);
    }
    // Until the last page arrives nothing is applied, and the local cards never show half a
    // snapshot.
    if (page.more) {
        TRY(keep_page(transaction, scope, page, projection_scope));
    } else {
        TRY_LET(auto entries, all_entries(connection, scope, page));
        TRY(finish_snapshot(transaction, scope, page, std::move(entries)));
    }
    TRY(transaction.commit());
    return {};
}

}  // namespace library::sync
