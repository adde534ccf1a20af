/*
 * Tells what kind of work a profile without an account still holds, and moves its own decks,
 * folders and queued edits into an account's workspace. transfer_work() reads and answers;
 * bind_materials() does the move within the caller's transaction. Learning is carried over first,
 * then references to built-in cards are taken out, then the rows change their scope, and at the
 * end both workspaces get a new revision. That order matters, because the steps find their rows by
 * the old scope and by decks that still stand in it. Committing is left to the caller.
 */
#include "library/context.h"
#include "library/installation.h"
#include "library/installation_history.h"
#include "library/sync/assets.h"
#include "library/workspace.h"

namespace library::installation {

// Two flags come from one query. Tests win over materials: a profile with an own deck and a test
// answers Tests. Without a workspace row `owner` is empty, and then only an editor draft, which is
// found by user and workspace id, can still count.
Result<TransferWork> transfer_work(sql::Connection& connection, const std::string& installation_id) {
    TRY_LET(const auto work,
            connection.row<bool, bool>(
                "WITH owner AS (SELECT id FROM local_workspaces WHERE user_id=?1 AND workspace_id=?2) "
                "SELECT EXISTS("
                "SELECT 1 FROM local_decks d JOIN owner w ON d.scope=w.id WHERE d.installer_digest IS NULL "
                "UNION ALL SELECT 1 FROM local_folders f JOIN owner w ON f.scope=w.id "
                "UNION ALL SELECT 1 FROM profile_work WHERE user_id=?1 AND workspace_id=?2 "
                "AND id LIKE 'editor-draft:%' "
                "UNION ALL SELECT 1 FROM local_learning_study_work s JOIN owner w ON s.scope=w.id "
                "WHERE s.deck_id!=?3 "
                "UNION ALL SELECT 1 FROM local_outbox o JOIN owner w ON o.scope=w.id "
                "WHERE o.entity_kind='review_event'),"
                "EXISTS(SELECT 1 FROM local_learning_test_work t JOIN owner w ON t.scope=w.id)",
                installation_user, installation_id, installer_deck_id));
    // A SELECT of two EXISTS without a FROM gives exactly one row, so the row is read without a
    // check.
    const auto& [materials, tests] = *work;
    if (tests) return TransferWork::Tests;
    return materials ? TransferWork::Materials : TransferWork::Nothing;
}

namespace {

// A selection may hold cards of the built-in deck, which stays on the device: the account doesn't know them.
Result<void> leave_built_in_cards(sql::Connection& connection, std::int64_t scope) {
    // Goes by both ends of a reference: the deck that lists the card is the learner's own, the
    // card's home deck is the built-in one. It has to run while both decks are still in the old
    // scope.
    TRY(connection.run("DELETE FROM local_card_refs AS r WHERE r.scope=?1 "
                       "AND r.deck_id IN (SELECT id FROM local_decks WHERE scope=?1 AND installer_digest IS NULL) "
                       "AND r.card_id IN (SELECT c.id FROM local_cards c JOIN local_decks d ON d.scope=c.scope "
                       "AND d.id=c.deck_id WHERE c.scope=?1 AND d.installer_digest IS NOT NULL)",
                       scope));
    // Every other card was queued when it was made. That also finds cards which a newer built-in deck no longer has.
#define OWN_CARDS                                                                                                      \
    "EXISTS(SELECT 1 FROM local_outbox c WHERE c.scope=?1 AND c.entity_kind='card' AND c.entity_id=card.value)"
    // With cardIds ["a","b","c"] and no queued row for card b, the payload becomes ["a","c"];
    // ordering by the array key keeps the learner's order. json() makes the list go in as an array
    // and not as a string. The last condition leaves payloads alone that have nothing to take out,
    // and rows with a frozen envelope stay as they are.
    TRY(connection.run(
        "UPDATE local_outbox AS o SET payload=json_set(o.payload,'$.cardIds',json(("
        "SELECT json_group_array(value) FROM (SELECT card.value FROM json_each(o.payload,'$.cardIds') card "
        "WHERE " OWN_CARDS " ORDER BY card.key)))) "
        "WHERE o.scope=?1 AND o.entity_kind='deck' AND o.frozen_envelope IS NULL "
        "AND EXISTS(SELECT 1 FROM json_each(o.payload,'$.cardIds') card WHERE NOT " OWN_CARDS ")",
        scope));
#undef OWN_CARDS
    return {};
}

// The hand-over touches much of the file. With the usual few megabytes, its pages would be written out and read back
// again and again.
class LargeCache {
public:
    // The usual size must be read before the new one is set. SQLite takes a negative cache size as
    // KiB, so -128 * 1024 means 128 MiB.
    explicit LargeCache(sql::Connection& connection) : connection_(connection) {
        if (const auto usual = connection.first_integer("PRAGMA cache_size")) usual_ = usual->value_or(0);
        set(-128 * 1024);
    }
    // A copy would put the usual size back at its own end, while the original still counts on the
    // large one.
    LargeCache(const LargeCache&) = delete;
    ~LargeCache() { set(usual_); }

private:
    // Failing costs time only.
    void set(std::int64_t size) { (void)connection_.script("PRAGMA cache_size=" + std::to_string(size)); }

    // The connection must outlive this object, whose destructor still uses it.
    sql::Connection& connection_;
    std::int64_t usual_ = 0;
};

// Rows change their scope and nothing else: ids, order in the queue and the search index hang on them. They aren't
// merged either: what the account already has under the same id ends the hand-over.
Result<void> move_material_graph(sql::Connection& connection, std::int64_t from, std::int64_t to) {
    // Assets are copied, since a built-in card that stays behind may use the same one. They are
    // found through the cards of own decks and through the assetRefs of queued cards. Both are
    // looked up in the old scope, so this comes before the updates below.
    TRY(connection.run("INSERT INTO local_assets(scope,id,bytes_hash,mime_type,byte_count) "
                       "SELECT ?2,a.id,a.bytes_hash,a.mime_type,a.byte_count FROM local_assets a WHERE a.scope=?1 AND ("
                       "a.id IN (SELECT r.asset_id FROM local_card_assets r "
                       "JOIN local_cards c ON c.scope=r.scope AND c.id=r.card_id "
                       "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
                       "WHERE r.scope=?1 AND d.installer_digest IS NULL) "
                       "OR a.id IN (SELECT json_extract(ref.value,'$.assetId') FROM local_outbox o,"
                       "json_each(o.payload,'$.assetRefs') ref WHERE o.scope=?1 AND o.entity_kind='card' "
                       "AND json_extract(ref.value,'$.assetId') IS NOT NULL))",
                       from, to));
    // Each sub-select reads cards and decks that are still in their old scope: what hangs on them goes first.
    for (const char* table : {"local_card_assets", "local_thumbnails"}) {
        TRY(connection.run(std::string("UPDATE ") + table +
                               " SET scope=?2 WHERE scope=?1 AND card_id IN (SELECT c.id FROM local_cards c "
                               "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
                               "WHERE c.scope=?1 AND d.installer_digest IS NULL)",
                           from, to));
    }
    // These tables name the deck themselves, so they need local_decks in the old scope but no
    // longer local_cards. A reference goes with the deck that lists the card.
    for (const char* table : {"local_cards", "local_routes", "local_card_refs"}) {
        TRY(connection.run(std::string("UPDATE ") + table +
                               " SET scope=?2 WHERE scope=?1 AND deck_id IN ("
                               "SELECT id FROM local_decks WHERE scope=?1 AND installer_digest IS NULL)",
                           from, to));
    }
    // Decks follow only now: the updates above tell own rows from built-in ones by looking here.
    TRY(connection.run("UPDATE local_decks SET scope=?2 WHERE scope=?1 AND installer_digest IS NULL", from, to));
    TRY(connection.run("UPDATE local_folders SET scope=?2 WHERE scope=?1", from, to));
    // Queue rows of other kinds, such as review events, aren't touched by this step.
    TRY(connection.run("UPDATE local_outbox SET scope=?2 WHERE scope=?1 "
                       "AND entity_kind IN ('folder','deck','card','route')",
                       from, to));
    // Comes last, when the moved cards and their queue rows no longer stand in the old scope.
    return sync::cleanup_assets(connection, from);
}

}  // namespace

// The target workspace is ensured in any case. Without a workspace row for the installation, only
// the drafts and archives in profile_work are taken over.
Result<void> bind_materials(sql::Transaction& transaction, const std::string& installation_id,
                            const std::string& user_id, const std::string& workspace_id) {
    sql::Connection& connection = transaction.connection();
    // Until the commit, references point from one workspace to another.
    TRY(connection.run("PRAGMA defer_foreign_keys=1"));
    // A local object, so that the usual size also comes back when one of the steps below returns
    // early with an error.
    const LargeCache cache(connection);
    TRY_LET(const std::int64_t to, ensure_workspace(connection, user_id, workspace_id));
    TRY_LET(const auto from,
            connection.first_integer("SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?",
                                     installation_user, installation_id));
    if (from) {
        // Source and target must differ, or the move would insert the assets a second time into
        // the scope they are read from.
        if (*from == to) return std::unexpected(LibraryError::Forbidden);
        // Learning goes before the material, which it refers to in the old scope.
        TRY(installation_history::enqueue(transaction, *from, to));
        TRY(leave_built_in_cards(connection, *from));
        TRY(move_material_graph(connection, *from, to));
        // Both workspaces have changed: one lost rows, the other gained them.
        TRY(raise_workspace_revision(connection, *from));
        TRY(raise_workspace_revision(connection, to));
    }
    // These rows are keyed by user and workspace id and not by scope, so they are moved apart from
    // the graph. The archive of the built-in deck stays with the installation, as the deck does.
    TRY(connection.run("UPDATE profile_work SET user_id=?3,workspace_id=?4 WHERE user_id=?1 AND workspace_id=?2 "
                       "AND (id LIKE 'editor-draft:%' OR (id LIKE 'material-archive:%' AND id!=?5))",
                       installation_user, installation_id, user_id, workspace_id,
                       std::string("material-archive:") + installer_deck_id));
    return {};
}

}  // namespace library::installation
