/*
 * Keeps the download roots of kind 'program' in step with the server's list, with refusals, and
 * with decks that the user takes back or removes. The first two functions open and commit a
 * transaction of their own; the other three work inside the caller's and leave the commit to it.
 * Changes move a root to 'stale' or 'queued' in local_deck_downloads, where deck_id holds the
 * participation id. Wherever a root is queued again, reset_stage() follows, so that collecting
 * starts from the first page.
 */
#include "library/downloads/program_roots.h"

#include <algorithm>

#include "base/identifier.h"
#include "base/text.h"
#include "library/downloads/staging.h"
#include "library/workspace.h"

namespace library::downloads {

Result<Json> replace_program_library(sql::Connection& connection, std::int64_t scope, std::vector<Json> programs) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // The stored rows are read in order of participation id, so the new list is sorted the same
    // way before the two are compared. A server that merely sends b, a instead of a, b thus causes
    // no write and no new revision.
    std::ranges::stable_sort(programs, {}, [](const Json& program) { return program["id"].text(); });
    TRY_LET(const auto known,
            connection.rows<Json>("SELECT summary FROM local_program_catalog WHERE scope=? ORDER BY participation_id",
                                  scope));
    if (known == programs) return false;

    // The list is replaced whole. A bad id or a blank title further down returns before the
    // commit, so a half-written list is never committed.
    TRY(transaction->run("DELETE FROM local_program_catalog WHERE scope=?", scope));
    for (const Json& program : programs) {
        const std::string_view id = program["id"].text();
        const std::string_view title = program["title"].text();
        if (!valid_id(id) || text::trimmed(title).empty()) {
            return std::unexpected(LibraryError::invalid("Некорректный состав программ."));
        }
        TRY(transaction->run("INSERT INTO local_program_catalog VALUES (?,?,?)", scope, id, program.dump()));
        // A root that exists keeps its row as it is, with its state, collected pages and title;
        // only a program without a root is queued.
        TRY(transaction->run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,root_kind)"
                             " VALUES (?,?,?,'queued','program') ON CONFLICT(scope,deck_id) DO NOTHING",
                             scope, id, title));
    }
    // This has to run after the inserts, since it looks for roots that the new list lacks. With a
    // and b stored and b and c arriving, c was queued above, b is left alone and a turns 'stale'.
    // Roots in other states, such as 'blocked' or 'deleted', keep them.
    TRY(transaction->run(
        "UPDATE local_deck_downloads AS d SET state='stale' WHERE d.scope=? AND d.root_kind='program'"
        " AND d.state IN ('ready','checking','queued') AND NOT EXISTS("
        "SELECT 1 FROM local_program_catalog p WHERE p.scope=d.scope AND p.participation_id=d.deck_id)",
        scope));
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return true;
}

Result<Json> deny_programs(sql::Connection& connection, std::int64_t scope, const std::vector<std::string>& ids) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    bool changed = false;
    for (const std::string& id : ids) {
        // The count of updated rows tells whether the refusal changed something. An unknown id, a
        // plain deck or a root already 'stale' gives 0, so an id listed twice is handled once.
        TRY_LET(const std::int64_t denied,
                transaction->run("UPDATE local_deck_downloads SET state='stale' WHERE scope=? AND deck_id=?"
                                 " AND root_kind='program' AND state IN ('ready','checking','queued')",
                                 scope, id));
        if (denied == 0) continue;
        TRY(reset_stage(transaction, scope, id));
        changed = true;
    }
    // One new revision covers all the ids together, and a call that changed nothing raises none.
    if (changed) TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return changed;
}

Result<void> refresh_programs_for_deck(sql::Transaction& transaction, std::int64_t scope, const std::string& deck) {
    // The ids are quoted because the rows are parsed as JSON, and a bare id is no JSON text.
    TRY_LET(const auto programs,
            transaction->rows<Json>("SELECT json_quote(participation_id) FROM (" PROGRAM_DECK_BINDINGS
                                    ") WHERE scope=? AND deck=?",
                                    scope, deck));
    for (const Json& program : programs) {
        const std::string id(program.text());
        // Roots that are 'stale' or 'deleted' are queued again too, unlike in refresh_program();
        // only 'blocked' holds.
        TRY_LET(const std::int64_t queued,
                transaction->run("UPDATE local_deck_downloads SET state='queued' WHERE scope=? AND deck_id=?"
                                 " AND root_kind='program' AND state!='blocked'",
                                 scope, id));
        if (queued == 0) continue;
        // Notes the deck as one the program waits for. USABLE_PROGRAM_ROOT lets a queued program
        // be used only while this list has entries. A snapshot without the list gets ["d1"], a
        // second deck makes it ["d1","d2"], and d1 once more changes nothing because of the NOT
        // EXISTS.
        TRY(transaction->run("UPDATE local_program_materials SET snapshot=json_set(snapshot,'$.localRestoreDeckIds',"
                             "json_insert(coalesce(json_extract(snapshot,'$.localRestoreDeckIds'),'[]'),'$[#]',?3))"
                             " WHERE scope=?1 AND participation_id=?2 AND NOT EXISTS("
                             "SELECT 1 FROM json_each(snapshot,'$.localRestoreDeckIds') WHERE value=?3)",
                             scope, id, deck));
        TRY(reset_stage(transaction, scope, id));
    }
    return {};
}

Result<void> refresh_program(sql::Transaction& transaction, std::int64_t scope, const std::string& id) {
    // A root that is 'stale', 'blocked' or 'deleted' is not revived here, and its stage stays
    // untouched as well.
    TRY_LET(const std::int64_t queued,
            transaction->run("UPDATE local_deck_downloads SET state='queued' WHERE scope=? AND deck_id=?"
                             " AND root_kind='program' AND state NOT IN ('stale','blocked','deleted')",
                             scope, id));
    if (queued == 0) return {};
    return reset_stage(transaction, scope, id);
}

Result<void> remove_program_deck(sql::Transaction& transaction, std::int64_t scope, const std::string& deck) {
    // The programs are found by what their downloads list, not by the bindings in their snapshots.
    // DISTINCT keeps each one to a single pass.
    TRY_LET(const auto programs,
            transaction->rows<Json>(
                "SELECT DISTINCT json_quote(m.deck_id) FROM local_download_members m JOIN local_deck_downloads d"
                " USING(scope,deck_id) WHERE m.scope=? AND d.root_kind='program' AND m.kind='deck' AND m.entity_id=?",
                scope, deck));
    // In each program an image goes if a card of this deck uses it and no listed card of another
    // deck does. The match is by hash, since different asset ids may stand for the same bytes: if
    // decks A and B both show image h, removing A keeps h for B.
    for (const Json& program : programs) {
        const std::string_view id = program.text();
        // Images first: the members tell which of them other decks of the program share.
        TRY(transaction->run(
            "DELETE FROM local_download_assets AS a WHERE a.scope=?1 AND a.deck_id=?2 AND EXISTS("
            "SELECT 1 FROM local_card_assets ca JOIN local_assets f ON f.scope=ca.scope AND f.id=ca.asset_id"
            " JOIN local_cards c ON c.scope=ca.scope AND c.id=ca.card_id"
            " WHERE ca.scope=a.scope AND f.bytes_hash=a.bytes_hash AND c.deck_id=?3) AND NOT EXISTS("
            "SELECT 1 FROM local_download_members m JOIN local_cards c ON c.scope=m.scope AND c.id=m.entity_id"
            " JOIN local_card_assets ca ON ca.scope=c.scope AND ca.card_id=c.id"
            " JOIN local_assets f ON f.scope=ca.scope AND f.id=ca.asset_id"
            " WHERE m.scope=a.scope AND m.deck_id=a.deck_id AND m.kind='card' AND f.bytes_hash=a.bytes_hash"
            " AND c.deck_id!=?3)",
            scope, id, deck));
        // Cards and routes are matched by the owner noted in their learning data. Cards are also
        // matched by their local row, so that row must still exist here, which is why
        // prune_members() comes later.
        TRY(transaction->run(
            "DELETE FROM local_download_members WHERE scope=?1 AND deck_id=?2 AND ((kind='deck' AND entity_id=?3)"
            " OR (kind IN ('card','route') AND (json_extract(learning,'$.ownerDeckId')=?3 OR (kind='card' AND EXISTS("
            "SELECT 1 FROM local_cards c WHERE c.scope=?1 AND c.id=entity_id AND c.deck_id=?3)))))",
            scope, id, deck));
        TRY(transaction->run("DELETE FROM local_program_deck_learning WHERE scope=? AND participation_id=?"
                             " AND deck_id=?",
                             scope, id, deck));
    }
    return {};
}

}  // namespace library::downloads
