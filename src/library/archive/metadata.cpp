#include "library/archive.h"

namespace library::archive {

Result<void> forget_metadata(sql::Connection& connection, const Context& context, const std::string& deck_id) {
    TRY(connection.run("DELETE FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", context.user_id,
                       context.workspace_id, "material-archive:" + deck_id));
    return {};
}

}  // namespace library::archive
