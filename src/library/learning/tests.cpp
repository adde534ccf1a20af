/*
 * Answers what is needed to start a test on a route, and how a single test stands. Both read the
 * tests worked on locally, the server's records and the outbox of commands, and a local row is
 * preferred to a server record with the same id, except where that record says the route was
 * updated. test_state passes what it found through show_test, which combines test_history_access
 * and allowed_test_details to refuse a test that the learner may not see. The statements in these
 * functions only read.
 */
#include "library/installation.h"
#include "library/installation/definition.h"
#include "library/installation_history.h"
#include "library/learning/internal.h"

namespace library::learning {
namespace {

struct ServerRecord {
    std::string deck;
    Json entry;
};

// A record whose deck is outside `learning_decks` comes back empty, exactly like one that doesn't
// exist, so callers can't tell the two apart. Its `deck` is the one the record is kept under,
// which test_start and test_state pass on as `deckId`.
Result<std::optional<ServerRecord>> server_record(sql::Connection& connection, std::int64_t scope,
                                                  std::string_view kind, const std::string& id) {
    static const std::string statement =
        "SELECT deck_id,entry FROM local_learning_read_records WHERE scope=?1 AND kind=?2 AND id=?3 AND deck_id IN (" +
        learning_decks + ")";
    return connection.row<ServerRecord>(statement, scope, kind, id);
}

// Of the tests running on a route the one started last. A test that a later start replaced no longer runs, and
// neither does one whose own start the server refused.
Result<std::optional<std::string>> active_test(sql::Connection& connection, std::int64_t scope,
                                               const std::string& route, const std::string& kind) {
    // Candidates are local work, and server records without a work row of the same id, so that no
    // test is there twice. The outer condition drops a test that a create, unanswered or applied,
    // names as `expectedActiveId`. Say A started at 10:00 and B at 11:00 expecting A: A is dropped
    // and B is answered. If the server rejects B, B falls out by its receipt, its create no longer
    // counts against A, and A is answered again. The id decides between equal start times.
    static const std::string statement =
        "SELECT id FROM ( SELECT w.id, json_extract(w.test,'$.startedAt') started FROM local_learning_test_work w "
        "WHERE w.scope=?1 AND w.route_id=?2 AND w.kind=?3 AND w.deck_id IN (" +
        learning_decks +
        ") AND json_extract(w.test,'$.status')='active' "
        "AND NOT EXISTS( SELECT 1 FROM local_learning_read_records r "
        "WHERE r.scope=w.scope AND r.kind='test_session' AND r.id=w.id "
        "AND json_extract(r.entry,'$.data.interruptedReason')='learning_route_updated' ) "
        "AND NOT EXISTS ( SELECT 1 FROM local_outbox o WHERE o.scope=w.scope AND o.entity_kind='test_session' "
        "AND o.entity_id=w.id AND o.action='create' AND o.sync_retired=0 "
        "AND json_extract(o.sync_receipt,'$.status') IN ('conflict','rejected') ) "
        "UNION ALL SELECT r.id, json_extract(r.entry,'$.data.startedAt') FROM local_learning_read_records r "
        "WHERE r.scope=?1 AND r.kind='test_session' AND r.deck_id IN (" +
        learning_decks +
        ") AND json_extract(r.entry,'$.data.routeId')=?2 AND json_extract(r.entry,'$.data.kind')=?3 "
        "AND json_extract(r.entry,'$.data.status')='active' "
        "AND NOT EXISTS(SELECT 1 FROM local_learning_test_work w WHERE w.scope=r.scope AND w.id=r.id) ) candidate "
        "WHERE NOT EXISTS( SELECT 1 FROM local_outbox o WHERE o.scope=?1 AND o.entity_kind='test_session' "
        "AND o.action='create' AND o.sync_retired=0 "
        "AND json_extract(o.payload,'$.expectedActiveId')=candidate.id "
        "AND (o.sync_receipt IS NULL OR json_extract(o.sync_receipt,'$.status')='applied') ) "
        "ORDER BY started DESC,id DESC LIMIT 1";
    TRY_LET(auto id, connection.first_text(statement, scope, route, kind));
    return id;
}

// A deck without a coverage row is taken to be in UTC, so test_state has a time zone to answer in
// either case.
Result<std::string> deck_timezone(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(auto timezone,
            connection.first_text("SELECT timezone FROM local_learning_read_coverage WHERE scope=? AND deck_id=?",
                                  scope, deck));
    return timezone.value_or("UTC");
}

// What the learner may see of a test. `test` is the test's own object, wherever it is kept.
Result<void> show_test(sql::Connection& connection, std::int64_t scope, const std::string& id, Json& test) {
    TRY_LET(const TestHistoryAccess access, test_history_access(connection, scope));
    if (test["status"].text() == "active") {
        // Only an active test is held up by a learning edit still awaited; a finished one is shown
        // regardless.
        TRY(awaiting_learning_edit(connection, scope, std::string(test["routeId"].text()), CardEdits::Counted));
        TRY_LET(const bool restarted, retired_by_restart(connection, scope, id));
        // Must come before the access check. A test replaced by a restart is still stored as
        // active, and with that status it would pass allowed_test_details. As "abandoned" it
        // passes only if it is a diagnostic or the history is extended. The change is made to the
        // caller's object, not to the stored row.
        if (restarted) test.set("status", "abandoned");
    }
    if (!allowed_test_details(access, id, test["kind"], test["status"])) {
        return std::unexpected(LibraryError::Forbidden);
    }
    return {};
}

}  // namespace

// A create names the test that it replaces in `expectedActiveId`. One without a receipt counts
// already, so the old test is retired before the server has answered; one answered with a conflict
// or a rejection doesn't count, and the old test is active again. active_test has the same
// condition in its outer query, and the two must agree, or a test offered for resuming would be
// shown as abandoned.
Result<bool> retired_by_restart(sql::Connection& connection, std::int64_t scope, std::string_view id) {
    TRY_LET(const auto retired,
            connection.first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_outbox WHERE scope=? AND entity_kind='test_session' "
                "AND action='create' AND sync_retired=0 AND json_extract(payload,'$.expectedActiveId')=? "
                "AND (sync_receipt IS NULL OR json_extract(sync_receipt,'$.status')='applied'))",
                scope, id));
    return retired == 1;
}

Result<TestHistoryAccess> test_history_access(sql::Connection& connection, std::int64_t scope) {
    // The scope's own access row decides if it has a value; else the flag of the coverage row with
    // the highest position among the learning decks; else 0, which is no extended history.
    static const std::string extended =
        "SELECT coalesce( (SELECT extended_history FROM local_learning_history_access WHERE scope=?1), "
        "(SELECT extended_test_history FROM local_learning_read_coverage WHERE scope=?1 AND deck_id IN (" +
        learning_decks + ") ORDER BY position DESC LIMIT 1), 0)";
    // The newest completed test out of three sources: the id in the access row, local work, and
    // server records. The records count only if the scope has no access row, and only those
    // without local work of the same id. julianday compares moments, not text: 10:00+02:00 is
    // 08:00 UTC and so comes before 09:00Z, though as text it would sort after it. A time that it
    // can't read gives null and sorts last.
    static const std::string latest =
        "SELECT id FROM ( SELECT latest_id AS id, latest_completed_at AS completed "
        "FROM local_learning_history_access WHERE scope=?1 AND latest_id IS NOT NULL "
        "UNION ALL SELECT w.id, json_extract(w.test,'$.completedAt') FROM local_learning_test_work w "
        "WHERE w.scope=?1 AND w.deck_id IN (" +
        learning_decks +
        ") AND json_extract(w.test,'$.status')='completed' "
        "AND NOT EXISTS(SELECT 1 FROM local_learning_read_records r "
        "WHERE r.scope=w.scope AND r.kind='test_session' AND r.id=w.id "
        "AND json_extract(r.entry,'$.data.interruptedReason')='learning_route_updated') "
        "UNION ALL SELECT r.id, json_extract(r.entry,'$.data.completedAt') FROM local_learning_read_records r "
        "WHERE r.scope=?1 AND r.kind='test_session' AND r.deck_id IN (" +
        learning_decks +
        ") AND json_extract(r.entry,'$.data.status')='completed' "
        "AND NOT EXISTS(SELECT 1 FROM local_learning_history_access WHERE scope=r.scope) "
        "AND NOT EXISTS(SELECT 1 FROM local_learning_test_work w WHERE w.scope=r.scope AND w.id=r.id) ) "
        "ORDER BY julianday(completed) DESC, lower(id) DESC LIMIT 1";
    TestHistoryAccess access;
    // It is a plan that limits what an account sees, and without an account there is none.
    TRY_LET(access.extended, installation::owns_scope(connection, scope));
    // `latest` stays empty here, since allowed_test_details lets every test through on `extended`
    // before it compares ids.
    if (access.extended) return access;
    TRY_LET(const auto flag, connection.first_integer(extended, scope));
    access.extended = flag == 1;
    TRY_LET(access.latest, connection.first_text(latest, scope));
    return access;
}

// Without extended history, diagnostics and active tests are open, and of the other completed ones
// just the latest. With t1 and t2 completed and t2 the latest, t1 is refused. An empty `latest`
// equals no id, so then no completed test passes by that rule.
bool allowed_test_details(const TestHistoryAccess& access, std::string_view id, const Json& kind, const Json& status) {
    return access.extended || kind.text() == "diagnostic" || status.text() == "active" ||
           (status.text() == "completed" && access.latest == id);
}

// Tries three sources in turn: the installation's own definition, a test to resume from the
// installation history, and the server's definition. The first two answer before
// awaiting_learning_edit is asked, so an awaited edit holds up only the third. The keys of the
// answer differ by source, and a caller must not count on `definition` or `interrupted` being
// there.
Result<Json> test_start(sql::Connection& connection, std::int64_t scope, const std::string& route,
                        const std::string& kind, std::int64_t utc) {
    const char* part = kind == "diagnostic" ? "diagnostic" : "test";
    TRY_LET(const auto local, installation::definition(connection, scope, route));
    if (local) {
        TRY_LET(const auto active, active_test(connection, scope, route, kind));
        return Json{
            {"deckId", local->deck_id}, {"definition", local->learning[part]}, {"activeId", active}, {"utc", utc}};
    }

    TRY_LET(const auto resumable, installation_history::resumable_test_id(connection, scope, route, kind));
    if (resumable) return Json{{"activeId", resumable}, {"utc", utc}};

    TRY_LET(const auto record, server_record(connection, scope, "assessment_definition", route));
    TRY(awaiting_learning_edit(connection, scope, route, CardEdits::Counted));
    TRY_LET(const auto active, active_test(connection, scope, route, kind));
    // Going on with an active test needs just its id, so a missing definition is an error only
    // when there is no such test.
    if (!record) {
        if (active) return Json{{"activeId", active}, {"utc", utc}};
        return std::unexpected(
            LibraryError::invalid("Подключитесь к сети, чтобы загрузить учебный прогресс и тесты этой колоды."));
    }
    bool interrupted = false;
    if (!active) {
        // Tells why no test is active. Either the server answered a create for this route and kind
        // with a stale definition, or the newest server record of the two was ended by a route
        // update. Just the newest record is looked at, so an interruption followed by a later test
        // no longer counts. With no record, or one without a reason, the comparison is null and
        // coalesce makes it 0.
        TRY_LET(const auto stale,
                connection.first_integer(
                    "SELECT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=?1 AND o.entity_kind='test_session' "
                    "AND o.action='create' AND o.sync_retired=0 AND json_extract(o.payload,'$.routeId')=?3 "
                    "AND json_extract(o.payload,'$.assessmentKind')=?4 "
                    "AND json_extract(o.sync_receipt,'$.code')='stale_learning_definition') "
                    "OR coalesce((SELECT json_extract(entry,'$.data.interruptedReason')='learning_route_updated' "
                    "FROM local_learning_read_records WHERE scope=?1 AND deck_id=?2 AND kind='test_session' "
                    "AND json_extract(entry,'$.data.routeId')=?3 AND json_extract(entry,'$.data.kind')=?4 "
                    "ORDER BY json_extract(entry,'$.data.startedAt') DESC,id DESC LIMIT 1),0)",
                    scope, record->deck, route, kind));
        interrupted = stale == 1;
    }
    return Json{{"deckId", record->deck},
                {"definition", record->entry["data"][part]},
                {"activeId", active},
                {"utc", utc},
                {"interrupted", interrupted}};
}

Result<Json> test_state(sql::Connection& connection, std::int64_t scope, const std::string& id, std::int64_t utc) {
    static const std::string work_statement =
        "SELECT deck_id,revision,test,server_base_revision FROM local_learning_test_work "
        "WHERE scope=?1 AND id=?2 AND deck_id IN (" +
        learning_decks + ")";
    TRY_LET(auto record, server_record(connection, scope, "test_session", id));
    TRY_LET(const Json problem, refusal_code(connection, scope, "test_session", id));
    // Comes before the local work, which may still say "active" after the server has ended the
    // test. The answer then has the server's entry and no `state` or `workRevision`.
    if (record && record->entry["data"]["interruptedReason"].text() == "learning_route_updated") {
        return Json{{"deckId", record->deck}, {"entry", record->entry}, {"utc", utc}};
    }

    Json answer{{"utc", utc}, {"problem", problem}};
    std::string deck;
    TRY_LET(const auto work, connection.row<std::string, std::int64_t, std::string, std::optional<std::int64_t>>(
                                 work_statement, scope, id));
    if (work) {
        const auto& [work_deck, revision, text, server_revision] = *work;
        deck = work_deck;
        TRY_LET(const bool covered, selection_covers_work(connection, scope, deck, "test", text));
        if (!covered) return std::unexpected(LibraryError::Forbidden);
        TRY_LET(Json test, Json::parse(text));
        TRY(show_test(connection, scope, id, test));
        answer.set("workRevision", revision);
        answer.set("state", std::move(test));
        answer.set("serverRevision", server_revision);
    } else if (record) {
        deck = record->deck;
        // A copy, which goes back into the entry once show_test is done with it, so that a status
        // changed to "abandoned" reaches the answer.
        Json data = record->entry["data"];
        TRY(show_test(connection, scope, id, data));
        record->entry.set("data", std::move(data));
        // There is no local work, so its revision is given as 0, and the test comes under `entry`
        // instead of `state`.
        answer.set("workRevision", 0);
        // Has to be read before the entry is moved into the answer.
        answer.set("serverRevision", record->entry["revision"]);
        answer.set("entry", std::move(record->entry));
    } else {
        return std::unexpected(LibraryError::Missing);
    }
    TRY_LET(std::string timezone, deck_timezone(connection, scope, deck));
    answer.set("deckId", std::move(deck));
    answer.set("timezone", std::move(timezone));
    return answer;
}

}  // namespace library::learning
