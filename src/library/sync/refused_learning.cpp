#include "library/sync/refused_learning.h"

#include <chrono>
#include <optional>
#include <string>

#include "library/archive.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"

namespace library::sync {

namespace {

struct Kind {
    const char* entity;
    const char* work;
    const char* history;
    const char* state;
};
constexpr Kind kinds[] = {
    {"study_run", "local_learning_study_work", "local_installation_study_history", "run"},
    {"test_session", "local_learning_test_work", "local_installation_test_history", "test"},
};

struct Refused {
    std::string id;
    std::string deck;
    std::string route;
    Json state;
    Json commands;
    bool overtaken = false;  // another device went on with it
    bool known = false;      // the server has its beginning, or may have it: an answer is still awaited
};

// The server keeps the beginning as it is, so what follows is another run, with parts of its own.
void renew(Refused& work, std::int64_t now) {
    const auto renewed = [&](Json& list, Json& current) {
        if (!list.items()) return;
        for (Json& part : *list.items()) {
            const std::string id = archive::id_at(now);
            if (part["id"] == current) current = id;
            part.set("id", id);
        }
    };
    work.id = archive::id_at(now);
    work.state.set("id", work.id);
    Json current_item = work.state["currentItemId"];
    Json current_attempt = work.state["currentAttemptId"];
    for (const char* list : {"items", "attempts"}) {
        Json parts = work.state[list];
        if (!parts.items()) continue;
        renewed(parts, current_item);
        for (Json& part : *parts.items()) {
            Json attempts = part["attempts"];
            if (!attempts.items()) continue;
            renewed(attempts, current_attempt);
            part.set("attempts", std::move(attempts));
        }
        work.state.set(list, std::move(parts));
    }
    if (work.state.contains("currentItemId")) {
        work.state.set("currentItemId", current_item);
        work.state.set("currentAttemptId", current_attempt);
    }
}

// With a card: all unsent work that names it.
Result<std::vector<Refused>> refused_work(sql::Connection& connection, std::int64_t scope, const Kind& kind,
                                          const std::optional<std::string>& card) {
    return connection.rows<Refused>(
        "WITH refused(id,code) AS (SELECT entity_id,min(json_extract(sync_receipt,'$.code')) FROM local_outbox"
        " WHERE scope=?1 AND +entity_kind=?2 AND action!='import' AND " UNSETTLED(
            "") " AND (?3 IS NOT NULL OR json_extract(sync_receipt,'$.status') IN ('conflict','rejected'))"
                " AND json_type(payload,'$.programParticipationId') IS NOT 'text' GROUP BY entity_id)"
                " SELECT w.id,w.deck_id,w.route_id,w." +
            std::string(kind.state) +
            ",(SELECT json_group_array(json_object('id',operation_id,'action',action,'payload',json(payload))) FROM ("
            "SELECT operation_id,action,payload FROM local_outbox o WHERE o.scope=w.scope AND o.entity_kind=?2"
            " AND o.entity_id=w.id ORDER BY o.sequence)),"
            "coalesce(r.code='active_attempt_changed',0),"
            "(SELECT coalesce(max(json_extract(o.sync_receipt,'$.status')='applied'),0) OR max(o.action='create')=0"
            " OR max(o.frozen_envelope IS NOT NULL AND o.sync_receipt IS NULL)"
            // It had the beginning, and forgot so.
            " OR coalesce(max(json_extract(o.sync_receipt,'$.code') IN ('already_exists','operation_window_expired')),0)"
            " FROM local_outbox o WHERE o.scope=w.scope AND o.entity_kind=?2 AND o.entity_id=w.id)"
            " FROM refused r JOIN " +
            kind.work +
            " w ON w.scope=?1 AND w.id=r.id"
            " WHERE CASE WHEN ?3 IS NOT NULL THEN instr(w." +
            kind.state +
            ",?3) ELSE r.code IN ('stale_learning_definition','learning_route_updated','active_attempt_changed')"
            // Without further steps the server has all of it.
            " OR r.code='already_exists' AND EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=?1"
            " AND o.entity_kind=?2 AND o.entity_id=r.id AND o.sync_receipt IS NULL AND " UNSETTLED("o.") ") END",
        scope, kind.entity, card);
}

Result<void> carry(sql::Transaction& transaction, std::int64_t scope, const Kind& kind, std::int64_t now,
                   const std::optional<std::string>& card = {}) {
    TRY_LET(auto refused, refused_work(transaction.connection(), scope, kind, card));
    for (Refused& work : refused) {
        TRY_LET(const auto queued, unsettled_work(transaction.connection(), scope, kind.entity, work.id));
        TRY(retire(transaction, sequences(queued)));
        TRY(transaction->run(std::string("DELETE FROM ") + kind.work + " WHERE scope=? AND id=?", scope, work.id));
        if (work.known) {
            renew(work, now);
            // It ended there: here it must not begin anew.
            if (work.overtaken && work.state["status"].text() == "active") work.state.set("status", "abandoned");
            if (work.overtaken && work.state.contains("items") && work.state["completedAt"].is_null()) {
                work.state.set("completedAt", work.state["lastOpenedAt"]);
            }
        }
        TRY(transaction->run(std::string("INSERT OR REPLACE INTO ") + kind.history + "(scope,id,deck_id,route_id," +
                                 kind.state + ",commands) VALUES (?,?,?,?,?,?)",
                             scope, work.id, work.deck, work.route, work.state.dump(), work.commands.dump()));
    }
    return {};
}

}  // namespace

Result<void> carry_learning_of(sql::Transaction& transaction, std::int64_t scope, const std::string& card) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    for (const Kind& kind : kinds) {
        TRY(carry(transaction, scope, kind, std::chrono::floor<std::chrono::seconds>(now).count(), card));
    }
    return {};
}

Result<void> carry_refused_learning(sql::Transaction& transaction, std::int64_t scope, std::int64_t now) {
    for (const Kind& kind : kinds) {
        TRY(carry(transaction, scope, kind, now));
        // Without its work there is nothing left to send, and nothing that anybody could correct. A program's is still
        // there: the refusal tells the learner to begin anew.
        TRY(transaction->run(std::string("UPDATE local_outbox AS o SET sync_retired=1 WHERE scope=? AND +entity_kind=?"
                                         " AND action!='import' AND " UNSETTLED(
                                             "") " AND json_extract(sync_receipt,'$.code') IN ("
                                                 "'stale_learning_definition','learning_route_updated')"
                                                 " AND NOT EXISTS(SELECT 1 FROM ") +
                                 kind.work + " w WHERE w.scope=o.scope AND w.id=o.entity_id)",
                             scope, kind.entity));
    }
    return {};
}

}  // namespace library::sync
