/*
 * Answers one review command against the database and hands back JSON. `run` passes the command to
 * the `Runner` overload for its kind, and these share one connection, scope and context. Reading a
 * queue selects and enriches its items and finds or begins the session stored under the query's
 * key. An answer is prepared by selecting its single item again, so that a question which has left
 * the queue is noticed, and finishing deletes the session row. Errors of any step end the command
 * and go back to the caller.
 */
#include "base/identifier.h"
#include "library/installation.h"
#include "library/review/internal.h"

namespace library::review {
namespace {

// "scheduled" or "extra", whichever queue of this deck, route and card was answered last; null without a session.
Result<Json> resume_mode(sql::Connection& connection, std::int64_t scope, const Query& query) {
    Query other = query;
    other.include_all = !query.include_all;
    // The answer with the highest outbox sequence decides: if one session's last answer has
    // sequence 9 and the other's 12, the second wins. SQLite sorts nulls last when descending, so
    // a session without answers loses to one that has some. If neither has answers, the lower
    // session key is taken.
    TRY_LET(const auto extra,
            connection.first_integer(
                // Only two sessions need comparing, which for one without answers reads through all of them.
                "SELECT json_extract(s.session_key,'$[3]') FROM (SELECT *,count(*) OVER () sessions "
                "FROM local_review_sessions WHERE scope=?1 AND session_key IN (?2,?3)) s "
                "ORDER BY CASE WHEN s.sessions>1 THEN (SELECT max(o.sequence) FROM local_outbox o "
                "WHERE o.scope=s.scope AND o.entity_kind='review_event' "
                "AND json_extract(o.payload,'$.sessionId')=s.session_id) END DESC, s.session_key LIMIT 1",
                scope, query.key(), other.key()));
    if (!extra) return Json();
    return Json(*extra ? "extra" : "scheduled");
}

struct Runner {
    sql::Connection& connection;
    std::int64_t scope;
    const Context& context;

    Result<Json> operator()(const Queue& request) const {
        const Query& query = request.query;
        // The empty last argument asks for the whole queue rather than one item.
        TRY_LET(const Items items, select(connection, scope, query, {}));
        TRY_LET(Json enriched, enrich(connection, scope, items));
        std::optional<std::string> cycle;
        // The cycle is part of a program's session key but is known only from the selected items.
        // They all carry the same one, so the first is enough. With an empty queue or a null cycle
        // the key is made without it.
        if (query.program_participation_id && !items.empty()) {
            TRY_LET(const Json first, Json::parse(items.front()));
            if (first["programQueueCycleId"].is_string()) cycle = first["programQueueCycleId"].text();
        }
        const std::string key = query.key(cycle);
        TRY_LET(const bool local_only, installation::owns_scope(connection, scope));
        TRY_LET(auto session_id, session(connection, scope, key));
        // Only the installation profile begins a session here, and only if the caller wants it
        // remembered, none is stored and there is something to review. For an account the session
        // stays null until a row exists.
        if (local_only && request.remember && !session_id && !items.empty()) {
            session_id = new_operation_id();
            TRY(connection.run("INSERT INTO local_review_sessions VALUES (?,?,?)", scope, key, *session_id));
        }
        // Has to come after the insert above, because `resume_mode` reads the same table and
        // should count a session that was just begun.
        Json mode;
        if (!query.program_participation_id) {
            TRY_LET(mode, resume_mode(connection, scope, query));
        } else if (session_id) {
            mode = "scheduled";
        }
        return Json{{"items", std::move(enriched)},
                    {"localOnly", local_only},
                    {"resumeMode", std::move(mode)},
                    {"sessionId", session_id},
                    {"utc", context.current_time}};
    }

    Result<Json> operator()(const Statistics&) const {
        TRY_LET(const bool local_only, installation::owns_scope(connection, scope));
        if (local_only) {
            TRY_LET(Json cards, ratings(connection, scope));
            return Json{{"cards", std::move(cards)}, {"utc", context.current_time}};
        }
        TRY_LET(Json answer, account_statistics(connection, scope));
        answer.set("utc", context.current_time);
        return answer;
    }

    Result<Json> operator()(const AnswerBasis& request) const {
        // A repeated operation gets what it saved the first time. This is looked up before
        // selecting, since the item may have left the queue through that very answer and would
        // then end in a conflict.
        TRY_LET(auto earlier, saved(connection, scope, request.query, request.operation));
        if (earlier) return Json{{"saved", std::move(*earlier)}};

        TRY_LET(const Items items, select(connection, scope, request.query, request.id));
        if (items.empty()) return std::unexpected(LibraryError::Conflict);
        // SQLite keeps the last number given out in `sqlite_sequence`, so 41 there gives 42, and a
        // table without a row gives 1. The number holds only until something else is added to the
        // outbox.
        TRY_LET(const auto next_sequence,
                connection.first_integer(
                    "SELECT coalesce((SELECT seq FROM sqlite_sequence WHERE name='local_outbox'),0)+1"));
        TRY_LET(Json item, last_enriched(connection, scope, items));
        TRY_LET(const bool local_only, installation::owns_scope(connection, scope));
        // An account scope takes its device id from `context.account`, so this check must stay
        // ahead of the dereference below.
        if (!local_only && !context.account) return std::unexpected(LibraryError::Forbidden);
        return Json{{"deviceId", local_only ? context.workspace_id : context.account->device_id},
                    {"deviceSequence", next_sequence},
                    {"item", std::move(item)},
                    {"localOnly", local_only},
                    {"utc", context.current_time}};
    }

    Result<Json> operator()(const Commit& request) const { return commit(connection, scope, context, request); }

    Result<Json> operator()(const Finish& request) const {
        const Query& query = request.query;
        TRY(query.validate());
        if (query.program_participation_id) {
            // Whatever cycle of the program the session was begun in.
            TRY(connection.run("DELETE FROM local_review_sessions WHERE scope=? "
                               "AND json_extract(session_key,'$[4]')=? AND session_id=?",
                               scope, *query.program_participation_id, request.session));
        } else {
            // The session id is compared as well as the key, so finishing an old session leaves a
            // newer one under the same key alone. Deleting no row still counts as success.
            TRY(connection.run("DELETE FROM local_review_sessions WHERE scope=? AND session_key=? AND session_id=?",
                               scope, query.key(), request.session));
        }
        return Json();
    }
};

}  // namespace

// `std::visit` needs an overload for each kind of request, so a new kind does not compile until
// `Runner` handles it.
Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context, const Command& command) {
    return std::visit(Runner{connection, scope, context}, command.request);
}

}  // namespace library::review
