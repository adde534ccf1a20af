/*
 * Takes a learning command to the function that answers it, and gives every answer as JSON. Runner
 * is the visitor that run applies to the request; it first settles in which scope study happens
 * and whether carried-over work from the installation profile is to be resumed. Only when there is
 * none does the ordinary state or entry function answer. The file also works out which decks need
 * their learning imported and what a deck still waits for from a synchronisation.
 */
#include "library/installation.h"
#include "library/installation_history.h"
#include "library/learning/internal.h"
#include "library/null_after.h"
#include "library/sync/records.h"

namespace library::learning {
namespace {

// While an account has no copy of the introduction deck of its own, the deck is studied in the installation profile.
// None: the command stays in its scope.
Result<std::optional<std::int64_t>> installer_study_scope(sql::Connection& connection, std::int64_t scope,
                                                          const std::optional<std::string>& route) {
    // A fallback that is the current scope needs no move, so callers see a value only when the
    // scope really changes.
    TRY_LET(const auto fallback, installation::onboarding_fallback(connection, scope));
    if (!fallback || fallback->scope == scope) return std::nullopt;
    if (route) {
        // A route must belong to the introduction deck inside the fallback scope; study of any
        // other route stays where it is.
        TRY_LET(const auto known, connection.first_integer(
                                      "SELECT EXISTS(SELECT 1 FROM local_routes WHERE scope=? AND id=? AND deck_id=?)",
                                      fallback->scope, *route, installer_deck_id));
        if (known != 1) return std::nullopt;
    }
    return fallback->scope;
}

// Carried-over work that is being continued isn't sent before the learner has left it.
Result<Json> leave(sql::Connection& connection, std::int64_t scope, std::string_view kind) {
    // Releasing the work and queueing it share one transaction. If queueing fails, the commit
    // isn't reached, so work isn't recorded as released without having been queued.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const bool released, installation_history::release_learning(connection, scope, kind));
    if (released) {
        // Any kind other than "study_run" is queued as a test.
        TRY(kind == "study_run" ? installation_history::enqueue_runs(transaction, scope)
                                : installation_history::enqueue_tests(transaction, scope));
    }
    TRY(transaction.commit());
    return released;
}

// Lives for one std::visit and only borrows the connection and context. std::visit needs an
// overload for every alternative of the request, so a new kind of command doesn't compile until it
// is handled here.
struct Runner {
    sql::Connection& connection;
    std::int64_t scope;
    const Context& context;

    Result<Json> operator()(const PendingDecks& request) const {
        return pending_decks(connection, scope, request.first);
    }
    Result<Json> operator()(const Awaited& request) const { return awaited(connection, scope, request); }
    Result<Json> operator()(const BootstrapState& request) const {
        return bootstrap_state(connection, scope, request.id);
    }
    // There is no value to return, so null_after makes success a null answer and passes a failure
    // on.
    Result<Json> operator()(const ResetBootstrap& request) const {
        return null_after(reset_bootstrap(connection, scope, request.id));
    }
    Result<Json> operator()(const Stage& request) const { return null_after(stage(connection, scope, request)); }

    Result<Json> operator()(const TestState& request) const {
        TRY_LET(auto resumed, installation_history::resume_test(connection, scope, request.id, context.current_time));
        if (!resumed) return test_state(connection, scope, request.id, context.current_time);
        // Held work isn't sent until TestLeave releases it. A context that can't edit sees the
        // resumed test but holds nothing.
        if (context.can_edit) {
            TRY(installation_history::hold_learning(connection, scope, "test_session", request.id));
        }
        return std::move(*resumed);
    }
    Result<Json> operator()(const TestStart& request) const {
        return test_start(connection, scope, request.route, request.kind, context.current_time);
    }
    Result<Json> operator()(const CommitTest& request) const {
        if (!context.can_edit) return std::unexpected(LibraryError::Forbidden);
        return commit_test(connection, scope, request.operation, request.change);
    }

    Result<Json> operator()(const StudyState& request) const {
        TRY_LET(const auto moved, installer_study_scope(connection, scope, request.route));
        // Resuming, reading and holding must use the same scope, or the run would be looked up in
        // one profile and held in another.
        const std::int64_t home = moved.value_or(scope);
        TRY_LET(auto resumed,
                installation_history::resume_study(connection, home, request.route, context.current_time));
        if (!resumed) return study_state(connection, home, request.route, context.current_time);
        if (context.can_edit) {
            // The request names only a route, so the id of the run comes from the resumed answer.
            TRY(installation_history::hold_learning(connection, home, "study_run", (*resumed)["state"]["id"].text()));
        }
        return std::move(*resumed);
    }
    Result<Json> operator()(const StudyEntry& request) const {
        std::int64_t home = scope;
        // Only the introduction deck can move. No route is known yet, so the check of the route is
        // skipped.
        if (request.deck == installer_deck_id) {
            TRY_LET(const auto moved, installer_study_scope(connection, scope, std::nullopt));
            home = moved.value_or(scope);
        }
        TRY_LET(const auto resumed, installation_history::resume_study_route(connection, home, request.deck));
        if (resumed) return Json(*resumed);
        return study_entry(connection, home, request.deck);
    }
    Result<Json> operator()(const CommitStudy& request) const {
        const Json& payload = request.change["payload"];
        std::optional<std::int64_t> moved;
        // The same move as in StudyState, so that answers are written to the profile from which
        // the run was read.
        if (payload["deckId"].text() == installer_deck_id && payload["routeId"].is_string()) {
            TRY_LET(moved, installer_study_scope(connection, scope, *payload["routeId"].string()));
        }
        // A moved command is accepted without can_edit, because it writes to the installation
        // profile and not to the account's scope. CommitTest has no such exception.
        if (!context.can_edit && !moved) return std::unexpected(LibraryError::Forbidden);
        return commit_study(connection, moved.value_or(scope), request.operation, request.change);
    }

    Result<Json> operator()(const StudyLeave&) const { return leave(connection, scope, "study_run"); }
    Result<Json> operator()(const TestLeave&) const { return leave(connection, scope, "test_session"); }
    Result<Json> operator()(const Statistics&) const { return statistics(connection, scope); }
};

}  // namespace

// Lists up to 12 decks whose learning is missing or behind, never imported ones before those with
// the lowest position. With a watermark of 40, a deck covered to 37 is listed and one at 40 isn't,
// unless its review data is outdated or an unsettled rating waits for it. The deck in first moves
// to the front, but isn't added if it has nothing pending. A missing review row needs its own
// condition, since comparing versions with NULL selects nothing.
Result<Json> pending_decks(sql::Connection& connection, std::int64_t scope, const std::optional<std::string>& first) {
    static const std::string decks_of_unknown_ratings =
        "SELECT json_extract(o.payload,'$.deckId') FROM local_outbox o WHERE o.scope=?1 AND " AWAITS_DECK_LEARNING
        " AND " UNSETTLED("");
    static const std::string statement =
        "SELECT json_quote(ready.deck_id) FROM (" + ready_decks + " UNION " + decks_of_unknown_ratings +
        ") ready LEFT JOIN local_learning_coverage c ON c.scope=?1 AND c.deck_id=ready.deck_id "
        "LEFT JOIN local_review_coverage r ON r.scope=?1 AND r.deck_id=ready.deck_id "
        "LEFT JOIN local_review_watermark rw ON rw.scope=?1 "
        "WHERE c.position IS NULL "
        "OR c.position < coalesce((SELECT position FROM local_learning_watermark WHERE scope=?1),0) "
        "OR c.position < coalesce(rw.position,0) OR (rw.scope IS NOT NULL AND r.deck_id IS NULL) "
        "OR (rw.algorithm IS NOT NULL AND (r.algorithm!=rw.algorithm OR r.parameters!=rw.parameters)) "
        "OR r.eligibility < rw.eligibility "
        "OR ready.deck_id IN (" +
        decks_of_unknown_ratings + ") ORDER BY ready.deck_id IS NOT ?2,coalesce(c.position,-1),ready.deck_id LIMIT 12";
    // json_quote makes each id a JSON string, which lets the rows be read as Json directly.
    TRY_LET(auto decks, connection.rows<Json>(statement, scope, first));
    return Json(std::move(decks));
}

// Looks for decks without learning first, then for edits of the one requested deck. Decks on their
// way count even before their download is complete, and so do decks known to the server that the
// catalog doesn't list yet.
Result<Json> awaited(sql::Connection& connection, std::int64_t scope, const Awaited& request) {
    // The list of decks, which has them downloaded, is read after the decks themselves.
    TRY_LET(const auto missing,
            connection.first_integer(
                "SELECT EXISTS(SELECT 1 FROM (SELECT d.deck_id FROM local_deck_downloads d "
                "JOIN local_library_catalog_visible c USING(scope,deck_id) WHERE d.scope=?1 "
                "AND d.state IN ('ready','stale','queued','checking') "
                "AND json_extract(c.metadata,'$.type') IN ('workspace','market') "
                "UNION ALL SELECT d.id FROM local_decks d JOIN local_server_shadows s "
                "ON s.scope=d.scope AND s.entity_kind='deck' AND s.entity_id=d.id WHERE d.scope=?1 "
                "AND NOT EXISTS(SELECT 1 FROM local_library_catalog c WHERE c.scope=d.scope AND c.deck_id=d.id) "
                "AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=d.scope AND e.deck_id=d.id) "
                "AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.id) "
                "AND NOT EXISTS(SELECT 1 FROM local_download_only o "
                "WHERE o.scope=d.scope AND o.kind='deck' AND o.entity_id=d.id)) coming "
                "WHERE (?2 IS NULL OR deck_id=?2) AND NOT EXISTS(SELECT 1 FROM local_review_read_coverage r "
                "WHERE r.scope=?1 AND r.deck_id=coming.deck_id))",
                scope, request.deck));
    // A missing download hides any edits, and without a deck in the request it is the only thing
    // reported.
    if (missing == 1) return Json("download");
    if (!request.deck) return Json();

    // Of an edited card a review asks nothing until the server has it, whatever was edited.
    static const std::string statement =
        sync::with_blocked_work("(sync_receipt IS NOT NULL OR last_sync_problem IS NOT NULL)") +
        " SELECT min(o.sequence IN (SELECT sequence FROM blocked)) FROM local_outbox o "
        "WHERE o.scope=?1 AND o.sync_retired=0 "
        "AND CASE o.entity_kind WHEN 'card' THEN ?3 OR json_extract(o.payload,'$.learningChanged')=1 "
        "WHEN 'route' THEN json_extract(o.payload,'$.learningChanged')=1 "
        "WHEN 'test_session' THEN o.action='result_route' "
        "WHEN 'deck' THEN o.action IN ('create','membership') END "
        "AND (o.entity_id=?2 OR json_extract(o.payload,'$.deckId')=?2 "
        "OR o.entity_id IN (SELECT id FROM local_cards WHERE scope=?1 AND deck_id=?2 "
        "UNION ALL SELECT card_id FROM local_card_refs WHERE scope=?1 AND deck_id=?2 "
        "UNION ALL SELECT id FROM local_routes WHERE scope=?1 AND deck_id=?2)) "
        "AND (json_extract(o.sync_receipt,'$.revision')>coalesce((SELECT position "
        "FROM local_learning_read_coverage WHERE scope=?1 AND deck_id=?2),-1) OR " IS_UNSETTLED ")";
    // An applied edit still counts until the read coverage reaches its revision: revision 52 waits
    // at coverage 50 and no longer at 52. Without coverage the -1 makes any revision count. Entity
    // kinds that the CASE doesn't name give NULL and drop out.
    TRY_LET(const auto held_back, connection.first_integer(statement, scope, *request.deck, request.review));
    // min() over no rows is NULL, so nothing is awaited. Otherwise it is 1 only if every matching
    // operation is blocked: one blocked and one still on its way give 0, hence "edits", because a
    // synchronisation can still bring something.
    if (!held_back) return Json();
    return Json(*held_back == 1 ? "refused" : "edits");
}

// The scope given here is the account's; the study overloads may replace it with the installation
// profile for a single command.
Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context, const Command& command) {
    return std::visit(Runner{connection, scope, context}, command.request);
}

}  // namespace library::learning
