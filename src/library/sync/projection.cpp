/*
 * Takes a batch of server records into the database inside the caller's transaction. Each record
 * goes through `apply`, which refuses what it can't read and drops what is older than an applied
 * answer or the stored shadow. `take` then stores the record as the shadow and, if no unsettled
 * work on the entity stands in the way, has `write_version` bring the tables up to it. Contents
 * are restored, selections completed and the cursor moved only after the whole batch, so an error
 * in any record ends the run before the cursor changes.
 */
#include "library/sync/projection.h"

#include "library/learning.h"
#include "library/sync/deck_deletion.h"
#include "library/sync/records.h"
#include "library/sync/refused_learning.h"
#include "library/sync/server_versions.h"
#include "library/workspace.h"

namespace library::sync {

namespace {

constexpr auto unknown_revision = LibraryError::invalid("Некорректная ревизия синхронизации.");
constexpr auto unknown_change = LibraryError::invalid("Эта версия приложения не поддерживает полученные изменения.");
constexpr auto unknown_access = LibraryError::invalid("Неизвестное изменение доступа.");

// The deck is here again, but only a full snapshot brings what it holds.
Result<void> restore_access(sql::Transaction& transaction, std::int64_t scope, std::string_view deck,
                            std::int64_t revision) {
    // A row without a position counts as 0. A restore at revision 7 lifts rows at NULL or 5 but
    // leaves one at 7 or later, which this news doesn't outdate.
    TRY_LET(const std::int64_t lifted, transaction->run("DELETE FROM local_download_access WHERE scope=? AND deck_id=?"
                                                        " AND coalesce(position,0)<?",
                                                        scope, deck, revision));
    if (lifted > 0) {
        // Puts a withdrawal in place of the lifted row, so that the query below finds one and asks
        // for a snapshot. OR IGNORE keeps a decision that is already recorded, such as 'deleted'.
        TRY(transaction->run("INSERT OR IGNORE INTO local_sync_access VALUES (?,?,?,'blocked')", scope, deck,
                             revision));
    }
    // The download of a selection may have lifted the withdrawal, and brought only some of the deck's cards.
    TRY_LET(
        const auto withdrawn,
        transaction->first_integer("SELECT 1 FROM local_sync_access WHERE scope=?1 AND deck_id=?2 UNION ALL"
                                   " SELECT 1 FROM local_download_only WHERE scope=?1 AND kind='deck' AND entity_id=?2",
                                   scope, deck));
    // Neither withdrawn nor held only as a download: nothing of the deck is missing, and the
    // costly full snapshot is spared.
    if (!withdrawn) return {};
    // A half-collected snapshot may have been taken before the deck came back, so collecting
    // starts over. The withdrawal itself stays until a snapshot or a download brings the deck.
    TRY(transaction->run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
    TRY(transaction->run("INSERT INTO local_sync_state(scope,needs_snapshot) VALUES (?,1)"
                         " ON CONFLICT(scope) DO UPDATE SET needs_snapshot=1",
                         scope));
    return {};
}

// Overwrites an earlier withdrawal whatever its revision. Whether the news still counts is for the
// callers to decide beforehand.
Result<void> withdraw(sql::Transaction& transaction, std::int64_t scope, std::string_view deck, std::int64_t revision,
                      std::string_view decision) {
    TRY(transaction->run("INSERT INTO local_sync_access VALUES (?,?,?,?) ON CONFLICT(scope,deck_id) DO UPDATE SET"
                         " revision=excluded.revision,decision=excluded.decision",
                         scope, deck, revision, decision));
    return {};
}

Result<void> apply_access(sql::Transaction& transaction, std::int64_t scope, const std::string& deck,
                          std::string_view action, std::int64_t revision) {
    if (action != "blocked" && action != "deleted" && action != "restore") return std::unexpected(unknown_access);
    // The WHERE makes the upsert its own check of age: with revision 5 stored, 4 or 5 changes no
    // row and ends here, while 6 changes one and goes on. An unknown action was refused above,
    // before it could use up a revision.
    TRY_LET(const std::int64_t newer,
            transaction->run("INSERT INTO local_sync_access_versions VALUES (?,?,?) ON CONFLICT(scope,deck_id)"
                             " DO UPDATE SET revision=excluded.revision WHERE excluded.revision>revision",
                             scope, deck, revision));
    if (newer == 0) return {};
    if (action == "restore") return restore_access(transaction, scope, deck, revision);
    TRY(withdraw(transaction, scope, deck, revision, action));
    // A block only records the withdrawal; a deletion also purges the deck's learning.
    if (action == "deleted") TRY(learning::purge_deck(transaction.connection(), scope, deck));
    return {};
}

// A higher revision is news and a lower one isn't. At the same revision the record counts again
// only if something is still to be done: the tables weren't given it, its action or compared data
// differ, or the row it should have made is gone.
Result<bool> is_news(sql::Transaction& transaction, std::int64_t scope, const Json& record, std::int64_t revision,
                     bool compare_data) {
    const std::string_view kind = record["kind"].text();
    const std::string id(record["id"].text());
    const Json& action = record["action"];
    TRY_LET(const auto known, shadow(transaction.connection(), scope, kind, id));
    const auto known_revision = known ? (*known)["revision"].integer() : std::nullopt;
    if (!known_revision || *known_revision < revision) return true;
    if (*known_revision > revision) return false;
    // A shadow stored while local work was pending has "materialized" false. Without this test the
    // same record, sent again, could never reach the tables.
    if ((*known)["materialized"].boolean() != true || (*known)["action"] != action) return true;
    if (compare_data && (*known)["data"] != record["data"]) return true;
    if (action.text() != "upsert") return false;
    // A deck that came back without its cards had them deleted here; the same record then isn't old news.
    TRY_LET(const bool there, row_exists(transaction.connection(), scope, kind, id));
    return !there;
}

// One instance serves the whole batch, because `returned` is handed to every `write_version` and
// used once at the end.
struct Projection {
    sql::Transaction& transaction;
    std::int64_t scope;
    // Set when the batch came with a cursor. Only then do upserts clear the download-only mark and
    // changed entities make downloads stale.
    bool follows_cursor;
    Source source;
    Returned returned = {};

    Result<void> apply(const Json& record) {
        const std::string_view kind = record["kind"].text();
        const std::string id(record["id"].text());
        const std::string_view action = record["action"].text();
        const auto revision = record["revision"].integer();
        if (!revision || *revision < 0) return std::unexpected(unknown_revision);
        // Any other version fails as an unknown change, like an unknown kind or action. The error
        // stops the batch, so the cursor doesn't pass a record that wasn't understood.
        const bool readable = record["projectionVersion"] == Json(1);
        if (kind == "access" && readable) {
            TRY(apply_access(transaction, scope, id, action, *revision));
            if (action == "restore") return {};
            // For an access record the id is the deck's, hence it stands both as the entity and as
            // the deck.
            return invalidate_downloads(transaction, scope, "deck", id, id);
        }
        if (!readable || (kind != "folder" && kind != "deck" && kind != "card" && kind != "route") ||
            (action != "upsert" && action != "deleted" && action != "blocked")) {
            return std::unexpected(unknown_change);
        }

        // The highest revision at which the server applied an operation sent from here on this
        // entity.
        TRY_LET(const auto acknowledged,
                transaction->first_integer("SELECT max(json_extract(sync_receipt,'$.revision')) FROM local_outbox"
                                           " WHERE scope=? AND entity_kind=? AND entity_id=?"
                                           " AND json_extract(sync_receipt,'$.status')='applied'",
                                           scope, kind, id));
        // With an answer at revision 9, a record at 8 would undo the learner's own change and is
        // dropped; one at 9 goes on. Without any answer the comparison is false.
        if (acknowledged > *revision) {
            // The deck came back while the snapshot was read, which has nothing of it. That news asks for another one.
            const bool incomplete = kind == "deck" && action != "upsert" && source == Source::FullSnapshot;
            return incomplete ? withdraw(transaction, scope, id, *revision, action) : Result<void>();
        }
        // These two sources end the withdrawal; an upsert in a page doesn't, since it may come
        // without the deck's cards. This stands before the test for news because a record already
        // known must lift it too.
        if (kind == "deck" && action == "upsert" && (source == Source::FullSnapshot || source == Source::Download)) {
            TRY(transaction->run("DELETE FROM local_sync_access WHERE scope=? AND deck_id=?", scope, id));
        }
        if (follows_cursor && action == "upsert") {
            TRY(transaction->run("DELETE FROM local_download_only WHERE scope=? AND kind=? AND entity_id=?", scope,
                                 kind, id));
        }
        TRY_LET(const bool news, is_news(transaction, scope, record, *revision, source != Source::Page));
        if (!news) return {};
        if (follows_cursor) TRY(invalidate_downloads(transaction, scope, kind, id, record["deckId"].text()));
        return take(record, kind, id, action, *revision);
    }

    Result<void> take(const Json& record, std::string_view kind, const std::string& id, std::string_view action,
                      std::int64_t revision) {
        if (kind == "deck" && action != "upsert") TRY(withdraw(transaction, scope, id, revision, action));
        if (kind == "card" && action == "deleted") {
            // Comes before `write_version` is handed the deletion, while the card's learning can
            // still be found.
            TRY(carry_learning_of(transaction, scope, id));
            TRY(transaction->run("INSERT OR IGNORE INTO local_sync_card_tombstones VALUES (?,?)", scope, id));
        }
        if (kind == "card" && action == "upsert") {
            TRY(transaction->run("DELETE FROM local_sync_card_tombstones WHERE scope=? AND card_id=?", scope, id));
        }
        // Pending work keeps the tables as the learner left them. The shadow is stored all the
        // same, marked as not materialized, so the server's version isn't lost.
        TRY_LET(const bool pending, work_pending(transaction.connection(), scope, kind, id));
        bool materialized = !pending;
        if (!pending) {
            TRY_LET(materialized, write_version(transaction, scope, record, returned));
        }
        Json document = record;
        document.set("materialized", materialized);
        TRY(transaction->run("INSERT INTO local_server_shadows VALUES (?,?,?,?)"
                             " ON CONFLICT(scope,entity_kind,entity_id) DO UPDATE SET"
                             " canonical_json=excluded.canonical_json",
                             scope, kind, id, document.dump()));
        return {};
    }
};

}  // namespace

// CROSS JOIN keeps the order: the database would rather go through all cards for each selection.
Result<void> complete_selections(sql::Transaction& transaction, std::int64_t scope) {
    // The key of `json_each` is the index in the server's list and becomes the position. Of cards
    // a, b, c with b not here yet, a gets 0 and c gets 2; when b arrives, a later run adds it at
    // 1. Rows already there are left alone.
    TRY(transaction->run(
        "INSERT OR IGNORE INTO local_card_refs(scope,deck_id,card_id,position)"
        " SELECT d.scope,d.id,j.value,j.key FROM local_decks d"
        " CROSS JOIN local_server_shadows s ON s.scope=d.scope AND s.entity_kind='deck' AND s.entity_id=d.id"
        " CROSS JOIN json_each(s.canonical_json,'$.data.cardIds') j"
        " CROSS JOIN local_cards c ON c.scope=d.scope AND c.id=j.value"
        " WHERE d.scope=? AND d.kind='selection'"
        " AND json_extract(s.canonical_json,'$.materialized')=1"
        " AND " SHADOW_CURRENT,
        scope));
    return {};
}

Result<void> apply_projection(sql::Transaction& transaction, std::int64_t scope,
                              const std::optional<std::string>& cursor, const std::vector<Json>& changes,
                              Source source) {
    Projection projection{transaction, scope, cursor.has_value(), source};
    const auto keep_unseen = [&](const Json& record) -> Result<void> {
        if (record["kind"].text() != "deck" || record["action"].text() != "deleted") return {};
        return deck_deletion::keep_unseen(transaction, scope, record["id"].text());
    };
    // A page tells of a deck's deletion before that of its cards; a snapshot has them in any order.
    if (source == Source::FullSnapshot) {
        // All deletions of decks are looked through before the first record is applied, as a
        // card's deletion may stand ahead of its deck's.
        for (const Json& record : changes) TRY(keep_unseen(record));
    }
    for (const Json& record : changes) {
        if (source == Source::Page) TRY(keep_unseen(record));
        TRY(projection.apply(record));
    }
    // Must precede `complete_selections`, which can only add cards that are in `local_cards` by
    // then.
    TRY(restore_contents(transaction, scope, std::move(projection.returned)));
    TRY(complete_selections(transaction, scope));
    if (cursor) {
        // Only the cursor is updated on conflict, so a request for a snapshot made by a record of
        // this batch stays.
        TRY(transaction->run("INSERT INTO local_sync_state(scope,cursor) VALUES (?,?)"
                             " ON CONFLICT(scope) DO UPDATE SET cursor=excluded.cursor",
                             scope, cursor));
    }
    return raise_workspace_revision(transaction.connection(), scope);
}

Result<void> invalidate_downloads(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                                  std::string_view id, std::string_view deck) {
    // A download is hit through its own deck or through its members: a changed card makes stale
    // both its deck's download and that of a program listing it. Other states are left as they
    // are.
    TRY(transaction->run(
        "UPDATE local_deck_downloads SET state='stale' WHERE scope=?1 AND state IN ('ready','checking')"
        " AND (deck_id=?4 OR EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=?1"
        " AND m.deck_id=local_deck_downloads.deck_id AND m.kind=?2 AND m.entity_id=?3))",
        scope, kind, id, deck));
    return {};
}

}  // namespace library::sync
