/*
 * Keeps card drafts as JSON documents in profile_work, one row for each user, workspace and draft
 * key. Saving checks that the document belongs to the id it is filed under; reading turns a
 * missing or damaged row into null. change_draft reads, alters and writes back in separate
 * statements, so a caller that needs them to be atomic must hold a transaction.
 */
#include "store/drafts.h"

#include "base/identifier.h"

namespace store {

namespace {

// The prefix keeps a deck's id and a card's id apart: "x" gives "editor-draft:create:x" or
// "editor-draft:edit:x".
std::string draft_key(const std::string& id, bool creating) {
    return (creating ? "editor-draft:create:" : "editor-draft:edit:") + id;
}

library::Result<Json> stored_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                   const std::string& key) {
    TRY_LET(const auto document,
            connection.first_text("SELECT document FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", user,
                                  workspace, key));
    if (!document) return Json();
    // A damaged one must neither keep its card from being opened nor hold up synchronisation.
    return Json::parse(*document).value_or(Json());
}

library::Result<void> write_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                  const std::string& key, const Json& document) {
    // The conflict clause needs a unique key over these three columns. A second save replaces the
    // whole document.
    TRY(connection.run("INSERT INTO profile_work(user_id,workspace_id,id,document) VALUES(?,?,?,?)"
                       " ON CONFLICT(user_id,workspace_id,id) DO UPDATE SET document=excluded.document",
                       user, workspace, key, document.dump()));
    return {};
}

}  // namespace

library::Result<void> save_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                 const std::string& id, bool creating, const Json& document) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    // A new card has to name its deck, an edited one itself; otherwise the draft would be filed
    // under the wrong key.
    const Json& owner = document["bundle"][creating ? "deckId" : "id"];
    // A revision that doesn't read as an integer becomes -1 and is refused like a negative one; 0
    // passes.
    if (owner != Json(id) || document["localRevision"].integer().value_or(-1) < 0) {
        return std::unexpected(library::LibraryError::invalid("Некорректный черновик карточки."));
    }
    return write_draft(connection, user, workspace, draft_key(id, creating), document);
}

library::Result<Json> read_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                 const std::string& id, bool creating) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    return stored_draft(connection, user, workspace, draft_key(id, creating));
}

library::Result<void> discard_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                    const std::string& id, bool creating) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    // Deleting a draft that isn't there matches no row and still succeeds.
    TRY(connection.run("DELETE FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", user, workspace,
                       draft_key(id, creating)));
    return {};
}

library::Result<void> change_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                   const std::string& card, const std::function<void(Json& draft)>& change) {
    // Only the draft of an existing card is looked up, never one being created.
    const std::string key = draft_key(card, false);
    TRY_LET(Json draft, stored_draft(connection, user, workspace, key));
    // Also true of a damaged draft, which stays as it is and is not passed to `change`.
    if (draft.is_null()) return {};
    change(draft);
    // Written without save_draft's checks, so `change` must keep the id and localRevision valid.
    return write_draft(connection, user, workspace, key, draft);
}

}  // namespace store
