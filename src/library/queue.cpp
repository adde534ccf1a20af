/*
 * Writes operations and their dependencies to the outbox, and recognizes one that was queued
 * before. A caller asks earlier_receipt first and calls add only if that is empty.
 */
#include "library/queue.h"

namespace library::queue {

Result<std::optional<Json>> earlier_receipt(sql::Connection& connection, std::int64_t scope,
                                            const std::string& operation, const std::string& request_hash) {
    TRY_LET(auto stored,
            connection.row<std::string, Json>(
                "SELECT request_hash, receipt FROM local_outbox WHERE scope=? AND operation_id=?", scope, operation));
    if (!stored) return std::nullopt;
    auto& [hash, receipt] = *stored;
    // A true repetition has the same fingerprint and gets the stored receipt; another request
    // under this id is refused.
    if (hash != request_hash) return std::unexpected(LibraryError::Conflict);
    return std::move(receipt);
}

Result<std::int64_t> add(sql::Transaction& transaction, std::int64_t scope, const Operation& operation) {
    TRY(transaction->run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                         "request_hash,payload,receipt,server_base_revision) VALUES (?,?,?,?,?,?,?,?,?,?)",
                         scope, operation.id, operation.entity_kind, operation.entity_id, operation.action,
                         operation.revision, operation.request_hash, operation.payload, operation.receipt.dump(),
                         operation.server_revision));
    // Read before the loop, whose own inserts can change the last rowid.
    const std::int64_t sequence = sqlite3_last_insert_rowid(transaction->handle());
    for (const std::int64_t earlier : operation.after) {
        TRY(transaction->run("INSERT OR IGNORE INTO local_outbox_dependencies(sequence,depends_on) VALUES (?,?)",
                             sequence, earlier));
    }
    return sequence;
}

// The last save wins, except for members beginning with "archive", which come from the first. Both
// must be objects. Saved as "A" with an archive member, then as "B", the card is created as "B"
// with that member.
Json creation_of(const Json& first_save, Json last_save) {
    last_save.set("action", "create");
    last_save.erase("_editNotBefore");
    for (const auto& [name, value] : *first_save.members()) {
        if (name.starts_with("archive")) last_save.set(name, value);
    }
    return last_save;
}

// An empty revision is stored as NULL; a sequence that isn't there changes nothing and isn't an
// error.
Result<void> set_server_revision(sql::Transaction& transaction, std::int64_t sequence,
                                 std::optional<std::int64_t> revision) {
    TRY(transaction->run("UPDATE local_outbox SET server_base_revision=? WHERE sequence=?", revision, sequence));
    return {};
}

}  // namespace library::queue
