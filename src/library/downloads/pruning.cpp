/*
 * Deletes cards, routes, decks and folders that are marked as held only for downloads, once no
 * download lists them and no unretired edit for them is queued. The order matters: a deck can go
 * only when it has no cards left, and a folder only when it holds no decks or folders. Images are
 * cleaned up last, when the rows that used them are gone. All of it happens in the caller's
 * transaction.
 */
#include "library/downloads/pruning.h"

#include <string>

#include "library/learning.h"
#include "library/sync/assets.h"

namespace library::downloads {

namespace {

// ?1 scope, ?2 kind. The marks stay, so a deck that comes back with a download is still the download's.
#define PRUNABLE                                                                                                       \
    "SELECT o.entity_id FROM local_download_only o WHERE o.scope=?1 AND o.kind=?2"                                     \
    " AND NOT EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=o.scope AND m.kind=o.kind"                   \
    " AND m.entity_id=o.entity_id)"                                                                                    \
    " AND NOT EXISTS(SELECT 1 FROM local_outbox p WHERE p.scope=o.scope AND p.entity_kind=o.kind"                      \
    " AND p.entity_id=o.entity_id AND p.sync_retired=0)"                                                               \
    " AND (?2!='deck' OR NOT EXISTS(SELECT 1 FROM local_cards c WHERE c.scope=o.scope AND c.deck_id=o.entity_id))"

// The removal statement gets the same two parameters as PRUNABLE. The second statement still
// selects the same entities after the first has run, because PRUNABLE starts from the marks in
// local_download_only and not from the rows just deleted.
Result<void> forget(sql::Transaction& transaction, std::int64_t scope, const char* kind, const char* removal) {
    TRY(transaction->run(removal, scope, kind));
    TRY(transaction->run("DELETE FROM local_server_shadows WHERE scope=?1 AND entity_kind=?2"
                         " AND entity_id IN (" PRUNABLE ")",
                         scope, kind));
    return {};
}

}  // namespace

Result<void> prune_members(sql::Transaction& transaction, std::int64_t scope) {
    sql::Connection& connection = transaction.connection();
    TRY(forget(transaction, scope, "card", "DELETE FROM local_cards WHERE scope=?1 AND id IN (" PRUNABLE ")"));
    TRY(forget(transaction, scope, "route", "DELETE FROM local_routes WHERE scope=?1 AND id IN (" PRUNABLE ")"));
    // Read only after the cards are gone, as PRUNABLE passes over a deck that still has one. A
    // card kept by a queued edit therefore keeps its deck too.
    TRY_LET(const auto decks, connection.rows<Json>("SELECT json_quote(entity_id) FROM (" PRUNABLE ")", scope, "deck"));
    for (const Json& deck : decks) TRY(learning::purge_deck(connection, scope, std::string(deck.text())));
    TRY(forget(transaction, scope, "deck", "DELETE FROM local_decks WHERE scope=?1 AND id IN (" PRUNABLE ")"));

    // Folders need a statement of their own because they must also be empty of subfolders and
    // decks. RETURNING names those really deleted, so only their server records are dropped below.
    TRY_LET(const auto folders,
            connection.rows<Json>(
                "DELETE FROM local_folders AS f WHERE f.scope=?1"
                " AND EXISTS(SELECT 1 FROM local_download_only o WHERE o.scope=f.scope AND o.kind='folder'"
                " AND o.entity_id=f.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=f.scope AND m.kind='folder'"
                " AND m.entity_id=f.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_folders ch WHERE ch.scope=f.scope AND ch.parent_id=f.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=f.scope AND d.folder_id=f.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_outbox p WHERE p.scope=f.scope AND p.entity_kind='folder'"
                " AND p.entity_id=f.id AND p.sync_retired=0) RETURNING json_quote(id)",
                scope));
    // With the server's record still there, the folder's next arrival would be taken for old news.
    for (const Json& folder : folders) {
        TRY(transaction->run("DELETE FROM local_server_shadows WHERE scope=? AND entity_kind='folder' AND entity_id=?",
                             scope, folder.text()));
    }
    return sync::cleanup_assets(connection, scope);
}

}  // namespace library::downloads
