/*
 * Rewrites the outbox when queued work of an entity is given up or goes out in another form.
 * supersede marks the old rows as retired, queues one operation for each successor payload and
 * moves the dependencies over. Two tables carry the state: local_outbox_dependencies says what
 * waits for what, and local_sync_replacements leads from a retired sequence to the one that stands
 * in for it. inherit_dependencies must run before replace_work, for it still has to find the
 * replacements that point to the retired work.
 */
#include "library/sync/resolution_rows.h"

#include <algorithm>

#include "base/identifier.h"
#include "library/queue.h"
#include "library/sync/records.h"
#include "store/fingerprint.h"

namespace library::sync {

namespace {

// The sequences go to SQL as one bound JSON array, such as [4,5], which json_each unpacks. An
// empty list becomes [] and matches no row.
std::string list(const std::vector<std::int64_t>& sequences) {
    return Json(Json::Array(sequences.begin(), sequences.end())).dump();
}

Result<void> wait_for(sql::Transaction& transaction, std::int64_t sequence, const std::vector<std::int64_t>& earlier) {
    TRY(transaction->run("INSERT OR IGNORE INTO local_outbox_dependencies SELECT ?,value FROM json_each(?)", sequence,
                         list(earlier)));
    return {};
}

// What the successor needs no longer waits for the retired work: a new card waits for its deck's renaming, and the edit
// that makes it the cover waits for the card.
Result<void> release_prerequisites(sql::Transaction& transaction, std::int64_t successor, const std::string& retired) {
    // clang-format off
    TRY(transaction->run(
        "WITH RECURSIVE retired(sequence) AS (SELECT value FROM json_each(?2)),"
        "needed(sequence) AS (SELECT depends_on FROM local_outbox_dependencies"
        " WHERE sequence IN (SELECT ?1 UNION SELECT sequence FROM retired)"
        " UNION SELECT d.depends_on FROM needed n CROSS JOIN local_outbox o ON o.sequence=n.sequence"
        " CROSS JOIN local_outbox_dependencies d ON d.sequence=n.sequence WHERE " IS_UNSETTLED
        " UNION SELECT r.replacement_sequence FROM needed n"
        " CROSS JOIN local_sync_replacements r ON r.retired_sequence=n.sequence)"
        " DELETE FROM local_outbox_dependencies WHERE sequence IN needed AND depends_on IN (SELECT sequence FROM retired"
        " UNION SELECT retired_sequence FROM local_sync_replacements WHERE replacement_sequence IN retired)",
        successor, retired));
    // clang-format on
    return {};
}

// The successor waits for what the retired work waited for of other entities. Some of that may itself wait for the
// work, and then neither would ever be sent. It goes first where the server has the entity; a creation goes before it.
Result<void> inherit_dependencies(sql::Transaction& transaction, std::int64_t successor, const std::string& retired) {
    // This decides which side of a possible cycle gives way. For an edit, the others' dependencies
    // on the work are deleted; for a creation, the successor leaves out whatever waits for the
    // work.
    TRY_LET(const auto creates,
            transaction->first_integer("SELECT 1 FROM local_outbox WHERE sequence=? AND action='create'", successor));
    if (!creates) TRY(release_prerequisites(transaction, successor, retired));
    // For a creation, waiting grows from the retired work to what depends on it, also by way of
    // replaced operations, and none of that becomes a prerequisite. If retired 5 waited for 3 and
    // 8 of other entities, and 8 waits for 5, the successor gets 3 alone. Otherwise the seed is []
    // and nothing is left out, for release_prerequisites has run. Rows of the same entity are
    // skipped: their order comes from wait_for.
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
                         successor, retired, creates ? retired : "[]"));
    return {};
}

Result<void> replace_work(sql::Transaction& transaction, const std::string& retired, std::int64_t successor) {
    // Older replacements that ended at the retired work move on first, so that no chain forms. If
    // 5 was replaced by 9, and 9 is now replaced by 12, both lead to 12.
    TRY(transaction->run("UPDATE local_sync_replacements SET replacement_sequence=?"
                         " WHERE replacement_sequence IN (SELECT value FROM json_each(?))",
                         successor, retired));
    TRY(transaction->run("INSERT OR REPLACE INTO local_sync_replacements(retired_sequence,replacement_sequence)"
                         " SELECT value,? FROM json_each(?)",
                         successor, retired));
    return {};
}

}  // namespace

std::vector<std::int64_t> sequences(const std::vector<QueuedWork>& work) {
    std::vector<std::int64_t> result;
    for (const QueuedWork& operation : work) result.push_back(operation.sequence);
    return result;
}

// Needs at least one operation, for back() of an empty vector is undefined, and the oldest must
// come first, as unsettled_work gives them, since the last counts as the newest.
Json payload_for_all(const std::vector<QueuedWork>& work) {
    Json payload = work.back().payload;
    const bool learning_changed = std::ranges::any_of(
        work, [](const QueuedWork& operation) { return operation.payload["learningChanged"] == Json(true); });
    if (learning_changed) payload.set("learningChanged", true);
    // With an edit of the card itself it is more than the renaming of a tag, which nobody would miss.
    if (std::ranges::any_of(work, [](const QueuedWork& each) { return each.payload["deckTag"].is_null(); })) {
        // One operation without a deckTag is enough to drop it from the result, even if the last
        // one, whose payload is used, has it.
        payload.erase("deckTag");
    }
    return payload;
}

// The rows stay in the table, because later steps still read the payload, action, base and
// dependencies of retired work.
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
    // Retired rows count too, so the new local revision is above those that the entity already has
    // in the queue: after 7 comes 8. Without any rows the maximum is null and the first revision
    // is 1.
    TRY_LET(const auto latest,
            transaction->first_integer("SELECT max(local_revision) FROM local_outbox WHERE scope=? AND entity_kind=?"
                                       " AND entity_id=?",
                                       scope, kind, id));
    // Dumped once, so that the fingerprint is taken of the very text that is queued.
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

// The successors form a chain: the first takes the server revision, the waits in after and the
// inherited dependencies, and each later one waits for the one before it. If work 4 and 5 gets two
// payloads, queued as 10 and 11, then 11 waits for 10, and 4 and 5 both lead to 11, the end of the
// chain.
Result<std::optional<std::int64_t>> supersede(sql::Transaction& transaction, std::int64_t scope,
                                              const std::vector<QueuedWork>& work, const Successors& successors) {
    const std::string retired = list(sequences(work));
    TRY(retire(transaction, sequences(work)));
    std::optional<std::int64_t> last;
    for (const Json& payload : successors.payloads) {
        TRY_LET(const std::int64_t sequence,
                enqueue_resolution(transaction, scope, successors.kind, successors.id, payload,
                                   last ? std::nullopt : successors.server_revision));
        // Comes before inherit_dependencies, because release_prerequisites starts from the
        // successor's own dependencies too and must find those in after.
        TRY(wait_for(transaction, sequence, last ? std::vector{*last} : successors.after));
        if (!last) TRY(inherit_dependencies(transaction, sequence, retired));
        last = sequence;
    }
    if (last) {
        TRY(replace_work(transaction, retired, *last));
    } else {
        // Nothing stands in for the work now. Older sequences that led to it lose their
        // replacement as well, or they would still point to a retired operation.
        TRY(transaction->run("DELETE FROM local_sync_replacements WHERE replacement_sequence IN"
                             " (SELECT value FROM json_each(?))",
                             retired));
    }
    return last;
}

// Moves only dependencies and replacements; the rows of the work are not marked as retired here.
Result<void> pass_on(sql::Transaction& transaction, const std::vector<QueuedWork>& work, std::int64_t successor) {
    const std::string retired = list(sequences(work));
    TRY(inherit_dependencies(transaction, successor, retired));
    return replace_work(transaction, retired, successor);
}

Result<void> base_on(sql::Transaction& transaction, std::int64_t sequence, std::int64_t earlier) {
    // The base revision in the frozen envelope wins: with 6 there and 8 in the column, the
    // operation gets 6. Without an envelope, or without baseRevision in it, json_extract gives
    // null and coalesce takes the column. The cast has SQLite read the envelope as JSON text.
    TRY(transaction->run("UPDATE local_outbox AS o SET server_base_json=old.server_base_json,"
                         "server_base_revision=coalesce("
                         "json_extract(CAST(old.frozen_envelope AS TEXT),'$.baseRevision'),old.server_base_revision)"
                         " FROM local_outbox old WHERE o.sequence=? AND old.sequence=?",
                         sequence, earlier));
    return {};
}

// One by one: what waits only for an earlier operation can still go before a later one.
Result<void> send_anew(sql::Transaction& transaction, std::int64_t scope, std::string_view kind, std::string_view id,
                       const std::vector<QueuedWork>& work, std::vector<std::int64_t> after) {
    for (const QueuedWork& each : work) {
        // With one payload in each call, supersede answers a sequence, so it can be dereferenced
        // below. If 4 and 5 become 10 and 11, then 4 leads to 10, not to 11.
        TRY_LET(const auto sequence, supersede(transaction, scope, {each},
                                               {.kind = kind, .id = id, .payloads = {each.payload}, .after = after}));
        // The payloads of learning don't name their action.
        TRY(transaction->run("UPDATE local_outbox AS o SET action=old.action FROM local_outbox old"
                             " WHERE o.sequence=? AND old.sequence=?",
                             sequence, each.sequence));
        TRY(base_on(transaction, *sequence, each.sequence));
        // The caller's list is for the first operation; from here on after holds the previous
        // successor. inherit_dependencies passes over the same entity, so without this the
        // operations would lose their order.
        after = {*sequence};
    }
    return {};
}

}  // namespace library::sync
