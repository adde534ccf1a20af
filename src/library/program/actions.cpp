/*
 * Takes one learner action from request to outbox in a single transaction. commit() rejects a
 * malformed request, loads the program with its unsettled actions replayed, and compares the
 * request with that view. The Step then carries request, view and receipt into check(), and what
 * it holds afterwards becomes a row of local_outbox. receipt() reads the fate of such a row, and
 * commit() uses it to answer a repeated operation without queueing it twice.
 */
#include "library/program/actions.h"

#include <algorithm>
#include <array>

#include "base/identifier.h"
#include "library/program/checkpoint.h"
#include "library/program/document.h"
#include "library/program/projection.h"
#include "library/program/rules.h"
#include "library/queue.h"
#include "library/workspace.h"
#include "store/fingerprint.h"

namespace library::program {

namespace {

constexpr std::array<std::string_view, 17> actions = {
    "start_cycle",     "repeat_cycle",    "start_diagnostic", "start_study",  "start_updated_module",
    "restore_section", "confirm_study",   "complete_study",   "test_action",  "resolve_transition",
    "defer_review",    "rate_checkpoint", "start_final",      "finish_final", "recommendation",
    "retry_final_ai",  "notes_study",
};

// The id in the payload has to equal that of the request: the program is loaded and the row is
// filed under the latter, while the payload is what gets queued.
bool well_formed(const Commit& request) {
    return std::ranges::find(actions, request.change["action"].text()) != actions.end() && valid_id(request.id) &&
           valid_operation_id(request.operation) &&
           request.change["payload"]["programParticipationId"] == Json(request.id);
}

// Whether the learner acted on the program as it stands now. A second window, or the server's answer, may have moved
// it.
bool up_to_date(const Json& change, const Json& view) {
    // workRevision is the sequence of the last unsettled action that the replay looked at, or 0
    // without one. A page that still shows 7 is refused once another window has queued 8, and
    // likewise once 7 is settled and the view is back at 0.
    const Json& payload = change["payload"];
    const Json& module = payload["moduleId"];
    return !view["problem"].is_string() && change["workRevision"] == view["workRevision"] &&
           payload["cycleId"] == view["route"]["cycle"]["id"] &&
           (module.is_null() || module_version(view["route"], module) == payload["moduleVersion"].integer());
}

// Searched by operation across the whole scope, not by program: an id reused for another program
// is found here and then fails on the hash, since the hashed change names its program.
Result<std::optional<std::string>> earlier_request(sql::Connection& connection, std::int64_t scope,
                                                   const std::string& operation) {
    TRY_LET(auto hash, connection.first_text("SELECT request_hash FROM local_outbox WHERE scope=? AND operation_id=?",
                                             scope, operation));
    return hash;
}

}  // namespace

Result<Json> commit(sql::Connection& connection, std::int64_t scope, const Context& context, const Commit& request) {
    const Json& change = request.change;
    if (!well_formed(request)) {
        return std::unexpected(LibraryError::invalid("Некорректное действие в программе."));
    }
    // Takes the write lock before the first read, so no other connection can queue an action
    // between the check and the insert.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const Materials materials, downloaded(connection, scope, request.id));
    const std::string hash = store::fingerprint(change.dump());
    TRY_LET(const auto earlier, earlier_request(connection, scope, request.operation));
    // Has to precede up_to_date(): the first run moved the work revision on, so its own repetition
    // would look outdated.
    if (earlier) {
        if (*earlier != hash) return std::unexpected(LibraryError::Conflict);
        return receipt(connection, scope, request.id, request.operation);
    }

    // The same two steps as for reading a program, so the action is judged by the kind of view
    // that the learner was shown.
    TRY_LET(Json view, project(connection, scope, request.id, materials));
    TRY(reconcile_review(connection, scope, view));
    const std::string_view action = change["action"].text();
    // While one retry is unsettled a second is refused, even from a page that is up to date.
    if ((action == "retry_final_ai" && view["pendingFinalAiRetry"] == Json(true)) || !up_to_date(change, view)) {
        return std::unexpected(LibraryError::Conflict);
    }

    // The replay reads these receipt keys back. Null means that there is nothing to replay for
    // that step; the checksum ties the row to this version of the material.
    Step step{.connection = connection,
              .scope = scope,
              .context = context,
              .program = request.id,
              .action = action,
              .change = change,
              .view = view,
              .payload = change["payload"],
              .receipt = {{"checksum", materials.checksum},
                          {"learnedCard", nullptr},
                          {"notesStudy", change["notesStudy"]},
                          {"openedCycle", nullptr},
                          {"openedDiagnostic", nullptr},
                          {"openedFinal", nullptr},
                          {"projection", change["projection"]},
                          {"review", change["review"]},
                          {"startsFinalAi", false},
                          {"study", change["study"]},
                          {"test", change["test"]}},
              .after = {}};
    if (action == "rate_checkpoint" || action == "defer_review" || action == "resolve_transition") {
        for (const Json& answer : elements(view["externalReviewAnswers"])) {
            if (const auto sequence = answer.integer()) step.after.push_back(*sequence);
        }
    }
    TRY(check(step));

    // The server hears of a program's actions in the order in which they were taken.
    TRY_LET(const auto previous,
            connection.first_integer("SELECT max(sequence) FROM local_outbox WHERE scope=?"
                                     " AND entity_kind='program_learning' AND entity_id=? AND sync_retired=0"
                                     " AND sync_receipt IS NULL",
                                     scope, request.id));
    if (previous) step.after.push_back(*previous);
    // Answers 12 and 9 with a previous action 10 become 9, 10, 12. Naming the newest unanswered
    // action is enough, as that one was queued behind its own predecessor.
    std::ranges::sort(step.after);
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    TRY(queue::add(transaction, scope,
                   {.id = request.operation,
                    .entity_kind = "program_learning",
                    .entity_id = request.id,
                    .action = std::string(action),
                    .revision = revision + 1,
                    .request_hash = hash,
                    .payload = step.payload.dump(),
                    .receipt = std::move(step.receipt),
                    .server_revision = {},
                    .after = std::move(step.after)}));
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return Json{{"status", "pending"}};
}

Result<Json> receipt(sql::Connection& connection, std::int64_t scope, const std::string& id,
                     const std::string& operation) {
    TRY_LET(auto row, connection.row<Json, std::optional<std::string>>(
                          "SELECT sync_receipt,last_sync_problem FROM local_outbox WHERE scope=?"
                          " AND entity_kind='program_learning' AND entity_id=? AND operation_id=?",
                          scope, id, operation));
    if (!row) return std::unexpected(LibraryError::Missing);
    auto& [answer, problem] = *row;
    if (!answer.is_null()) return std::move(answer);
    return Json{{"code", problem}, {"status", "pending"}};
}

}  // namespace library::program
