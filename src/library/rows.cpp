/*
 * Reads the revision counter in a workspace's row and raises it by one; a missing row reads as 0,
 * and raising it changes nothing.
 */
#include "library/rows.h"

namespace library {

Result<std::int64_t> workspace_revision(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto revision, connection.first_integer("SELECT revision FROM local_workspaces WHERE id=?", scope));
    return revision.value_or(0);
}

Result<void> raise_workspace_revision(sql::Connection& connection, std::int64_t scope) {
    TRY(connection.run("UPDATE local_workspaces SET revision=revision+1 WHERE id=?", scope));
    return {};
}

}  // namespace library
