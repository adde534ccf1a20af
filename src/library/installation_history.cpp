/*
 * Continues study runs and tests that are kept in the history tables, and records what the learner
 * does in them. The resume functions and the lookups of ids share one condition for what can be
 * continued. The commit functions first look for an operation that was already recorded, then
 * check the change against the state that would be resumed, and store it through record().
 * Unfinished work is held by a row in a temporary table; finishing it releases the hold and queues
 * the result.
 */
#include "library/installation_history.h"

#include "base/json.h"
#include "library/workspace.h"

namespace library::installation_history {
namespace {

// The unfinished work of one kind that can still be continued: nothing of it has been sent, no later work took its
// place, and its deck and cards are there. ?1 is the scope.
#define RESUMABLE(table, state, entity, cards, card_id, unfinished)                                                    \
    "(SELECT h.id,h.deck_id,h.route_id,h." state " state,json_array_length(h.commands) revision FROM " table " h"      \
    " WHERE h.scope=?1 AND " unfinished                                                                                \
    " AND EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=h.scope AND d.id=h.deck_id)"                                \
    " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=h.scope AND a.deck_id=h.deck_id)"             \
    " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=h.scope AND e.deck_id=h.deck_id)"          \
    " AND NOT EXISTS(SELECT 1 FROM json_each(h." state ",'" cards "') part WHERE NOT EXISTS("                          \
    "SELECT 1 FROM local_cards c WHERE c.scope=h.scope AND c.id=json_extract(part.value,'" card_id "')"                \
    " AND (c.deck_id=h.deck_id OR EXISTS(SELECT 1 FROM local_card_refs r"                                              \
    " WHERE r.scope=h.scope AND r.deck_id=h.deck_id AND r.card_id=c.id))"                                              \
    " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=c.deck_id)))"           \
    " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=h.scope AND o.entity_kind='" entity "'"                \
    " AND o.action='import' AND o.entity_id=h.id"                                                                      \
    " AND (o.frozen_envelope IS NOT NULL OR o.sync_receipt IS NOT NULL OR o.sync_retired!=0))"                         \
    " AND NOT EXISTS(SELECT 1 FROM " table " later,json_each(later.commands) command"                                  \
    " WHERE later.scope=h.scope AND later.route_id=h.route_id"                                                         \
    " AND json_extract(command.value,'$.payload.expectedActiveId')=h.id))"
// The revision is the number of recorded commands, so a test with three commands has revision 3. A
// command on the same route that names this test as its expectedActiveId rules it out, and so does
// a single attempt whose card is gone.
#define RESUMABLE_TESTS                                                                                                \
    RESUMABLE("local_installation_test_history", "test", "test_session", "$.attempts", "$.definition.card.id",         \
              "json_extract(h.test,'$.status')='active'")
// json_extract gives NULL both for a missing completedAt and for a JSON null, so either counts as
// unfinished.
#define RESUMABLE_RUNS                                                                                                 \
    RESUMABLE("local_installation_study_history", "run", "study_run", "$.items", "$.cardId",                           \
              "json_extract(h.run,'$.completedAt') IS NULL")

// Whether work was on the route ?2. The device's own default route has no id of its own; the account's has one, which
// the server told with the deck's cards.
#define ON_ROUTE                                                                                                       \
    "(w.route_id=?2 OR (w.route_id=w.deck_id AND (?2='system-stateless:'||w.deck_id OR EXISTS("                        \
    "SELECT 1 FROM local_outbox o WHERE o.scope=?1 AND o.entity_kind='card' AND o.action='create'"                     \
    " AND json_extract(o.payload,'$.bundle.deckId')=w.deck_id"                                                         \
    " AND json_extract(o.sync_receipt,'$.status')='applied'"                                                           \
    " AND json_extract(o.sync_receipt,'$.defaultRoute.routeId')=?2))))"

// None without a row.
template <typename... Values>
Result<std::optional<Json>> resumed(sql::Connection& connection, std::int64_t utc, const std::string& sql,
                                    const Values&... values) {
    // The query must select deck id, state and revision in this order.
    TRY_LET(auto row, connection.row<std::string, Json, std::int64_t>(sql, values...));
    if (!row) return std::nullopt;
    auto& [deck, state, revision] = *row;
    // The caller sends both revisions back with its next change. The commit functions compare
    // workRevision, and refuse any serverRevision other than null, as nothing of this work has
    // been sent.
    return Json{{"deckId", deck},
                {"state", std::move(state)},
                {"workRevision", revision},
                {"serverRevision", nullptr},
                {"utc", utc}};
}

// Table and column names can't be bound as parameters, so they are put into the SQL text and have
// to be constants. `entity` serves as the kind of the hold.
struct History {
    const char* table;
    const char* state;
    const char* entity;
};
// record() tells the two kinds apart by address, so pass these objects themselves and not copies.
constexpr History tests{"local_installation_test_history", "test", "test_session"};
constexpr History runs{"local_installation_study_history", "run", "study_run"};

// The answer to a command that was recorded before.
Result<std::optional<Json>> replayed(sql::Connection& connection, std::int64_t scope, const History& history,
                                     const std::string& id, const std::string& operation,
                                     const std::string& request_hash) {
    // json_each counts from 0, so the second command has key 1 and answers revision 2, the same
    // number that record() gave when it was added. Commands without a text requestHash can't be
    // compared and are passed over.
    TRY_LET(const auto command,
            connection.row<std::int64_t, std::string>(
                "SELECT command.key+1,json_extract(command.value,'$.requestHash') FROM " + std::string(history.table) +
                    " h,json_each(h.commands) command WHERE h.scope=? AND h.id=?"
                    " AND json_extract(command.value,'$.id')=?"
                    " AND json_type(command.value,'$.requestHash')='text'",
                scope, id, operation));
    if (!command) return std::nullopt;
    const auto& [revision, hash] = *command;
    // The same operation id with other content isn't a repetition.
    if (hash != request_hash) return std::unexpected(LibraryError::Conflict);
    return Json{{"revision", revision}};
}

// Keeps the new state and the command that led to it. While the work goes on, it isn't sent.
Result<std::optional<Json>> record(sql::Transaction& transaction, std::int64_t scope, const History& history,
                                   const std::string& operation, const std::string& request_hash, const Json& change,
                                   const Json& resumed, bool finished) {
    const std::string id(change["id"].text());
    const Json command{
        {"id", operation}, {"action", change["action"]}, {"payload", change["payload"]}, {"requestHash", request_hash}};
    // '$[#]' is the place after the last element, so commands stay in the order they came. json()
    // stores the command as an object, which replayed() and the count of revisions rely on.
    TRY(transaction->run("UPDATE " + std::string(history.table) + " SET " + history.state +
                             "=?,commands=json_insert(commands,'$[#]',json(?)) WHERE scope=? AND id=?",
                         change["state"].dump(), command.dump(), scope, id));
    // The hold goes before the queueing, as it would keep the finished work from being sent.
    if (finished) {
        TRY(release_learning(transaction.connection(), scope, history.entity));
        TRY(&history == &tests ? enqueue_tests(transaction, scope) : enqueue_runs(transaction, scope));
    } else {
        // Taken again with each change, which also restores it after a restart, when the temporary
        // table is gone.
        TRY(hold_learning(transaction.connection(), scope, history.entity, id));
    }
    TRY(raise_workspace_revision(transaction.connection(), scope));
    // `resumed` was read before the command was added: with three commands then, the answer is 4,
    // which is what the next change has to bring as its workRevision.
    return Json{{"revision", *resumed["workRevision"].integer() + 1}, {"importReady", finished}};
}

}  // namespace

// Lives with the connection: a hold must not outlast the program that took it.
Result<void> ensure_learning_holds(sql::Connection& connection) {
    // The key allows one hold for each scope and kind. Functions that use the table call this
    // first, since a new connection starts without it.
    TRY(connection.run("CREATE TEMP TABLE IF NOT EXISTS installation_learning_holds("
                       "scope INTEGER NOT NULL, kind TEXT NOT NULL, result_id TEXT NOT NULL, "
                       "PRIMARY KEY (scope, kind))"));
    return {};
}

// Finds the test by its own id. None also covers a test that exists but is finished, was sent or
// lost a card.
Result<std::optional<Json>> resume_test(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                        std::int64_t utc) {
    TRY_LET(auto test,
            resumed(connection, utc, "SELECT w.deck_id,w.state,w.revision FROM " RESUMABLE_TESTS " w WHERE w.id=?2",
                    scope, id));
    if (test) test->set("timezone", "UTC");
    return test;
}

// Several runs may be open on one route; the one opened last is taken, and the higher id decides
// between equal times. The scope and the route must be the first two values, because the shared
// conditions refer to them as ?1 and ?2.
Result<std::optional<Json>> resume_study(sql::Connection& connection, std::int64_t scope, const std::string& route,
                                         std::int64_t utc) {
    TRY_LET(auto run, resumed(connection, utc,
                              "SELECT w.deck_id,w.state,w.revision FROM " RESUMABLE_RUNS " w WHERE " ON_ROUTE
                              " ORDER BY json_extract(w.state,'$.lastOpenedAt') DESC,w.id DESC LIMIT 1",
                              scope, route));
    if (run) run->set("resumeOnly", true);
    return run;
}

// Only looks up the id, by the start time and not by the last opening; resume_test() then gives
// the state.
Result<std::optional<std::string>> resumable_test_id(sql::Connection& connection, std::int64_t scope,
                                                     const std::string& route, const std::string& kind) {
    TRY_LET(auto id, connection.first_text("SELECT w.id FROM " RESUMABLE_TESTS
                                           " w WHERE json_extract(w.state,'$.kind')=?3 AND " ON_ROUTE
                                           " ORDER BY json_extract(w.state,'$.startedAt') DESC,w.id DESC LIMIT 1",
                                           scope, route, kind));
    return id;
}

// For the device's own default route this is the deck's id, which resume_study() accepts as a
// route.
Result<std::optional<std::string>> resume_study_route(sql::Connection& connection, std::int64_t scope,
                                                      const std::string& deck) {
    TRY_LET(auto route, connection.first_text("SELECT w.route_id FROM " RESUMABLE_RUNS " w WHERE w.deck_id=?2"
                                              " ORDER BY json_extract(w.state,'$.lastOpenedAt') DESC,w.id DESC LIMIT 1",
                                              scope, deck));
    return route;
}

// None means that there is no run to continue on the route, and nothing was written.
Result<std::optional<Json>> commit_resumed_study(sql::Transaction& transaction, std::int64_t scope,
                                                 const std::string& operation, const std::string& request_hash,
                                                 const Json& change) {
    sql::Connection& connection = transaction.connection();
    // Must come before the search for a run: once a command has completed the run, it can't be
    // resumed any more, and repeating that command would find nothing.
    TRY_LET(auto answered,
            replayed(connection, scope, runs, std::string(change["id"].text()), operation, request_hash));
    if (answered) return answered;
    const Json& payload = change["payload"];
    // The time only goes into the answer's "utc", which isn't looked at here, so 0 will do.
    TRY_LET(const auto run, resume_study(connection, scope, std::string(payload["routeId"].text()), 0));
    if (!run) return std::nullopt;
    // A new run can't begin on a route while a carried-over one is still open there.
    if (change["action"].text() == "create") return std::unexpected(LibraryError::LearningChangesPending);
    // The change must be meant for the very run that would be resumed, and be based on its latest
    // revision: with four commands recorded, a change that brings workRevision 3 is a conflict.
    if ((*run)["state"]["id"].text() != change["id"].text() || (*run)["deckId"] != payload["deckId"] ||
        (*run)["workRevision"] != change["workRevision"] || !change["serverRevision"].is_null()) {
        return std::unexpected(LibraryError::Conflict);
    }
    return record(transaction, scope, runs, operation, request_hash, change, *run,
                  !change["state"]["completedAt"].is_null());
}

// Goes by the test's id where the study counterpart goes by route. A "create" with a new id
// therefore finds nothing and answers none, while one with the id of an open test is a conflict.
Result<std::optional<Json>> commit_resumed_test(sql::Transaction& transaction, std::int64_t scope,
                                                const std::string& operation, const std::string& request_hash,
                                                const Json& change) {
    sql::Connection& connection = transaction.connection();
    const std::string id(change["id"].text());
    // As with runs, a repeated command is answered before the search, which wouldn't find a test
    // that the command has finished.
    TRY_LET(auto answered, replayed(connection, scope, tests, id, operation, request_hash));
    if (answered) return answered;
    TRY_LET(const auto test, resume_test(connection, scope, id, 0));
    if (!test) return std::nullopt;
    const Json& state = change["state"];
    const std::string_view action = change["action"].text();
    // Deck, route and kind are fixed for the life of a test; a change may only move its state
    // forward from the latest revision.
    if ((*test)["deckId"] != change["payload"]["deckId"] || (*test)["state"]["routeId"] != state["routeId"] ||
        (*test)["state"]["kind"] != state["kind"] || (*test)["workRevision"] != change["workRevision"] ||
        !change["serverRevision"].is_null() || action == "create" || action == "result_route") {
        return std::unexpected(LibraryError::Conflict);
    }
    // Any status but "active" ends the test, and with it the hold.
    return record(transaction, scope, tests, operation, request_hash, change, *test,
                  state["status"].text() != "active");
}

Result<void> hold_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                           std::string_view id) {
    TRY(ensure_learning_holds(connection));
    // Replaces an earlier hold of the same kind in the scope, so moving on to another run frees
    // the one before.
    TRY(connection.run("INSERT OR REPLACE INTO installation_learning_holds VALUES (?,?,?)", scope, kind, id));
    return {};
}

Result<bool> release_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind) {
    TRY(ensure_learning_holds(connection));
    // The number of deleted rows is 0 or 1, because scope and kind are the key.
    TRY_LET(const std::int64_t released,
            connection.run("DELETE FROM installation_learning_holds WHERE scope=? AND kind=?", scope, kind));
    return released > 0;
}

// Drops the holds of every scope on this connection. The table is made first, as deleting from a
// missing one would be an error.
Result<void> clear_learning_holds(sql::Connection& connection) {
    TRY(ensure_learning_holds(connection));
    TRY(connection.run("DELETE FROM installation_learning_holds"));
    return {};
}

}  // namespace library::installation_history
