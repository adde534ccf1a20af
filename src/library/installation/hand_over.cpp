#include "library/context.h"
#include "library/installation.h"

namespace library::installation {

Result<TransferWork> transfer_work(sql::Connection& connection, const std::string& installation_id) {
    TRY_LET(auto row,
            connection.query("WITH owner AS (SELECT id FROM local_workspaces WHERE user_id=?1 AND workspace_id=?2) "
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
                             installation_user, installation_id, INSTALLER_DECK_ID));
    TRY_LET(const bool found, row.step());
    if (!found) return std::unexpected(LibraryError::Storage);
    TRY_LET(const std::int64_t materials, row.integer(0));
    TRY_LET(const std::int64_t tests, row.integer(1));
    if (tests != 0) return TransferWork::Tests;
    return materials != 0 ? TransferWork::Materials : TransferWork::Nothing;
}

// Refuses until learning can go along: materials alone would leave it behind for good.
Result<void> bind_materials(sql::Transaction&, const std::string&, const std::string&, const std::string&) {
    return std::unexpected(LibraryError::Storage);
}

}  // namespace library::installation
