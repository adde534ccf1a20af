#include "library/library.h"

#include "library/search.h"

namespace library {

Result<std::int64_t> Library::ensure_workspace(sql::Connection& connection, const std::string& user_id,
                                               const std::string& workspace_id) {
    TRY(connection.run("INSERT OR IGNORE INTO local_workspaces(user_id,workspace_id,search_version) VALUES (?,?,?)",
                       user_id, workspace_id, search::version));
    TRY_LET(const auto scope, connection.first_integer(
                                  "SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?", user_id,
                                  workspace_id));
    if (!scope) return std::unexpected(LibraryError::Storage);
    return *scope;
}

}  // namespace library
