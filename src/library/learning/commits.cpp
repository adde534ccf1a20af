/*
 * Takes a change to a study run or test from request to stored work and queued operation. Both
 * entry points share `commit`, which checks the form of the request, opens a transaction, looks
 * for an earlier answer, lets resumed work take its own path, and only then compares the change
 * with what is stored. The work row, the queue entry and the raised workspace revision are
 * committed together. The receipt carries the new work revision, which the next change has to
 * name.
 */
#include <limits>

#include "base/identifier.h"
#include "library/installation_history.h"
#include "library/learning/internal.h"
#include "library/queue.h"
#include "library/routes.h"
#include "library/workspace.h"
#include "store/fingerprint.h"

// A commit keeps the new work copy of a study run or test and queues the change for the server. Two rules protect the
// learner's work: an operation id is applied once, and a change must name the revision it was made on, so that a
// second window with an old view is refused instead of overwriting the newer one.
namespace library::learning {
namespace {

// `payload`, `state` and `expected_active_work_revision` refer into the JSON passed to the
// constructor, which must therefore outlive this object. `deck` and `route` are read through
// `payload`, and members are initialised in the order of declaration, so `payload` has to stay
// declared above them.
struct Change {
    explicit Change(const Json& change)
        : id(change["id"].text()), action(change["action"].text()), payload(change["payload"]),
          deck(payload["deckId"].text()), route(payload["routeId"].text()), state(change["state"]),
          server_revision(change["serverRevision"].integer()),
          expected_active_work_revision(change["expectedActiveWorkRevision"]) {}

    bool creates() const { return action == "create"; }
    // This one comes from the payload, which is also queued, while the revision expected of the
    // active work stands beside the payload in the change.
    std::optional<std::string> expected_active() const { return payload["expectedActiveId"].optional_text(); }

    std::string id;
    std::string action;
    const Json& payload;
    std::string deck;
    std::string route;
    const Json& state;
    std::int64_t revision = 0;  // the work revision that the change was made on
    std::optional<std::int64_t> server_revision;
    const Json& expected_active_work_revision;
};

// The route's current run, which the new row follows; fails when the change doesn't fit what is stored.
Result<std::optional<std::string>> check_study(sql::Connection& connection, std::int64_t scope, const Change& change) {
    TRY_LET(const Json current, study_state(connection, scope, change.route, 0));
    const Json& state = current["state"];
    // Without a stored state the route's entry supplies the id. A finished run counts here as
    // well, since the new operation still has to be queued behind it.
    const std::optional<std::string> run = (state["id"].is_string() ? state : current["entry"])["id"].optional_text();
    std::optional<std::string> active;
    // With no state, the progress tells which run is active. An unfinished state is itself active,
    // and after a finished one nothing is, so a create must then expect no active run.
    if (state.is_null()) {
        active = current["progress"]["activeRunId"].optional_text();
    } else if (state["completedAt"].is_null()) {
        active = run;
    }

    // All of the learner's view has to match: a change made on work revision 3 is refused once 4
    // is stored. Server revisions are compared as optionals, so absent on both sides counts as
    // equal.
    const bool same_view =
        current["deckId"].text() == change.deck && current["workRevision"].integer() == change.revision &&
        current["serverRevision"].integer() == change.server_revision && current["problem"].is_null();
    // A new run must be built on the current definition and know which run it replaces. Any other
    // action must aim at the active run, and is refused while that is interrupted.
    const bool possible = change.creates() ? current["definition"]["checksum"] == change.payload["checksum"] &&
                                                 change.expected_active() == active
                                           : current["interrupted"] != Json(true) && active == change.id;
    if (!same_view || !possible) return std::unexpected(LibraryError::Conflict);
    return run;
}

Result<std::optional<std::string>> check_test(sql::Connection& connection, std::int64_t scope, const Change& change) {
    // An existing test is looked up by its own id, whereas a create has no row yet and is checked
    // against the route and kind below.
    if (!change.creates()) {
        TRY_LET(const Json current, test_state(connection, scope, change.id, 0));
        if (current["deckId"].text() != change.deck || current["workRevision"].integer() != change.revision ||
            current["serverRevision"].integer() != change.server_revision || !current["problem"].is_null()) {
            return std::unexpected(LibraryError::Conflict);
        }
        return change.expected_active();
    }

    TRY_LET(const Json started,
            test_start(connection, scope, change.route, std::string(change.state["kind"].text()), 0));
    const Json& active = started["activeId"];
    // A create starts from nothing, so it must name work revision 0 and no server revision. Its
    // first stored revision is then 1.
    if (started["deckId"].text() != change.deck || started["definition"]["checksum"] != change.payload["checksum"] ||
        active != change.payload["expectedActiveId"] || change.revision != 0 || change.server_revision) {
        return std::unexpected(LibraryError::Conflict);
    }
    if (active.is_string()) {
        // If the active test already has this id, the create would overwrite it instead of
        // starting another.
        if (active.text() == change.id) return std::unexpected(LibraryError::Conflict);
        // The test about to be replaced must still be at the revision the learner saw. Otherwise a
        // test that went on in another window would be replaced on the strength of an old view.
        TRY_LET(const Json replaced, test_state(connection, scope, *active.string(), 0));
        if (replaced["workRevision"] != change.expected_active_work_revision || !replaced["problem"].is_null()) {
            return std::unexpected(LibraryError::Conflict);
        }
    }
    return change.expected_active();
}

// The route that a test put together for the learner. It needs no operation of its own: the server creates it from
// the test's result.
Result<void> create_result_route(sql::Transaction& transaction, std::int64_t scope, const Change& change,
                                 const Json& payload) {
    // Here `payload` is the copy to which `commit` has added the participation, so decks that come
    // from a program are refused. Reading `change.payload` instead would miss that addition.
    if (payload["programParticipationId"].is_string()) return std::unexpected(LibraryError::Forbidden);
    const Json& route = payload["resultRoute"];
    const std::string id(route["id"].text());
    // The test's state has to name the same route, or the stored test would point to a route other
    // than the one created here.
    if (!valid_id(id) || change.state["resultRouteId"] != Json(id)) return std::unexpected(LibraryError::Conflict);
    RelatedEntities related;
    const Edit edit(Json{{"kind", "route"},
                         {"action", "create"},
                         {"id", id},
                         {"deckId", payload["deckId"]},
                         {"structure", route["structure"]}});
    TRY(route_mutation(transaction, scope, edit, related));
    return {};
}

enum class Work { Study, Test };

Result<Json> commit(sql::Connection& connection, std::int64_t scope, const std::string& operation, const Json& received,
                    Work work) {
    const bool study = work == Work::Study;
    if (!valid_operation_id(operation)) {
        return std::unexpected(LibraryError::invalid("Некорректный идентификатор операции."));
    }
    Change change(received);
    const std::optional<std::int64_t> revision = received["workRevision"].integer();
    // A missing revision is a conflict and isn't read as 0, which would pass for the start of new
    // work.
    if (!revision) return std::unexpected(LibraryError::Conflict);
    change.revision = *revision;

    const std::string_view kind = change.state["kind"].text();
    // A study state holds its route as an object, a test state only the id. Tests are further
    // limited to the two kinds named here.
    const bool fits =
        study ? change.state["route"]["id"] == Json(change.route)
              : change.state["routeId"] == Json(change.route) && (kind == "route_test" || kind == "diagnostic");
    if (!fits || change.state["id"] != Json(change.id) || !valid_id(change.id) || !valid_id(change.deck) ||
        !valid_id(change.route)) {
        return std::unexpected(study ? LibraryError::invalid("Некорректное прохождение маршрута.")
                                     : LibraryError::invalid("Некорректная учебная попытка."));
    }
    // Taken from the request as received, before the participation is added to the payload, so a
    // repeated request gives the same fingerprint.
    const std::string request_hash = store::fingerprint(received.dump());

    // An immediate transaction takes SQLite's write lock at once. No other connection can then
    // change the rows between the checks below and the writes that rely on them.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // This must come before the revision checks. Say a change took the work from 4 to 5 and the
    // answer was lost: the repeat still names 4, and would be refused as outdated instead of
    // getting its receipt.
    TRY_LET(auto answered, queue::earlier_receipt(connection, scope, operation, request_hash));
    if (answered) return std::move(*answered);
    TRY_LET(auto resumed,
            study ? installation_history::commit_resumed_study(transaction, scope, operation, request_hash, received)
                  : installation_history::commit_resumed_test(transaction, scope, operation, request_hash, received));
    // Resumed work ends here, with its own receipt, and skips the checks, work row and queue entry
    // below. The commit is needed to keep what the call wrote.
    if (resumed) {
        TRY(transaction.commit());
        return std::move(*resumed);
    }

    TRY_LET(const std::optional<std::string> follows,
            study ? check_study(connection, scope, change) : check_test(connection, scope, change));
    // Checked before the addition, because overflow of a signed integer is undefined in C++.
    if (change.revision == std::numeric_limits<std::int64_t>::max()) return std::unexpected(LibraryError::Conflict);
    const std::int64_t next = change.revision + 1;
    const Json receipt{{"revision", next}};

    Json payload = change.payload;
    TRY_LET(const auto program, program_for_deck(connection, scope, change.deck));
    if (program) payload.set("programParticipationId", *program);
    if (!study && change.action == "result_route") TRY(create_result_route(transaction, scope, change, payload));

    if (study) {
        // A new run is stored without a server revision. On a later change the upsert replaces
        // only `revision` and `run`, so this column keeps what the first insert gave it.
        const auto base = change.creates() ? std::nullopt : change.server_revision;
        TRY(connection.run("INSERT INTO local_learning_study_work VALUES (?,?,?,?,?,?,?) "
                           "ON CONFLICT(scope,id) DO UPDATE SET revision=excluded.revision,run=excluded.run",
                           scope, change.id, change.deck, change.route, next, base, change.state.dump()));
    } else {
        // No exception for a create is needed here: `check_test` has already refused one that
        // names a server revision.
        TRY(connection.run("INSERT INTO local_learning_test_work VALUES (?,?,?,?,?,?,?,?) "
                           "ON CONFLICT(scope,id) DO UPDATE SET revision=excluded.revision,test=excluded.test",
                           scope, change.id, change.deck, change.route, kind, next, change.server_revision,
                           change.state.dump()));
    }

    const std::string entity = study ? "study_run" : "test_session";
    // Finds the latest queued operation of this work or of the one it follows, so that the server
    // gets them in order: with 12 and 15 queued, the new one waits for 15. When `follows` is empty
    // it binds as NULL, which equals nothing in SQL, and `max` over no rows is NULL, which leaves
    // the operation without a dependency.
    TRY_LET(const auto earlier,
            connection.first_integer("SELECT max(sequence) FROM local_outbox WHERE scope=? AND entity_kind=? "
                                     "AND (entity_id=? OR entity_id=?) AND sync_retired=0",
                                     scope, entity, change.id, follows));
    TRY_LET(const std::int64_t sequence,
            queue::add(transaction, scope,
                       {.id = operation,
                        .entity_kind = entity,
                        .entity_id = change.id,
                        .action = change.action,
                        .revision = next,
                        .request_hash = request_hash,
                        .payload = payload.dump(),
                        .receipt = receipt,
                        .server_revision = {},
                        .after = earlier ? std::vector{*earlier} : std::vector<std::int64_t>()}));
    if (change.server_revision) TRY(queue::set_server_revision(transaction, sequence, *change.server_revision));
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    // The same receipt was queued with the operation under its id and fingerprint.
    return receipt;
}

}  // namespace

Result<Json> commit_study(sql::Connection& connection, std::int64_t scope, const std::string& operation,
                          const Json& change) {
    return commit(connection, scope, operation, change, Work::Study);
}

Result<Json> commit_test(sql::Connection& connection, std::int64_t scope, const std::string& operation,
                         const Json& change) {
    return commit(connection, scope, operation, change, Work::Test);
}

}  // namespace library::learning
