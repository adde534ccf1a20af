#include "library/sync/sync.h"

#include "library/null_after.h"
#include "library/sync/assets.h"
#include "library/sync/conflicts.h"
#include "library/sync/envelopes.h"
#include "library/sync/pages.h"
#include "library/sync/receipts.h"
#include "library/sync/records.h"
#include "library/sync/resolve.h"

namespace library::sync {

namespace {

// A run needs the whole snapshot also when only that can tell what became of an operation.
Result<bool> awaits_snapshot(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto found, connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_outbox WHERE scope=?"
                                                       " AND last_sync_problem IS NULL AND " UNSETTLED(
                                                           "") " AND (" OUTCOME_EXPIRED " OR " ALREADY_INSTALLED "))",
                                                       scope));
    return found == 1;
}

Result<void> require_snapshot(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY(connection.run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
    TRY(connection.run("INSERT INTO local_sync_state(scope,needs_snapshot) VALUES (?,1)"
                       " ON CONFLICT(scope) DO UPDATE SET needs_snapshot=1,retry_after=NULL",
                       scope));
    TRY(transaction.commit());
    return {};
}

struct Runner {
    const Workspace& workspace;
    sql::Connection& connection = workspace.connection;
    std::int64_t scope = workspace.scope;

    Result<Json> operator()(const State&) const { return state(connection, scope); }
    Result<Json> operator()(const SnapshotState&) const { return snapshot_state(connection, scope); }
    Result<Json> operator()(const ResetSnapshot&) const {
        TRY(connection.run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
        return Json();
    }
    Result<Json> operator()(const RequireSnapshot&) const { return null_after(require_snapshot(connection, scope)); }

    Result<Json> operator()(const StageSnapshot& request) const {
        return null_after(stage_snapshot(connection, scope, request));
    }
    Result<Json> operator()(const Prepare& request) const { return prepare(connection, scope, request); }
    Result<Json> operator()(const Ack& request) const {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        TRY(acknowledge(transaction, scope, request.receipt));
        TRY(transaction.commit());
        return Json();
    }
    Result<Json> operator()(const Conflicts&) const {
        TRY_LET(Json::Array items, conflicts(connection, scope));
        return Json(std::move(items));
    }
    Result<Json> operator()(const CardConflicts&) const { return card_conflicts(connection, scope); }
    Result<Json> operator()(const CardConflict& request) const {
        return card_conflict(connection, scope, request.card, workspace.context.can_create);
    }
    Result<Json> operator()(const SyncDetails&) const { return sync_details(connection, scope); }
    Result<Json> operator()(const Resolve& request) const {
        TRY(resolve(workspace, request));
        return state(connection, scope);
    }
    Result<Json> operator()(const RecordRun& request) const { return record_run(workspace, request); }
    Result<Json> operator()(const Apply& request) const {
        TRY(apply_page(connection, scope, request));
        return state(connection, scope);
    }
    Result<Json> operator()(const ReadAsset& request) const { return read_asset(workspace, request.reference); }
    Result<Json> operator()(const PendingAssets&) const { return pending_assets(connection, scope); }
    Result<Json> operator()(const PendingCardAssets& request) const {
        return pending_card_assets(workspace, request.id);
    }
    Result<Json> operator()(const WriteAsset& request) const {
        return null_after(write_asset(workspace, request.reference, request.base64));
    }
};

template <typename... Requests, typename Variant>
bool is_any(const Variant& request) {
    return (std::holds_alternative<Requests>(request) || ...);
}

}  // namespace

Result<Json> run(Workspace workspace, const Command& command) {
    if (is_any<Resolve, Prepare, Ack, ReadAsset>(command.request) && !workspace.context.can_create) {
        return std::unexpected(LibraryError::Forbidden);
    }
    TRY_LET(workspace.scope,
            ensure_workspace(workspace.connection, workspace.context.user_id, workspace.context.workspace_id));
    return std::visit(Runner{workspace}, command.request);
}

Result<Json> state(sql::Connection& connection, std::int64_t scope) {
    Json answer{{"cursor", nullptr}, {"lastSuccess", nullptr}, {"retryAfter", nullptr}, {"projections", nullptr}};
    bool needs_snapshot = false;
    {
        TRY_LET(auto row, connection.query("SELECT cursor,last_success,retry_after,needs_snapshot,projections"
                                           " FROM local_sync_state WHERE scope=?",
                                           scope));
        TRY_LET(const bool found, row.step());
        if (found) {
            TRY_LET(const auto cursor, row.optional_text(0));
            TRY_LET(const auto last_success, row.optional_integer(1));
            TRY_LET(const auto retry_after, row.optional_integer(2));
            TRY_LET(const std::int64_t stored, row.integer(3));
            TRY_LET(const auto projections, row.optional_text(4));
            TRY_LET(Json versions, json_optional(projections));
            answer = {{"cursor", cursor},
                      {"lastSuccess", last_success},
                      {"retryAfter", retry_after},
                      {"projections", std::move(versions)}};
            needs_snapshot = stored != 0;
        }
    }
    if (!needs_snapshot) {
        TRY_LET(needs_snapshot, awaits_snapshot(connection, scope));
    }
    answer.set("needsSnapshot", needs_snapshot);

    TRY_LET(auto counts,
            connection.query("SELECT count(*) FILTER (WHERE sync_receipt IS NULL"
                             " OR json_extract(sync_receipt,'$.status')!='applied'),"
                             "count(*) FILTER (WHERE json_extract(sync_receipt,'$.status') IN ('conflict','rejected')),"
                             "min(last_sync_problem) FILTER (WHERE sync_receipt IS NULL),"
                             "count(*) FILTER (WHERE frozen_envelope IS NOT NULL AND sync_receipt IS NULL)"
                             " FROM local_outbox WHERE scope=? AND " UNSETTLED(""),
                             scope));
    TRY(counts.step());
    TRY_LET(const std::int64_t pending, counts.integer(0));
    TRY_LET(const std::int64_t conflicts, counts.integer(1));
    TRY_LET(const auto blocked, counts.optional_text(2));
    TRY_LET(const std::int64_t frozen, counts.integer(3));
    TRY_LET(const auto failures,
            connection.first_integer("SELECT count(*) FROM local_outbox o WHERE o.scope=?1"
                                     " AND json_extract(o.sync_receipt,'$.status') IN ('rejected','conflict')"
                                     " AND " ONLY_ON_THIS_DEVICE,
                                     scope));
    answer.set("pending", pending);
    answer.set("conflicts", conflicts);
    answer.set("blocked", blocked);
    answer.set("frozen", frozen);
    answer.set("localFailures", failures.value_or(0));
    return answer;
}

}  // namespace library::sync
