/*
 * Answers what the rest of synchronisation asks of the queue in `local_outbox`, the library's
 * tables and the server's last records in `local_server_shadows`. Most functions only read;
 * `set_materialized` alone writes, changing one flag within a stored record.
 */
#include "library/sync/records.h"

namespace library::sync {

// The condition is pasted in after AND, so one with OR at its top level needs its own parentheses.
// The text ends after the table, and the caller adds the statement that uses it. The third part
// follows replacements: if 9 replaced 5 and 7 depends on 5, a blocked 9 blocks 7 too. UNION drops
// repeated rows, which also ends the recursion on a cycle.
std::string with_blocked_work(std::string_view condition) {
    // CROSS JOIN keeps the order: the planner would look through all of the queue for each operation.
    return "WITH RECURSIVE blocked(sequence) AS ("
           "SELECT sequence FROM local_outbox o WHERE scope=?1 AND " UNSETTLED("") " AND " +
           std::string(condition) +
           " UNION SELECT child.sequence FROM blocked b"
           " CROSS JOIN local_outbox_dependencies d ON d.depends_on=b.sequence"
           " CROSS JOIN local_outbox child ON child.sequence=d.sequence"
           " WHERE child.scope=?1 AND child.sync_retired=0 AND child.sync_receipt IS NULL"
           " UNION SELECT child.sequence FROM blocked b"
           " CROSS JOIN local_sync_replacements r ON r.replacement_sequence=b.sequence"
           " CROSS JOIN local_outbox_dependencies d ON d.depends_on=r.retired_sequence"
           " CROSS JOIN local_outbox child ON child.sequence=d.sequence"
           " WHERE child.scope=?1 AND child.sync_retired=0 AND child.sync_receipt IS NULL)";
}

Result<bool> work_pending(sql::Connection& connection, std::int64_t scope, std::string_view kind, std::string_view id) {
    TRY_LET(const auto pending,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_outbox WHERE scope=? AND entity_kind=?"
                                     " AND entity_id=? AND " UNSETTLED("") ")",
                                     scope, kind, id));
    return pending == 1;
}

// Any kind other than folder, deck or card is looked up among the routes, so the kind must be
// checked before.
Result<bool> row_exists(sql::Connection& connection, std::int64_t scope, std::string_view kind, std::string_view id) {
    const char* sql = kind == "folder" ? "SELECT 1 FROM local_folders WHERE scope=? AND id=?"
                      : kind == "deck" ? "SELECT 1 FROM local_decks WHERE scope=? AND id=?"
                      : kind == "card" ? "SELECT 1 FROM local_cards WHERE scope=? AND id=?"
                                       : "SELECT 1 FROM local_routes WHERE scope=? AND id=?";
    TRY_LET(const auto found, connection.first_integer(sql, scope, id));
    return found.has_value();
}

Result<std::optional<Json>> shadow(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                   std::string_view id) {
    return connection.row<Json>(
        "SELECT canonical_json FROM local_server_shadows WHERE scope=? AND entity_kind=? AND entity_id=?", scope, kind,
        id);
}

// Without a shadow the answer is false. True tells only what the server sent: the row may still be
// here if local work held the deletion back.
Result<bool> deleted_on_server(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                               std::string_view id) {
    TRY_LET(const auto record, shadow(connection, scope, kind, id));
    return record && (*record)["action"].text() == "deleted";
}

Result<void> set_materialized(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                              std::string_view id, bool materialized) {
    // `json(?)` makes the bound text a JSON boolean; bound plainly it would be stored as the
    // string "true", which the readers of the flag don't take for one. Without a shadow no row
    // changes, and that isn't an error.
    TRY(transaction->run("UPDATE local_server_shadows SET canonical_json=json_set(canonical_json,'$.materialized',"
                         "json(?)) WHERE scope=? AND entity_kind=? AND entity_id=?",
                         materialized ? "true" : "false", scope, kind, id));
    return {};
}

}  // namespace library::sync
