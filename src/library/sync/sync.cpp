/*
 * Carries out the sync commands of a workspace and reports how far its sync has come. run() checks
 * the right to edit, finds the local scope and lets std::visit choose the Runner overload for the
 * request, which mostly passes it on to a function for that task. Commands that change what is
 * waiting, such as settling a conflict or applying a page, answer with a fresh state(). That state
 * is counted from the outbox each time.
 */
#include "library/sync/sync.h"

#include "library/null_after.h"
#include "library/sync/assets.h"
#include "library/sync/conflicts.h"
#include "library/sync/end_of_run.h"
#include "library/sync/envelopes.h"
#include "library/sync/pages.h"
#include "library/sync/receipts.h"
#include "library/sync/records.h"
#include "library/sync/resolve.h"

namespace library::sync {

namespace {

// A run needs the whole snapshot also when only that can tell what became of an operation.
Result<bool> awaits_snapshot(sql::Connection& connection, std::int64_t scope) {
    // Operations with a recorded problem are left out, so they don't ask for a snapshot by
    // themselves.
    TRY_LET(const auto found, connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_outbox WHERE scope=?"
                                                       " AND (" OUTCOME_EXPIRED " OR " ALREADY_INSTALLED ")"
                                                       " AND last_sync_problem IS NULL AND " UNSETTLED("") ")",
                                                       scope));
    return found == 1;
}

// Drops what was staged and raises the flag in one transaction, so that no old pieces remain
// beside a request for a new snapshot. Clearing retry_after also ends a wait that was still set.
// The insert serves a scope that has no state row yet.
Result<void> require_snapshot(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY(connection.run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
    TRY(connection.run("INSERT INTO local_sync_state(scope,needs_snapshot) VALUES (?,1)"
                       " ON CONFLICT(scope) DO UPDATE SET needs_snapshot=1,retry_after=NULL",
                       scope));
    TRY(transaction.commit());
    return {};
}

// std::visit needs an overload for each kind of request, so a new kind must get one here before it
// compiles. The scope is copied when the Runner is made, and the workspace is only referred to, so
// it must be complete by then and live longer.
struct Runner {
    const Workspace& workspace;
    sql::Connection& connection = workspace.connection;
    std::int64_t scope = workspace.scope;

    Result<Json> operator()(const State&) const { return state(connection, scope); }
    Result<Json> operator()(const SnapshotState&) const { return snapshot_state(connection, scope); }
    Result<Json> operator()(const ResetSnapshot&) const {
        // Unlike RequireSnapshot, this only discards the staged snapshot and leaves needs_snapshot
        // as it is.
        TRY(connection.run("DELETE FROM local_sync_snapshot WHERE scope=?", scope));
        return Json();
    }
    Result<Json> operator()(const RequireSnapshot&) const { return null_after(require_snapshot(connection, scope)); }

    Result<Json> operator()(const StageSnapshot& request) const {
        return null_after(stage_snapshot(connection, scope, request));
    }
    Result<Json> operator()(const Prepare& request) const {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        TRY_LET(Json offer, prepare(transaction, scope, request));
        TRY(transaction.commit());
        return offer;
    }
    // With the next operation in the same transaction, an edit waits for the disk once. The receipt is kept even when
    // nothing can be prepared.
    Result<Json> operator()(const Ack& request) const {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        // The receipt goes in first, so that prepare() already sees this operation as answered
        // when it chooses the next.
        TRY(acknowledge(transaction, scope, request.receipt));
        // Marks the point after the receipt. What prepare() wrote before it failed can then be
        // undone without losing the receipt.
        TRY(connection.run("SAVEPOINT next"));
        Result<Json> offer = request.next ? prepare(transaction, scope, *request.next) : Json();
        if (!offer) {
            // SQLite may roll back the whole transaction by itself on such an error. The savepoint
            // is gone then, and rolling back to it would fail and hide the real error.
            if (!connection.in_transaction()) return offer;  // the disk is full, and nothing was kept
            TRY(connection.run("ROLLBACK TO next"));
        }
        // This commits after a failed prepare() too, so the caller can get an error although the
        // receipt was stored.
        TRY(transaction.commit());
        return offer;
    }
    Result<Json> operator()(const Conflicts&) const {
        TRY_LET(Json::Array items, conflicts(connection, scope));
        return Json(std::move(items));
    }
    Result<Json> operator()(const CardConflicts&) const { return card_conflicts(connection, scope); }
    Result<Json> operator()(const CardConflict& request) const {
        return card_conflict(connection, scope, request.card, workspace.context.can_edit);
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
    Result<Json> operator()(const SentAssets&) const { return sent_assets(connection, scope); }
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
    // The check comes before the scope is looked up, so a refused request doesn't reach the
    // database. ReadAsset needs the right to edit too, though it is a read.
    if (is_any<Resolve, Prepare, Ack, ReadAsset>(command.request) && !workspace.context.can_edit) {
        return std::unexpected(LibraryError::Forbidden);
    }
    // The workspace is taken by value so that its scope can be filled in here, before the Runner
    // copies it.
    TRY_LET(workspace.scope,
            ensure_workspace(workspace.connection, workspace.context.user_id, workspace.context.workspace_id));
    return std::visit(Runner{workspace}, command.request);
}

Result<Json> state(sql::Connection& connection, std::int64_t scope) {
    struct Stored {
        std::optional<std::string> cursor;
        std::optional<std::int64_t> last_success;
        std::optional<std::int64_t> retry_after;
        bool needs_snapshot = false;
        Json projections;
    };
    TRY_LET(auto known, connection.row<Stored>("SELECT cursor,last_success,retry_after,needs_snapshot,projections"
                                               " FROM local_sync_state WHERE scope=?",
                                               scope));
    // A scope that has never synced has no row and gets the defaults: no cursor, no times and no
    // stored need of a snapshot.
    Stored stored = std::move(known).value_or(Stored());
    // The outbox is asked only if the flag isn't set already. The result goes into the answer and
    // isn't stored.
    if (!stored.needs_snapshot) {
        TRY_LET(stored.needs_snapshot, awaits_snapshot(connection, scope));
    }

    // Take three unsettled operations: one not yet frozen, one frozen without a receipt, and one
    // in conflict. They give 3 pending, 1 conflict and 1 frozen. Those that wait for a deck are
    // kept out and partly counted as withdrawn below.
    TRY_LET(const auto counts,
            connection.row<std::int64_t, std::int64_t, std::optional<std::string>, std::int64_t>(
                "SELECT count(*) FILTER (WHERE sync_receipt IS NULL"
                " OR json_extract(sync_receipt,'$.status')!='applied'),"
                "count(*) FILTER (WHERE json_extract(sync_receipt,'$.status') IN ('conflict','rejected')),"
                "min(last_sync_problem) FILTER (WHERE sync_receipt IS NULL),"
                "count(*) FILTER (WHERE frozen_envelope IS NOT NULL AND sync_receipt IS NULL)"
                " FROM local_outbox o WHERE scope=? AND " UNSETTLED("") " AND NOT " AWAITS_DECK,
                scope));
    // An aggregate without GROUP BY gives one row even for an empty outbox, so there is a value to
    // unpack. `blocked` is a text, the first problem in sort order, and not a count.
    const auto& [pending, conflicts, blocked, frozen] = *counts;
    std::optional<std::int64_t> held;
    if (conflicts != 0) {
        // Counts the unanswered operations among the work that conflicts and rejections block.
        // Without any of these nothing can be held, so the query is skipped.
        static const std::string waiting_work =
            with_blocked_work("json_extract(sync_receipt,'$.status') IN ('conflict','rejected')") +
            " SELECT count(*) FROM blocked b CROSS JOIN local_outbox o ON o.sequence=b.sequence"
            " WHERE o.sync_receipt IS NULL AND NOT " AWAITS_DECK;
        TRY_LET(held, connection.first_integer(waiting_work, scope));
    }
    // Takes up operations that the counts above leave out because of their deck, so none is both
    // pending and withdrawn.
    TRY_LET(const auto withdrawn,
            connection.first_integer(
                "SELECT count(*) FROM local_outbox o WHERE scope=?"
                " AND (last_sync_problem='access_blocked' OR sync_receipt IS NOT NULL) AND " AWAITS_DECK
                " AND " UNSETTLED(""),
                scope));
    // This doesn't ask for UNSETTLED, so it can include operations that the other counts pass
    // over.
    TRY_LET(const auto failures,
            connection.first_integer("SELECT count(*) FROM local_outbox o WHERE o.scope=?1"
                                     " AND json_extract(o.sync_receipt,'$.status') IN ('rejected','conflict')"
                                     " AND " ONLY_ON_THIS_DEVICE,
                                     scope));
    return Json{{"cursor", stored.cursor},
                {"lastSuccess", stored.last_success},
                {"retryAfter", stored.retry_after},
                {"projections", std::move(stored.projections)},
                {"needsSnapshot", stored.needs_snapshot},
                {"pending", pending},
                {"conflicts", conflicts},
                {"held", held.value_or(0)},
                {"withdrawn", withdrawn.value_or(0)},
                {"blocked", blocked},
                {"frozen", frozen},
                {"localFailures", failures.value_or(0)}};
}

}  // namespace library::sync
