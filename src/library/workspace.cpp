/*
 * Finds or creates the row that stands for a workspace, and keeps the revision counter in it; both
 * work through the connection they are given.
 */
#include "library/workspace.h"

#include "library/search.h"

namespace library {

Result<std::int64_t> ensure_workspace(sql::Connection& connection, const std::string& user_id,
                                      const std::string& workspace_id) {
    const auto known = [&] {
        return connection.first_integer("SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?", user_id,
                                        workspace_id);
    };
    TRY_LET(auto scope, known());
    if (scope) return *scope;
    // Not tried every time: an ignored insert, too, uses up an id and waits for the disk.
    TRY(connection.run("INSERT OR IGNORE INTO local_workspaces(user_id,workspace_id,search_version) VALUES (?,?,?)",
                       user_id, workspace_id, search::version));
    // Read again in either case: the insert is ignored when another connection was faster, and
    // then the row carries that one's id.
    TRY_LET(scope, known());
    if (!scope) return std::unexpected(LibraryError::Storage);
    return *scope;
}

Result<std::int64_t> workspace_revision(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto revision, connection.first_integer("SELECT revision FROM local_workspaces WHERE id=?", scope));
    return revision.value_or(0);
}

Result<void> raise_workspace_revision(sql::Connection& connection, std::int64_t scope) {
    // Added within SQL, so that no raise between a read and a write is lost; without a row nothing
    // changes.
    TRY(connection.run("UPDATE local_workspaces SET revision=revision+1 WHERE id=?", scope));
    return {};
}

}  // namespace library
