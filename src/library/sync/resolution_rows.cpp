#include "library/sync/resolution_rows.h"

#include <algorithm>

#include "base/identifier.h"
#include "library/queue.h"
#include "library/sync/records.h"
#include "store/fingerprint.h"

namespace library::sync {

namespace {

std::string list(const std::vector<std::int64_t>& sequences) {
    return Json(Json::Array(sequences.begin(), sequences.end())).dump();
}

}  // namespace

std::vector<std::int64_t> sequences(const std::vector<QueuedWork>& work) {
    std::vector<std::int64_t> result;
    for (const QueuedWork& operation : work) result.push_back(operation.sequence);
    return result;
}

Json payload_for_all(const std::vector<QueuedWork>& work) {
    Json payload = work.back().payload;
    const bool learning_changed = std::ranges::any_of(
        work, [](const QueuedWork& operation) { return operation.payload["learningChanged"] == Json(true); });
    if (learning_changed) payload.set("learningChanged", true);
    // With an edit of the card itself it is more than the renaming of a tag, which nobody would miss.
    if (std::ranges::any_of(work, [](const QueuedWork& each) { return each.payload["deckTag"].is_null(); })) {
        payload.erase("deckTag");
    }
    return payload;
}

Result<void> retire(sql::Transaction& transaction, const std::vector<std::int64_t>& sequences) {
    TRY(transaction->run("UPDATE local_outbox SET sync_retired=1 WHERE sequence IN (SELECT value FROM json_each(?))",
                         list(sequences)));
    return {};
}

Result<std::vector<QueuedWork>> unsettled_work(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                               std::string_view id) {
    return connection.rows<QueuedWork>("SELECT sequence,payload FROM local_outbox WHERE scope=? AND entity_kind=?"
                                       " AND entity_id=? AND " UNSETTLED("") " ORDER BY sequence",
                                       scope, kind, id);
}

Result<std::int64_t> enqueue_resolution(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                                        std::string_view id, const Json& payload,
                                        std::optional<std::int64_t> server_revision) {
    TRY_LET(const auto latest,
            transaction->first_integer("SELECT max(local_revision) FROM local_outbox WHERE scope=? AND entity_kind=?"
                                       " AND entity_id=?",
                                       scope, kind, id));
    const std::string written = payload.dump();
    TRY_LET(const std::int64_t sequence, queue::add(transaction, scope,
                                                    {.id = new_operation_id(),
                                                     .entity_kind = std::string(kind),
                                                     .entity_id = std::string(id),
                                                     .action = std::string(payload["action"].text()),
                                                     .revision = latest.value_or(0) + 1,
                                                     .request_hash = store::fingerprint(written),
                                                     .payload = written,
                                                     .receipt = {},
                                                     .server_revision = {},
                                                     .after = {}}));
    TRY(queue::set_server_revision(transaction, sequence, server_revision));
    return sequence;
}

Result<void> inherit_dependencies(sql::Transaction& transaction, std::int64_t sequence,
                                  const std::vector<std::int64_t>& heirs_of, const std::vector<std::int64_t>& retired) {
    TRY(transaction->run("WITH RECURSIVE waiting(sequence) AS (SELECT value FROM json_each(?3)"
                         " UNION SELECT d.sequence FROM waiting w"
                         " JOIN local_outbox_dependencies d ON d.depends_on=w.sequence"
                         " UNION SELECT r.retired_sequence FROM waiting w"
                         " JOIN local_sync_replacements r ON r.replacement_sequence=w.sequence)"
                         " INSERT OR IGNORE INTO local_outbox_dependencies"
                         " SELECT ?1,p.sequence FROM local_outbox_dependencies d"
                         " JOIN local_outbox p ON p.sequence=d.depends_on JOIN local_outbox n ON n.sequence=?1"
                         " WHERE d.sequence IN (SELECT value FROM json_each(?2))"
                         " AND (p.entity_kind!=n.entity_kind OR p.entity_id!=n.entity_id)"
                         " AND p.sequence NOT IN (SELECT sequence FROM waiting)",
                         sequence, list(heirs_of), list(retired)));
    return {};
}

Result<void> replace_work(sql::Transaction& transaction, const std::vector<std::int64_t>& retired,
                          std::int64_t replacement) {
    const std::string rows = list(retired);
    TRY(transaction->run("UPDATE local_sync_replacements SET replacement_sequence=?"
                         " WHERE replacement_sequence IN (SELECT value FROM json_each(?))",
                         replacement, rows));
    TRY(transaction->run("INSERT OR REPLACE INTO local_sync_replacements(retired_sequence,replacement_sequence)"
                         " SELECT value,? FROM json_each(?)",
                         replacement, rows));
    return {};
}

Result<void> drop_work(sql::Transaction& transaction, const std::vector<std::int64_t>& retired) {
    TRY(transaction->run("DELETE FROM local_sync_replacements WHERE replacement_sequence IN"
                         " (SELECT value FROM json_each(?))",
                         list(retired)));
    return {};
}

}  // namespace library::sync
