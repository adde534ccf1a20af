/*
 * Reads and deletes one JSON document in `profile_work`, found by user, workspace and an id joined
 * from a fixed prefix and the deck id: deck "7" is looked up as "material-archive:7".
 */
#include "library/archive.h"

namespace library::archive {

Result<Json> metadata(sql::Connection& connection, const std::string& user_id, const std::string& workspace_id,
                      const std::string& deck_id) {
    TRY_LET(const auto document,
            connection.first_text("SELECT document FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?",
                                  user_id, workspace_id, "material-archive:" + deck_id));
    // A deck with no row is a normal case and gives a default Json; text that does not parse is an
    // error.
    if (!document) return Json();
    TRY_LET(Json record, Json::parse(*document));
    return record;
}

Result<void> forget_metadata(sql::Connection& connection, const Context& context, const std::string& deck_id) {
    TRY(connection.run("DELETE FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", context.user_id,
                       context.workspace_id, "material-archive:" + deck_id));
    return {};
}

}  // namespace library::archive
