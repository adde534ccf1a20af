/*
 * Takes study runs and tests out of the queue of single steps and keeps them as whole records in
 * the history tables. Both entry points go through the table of kinds, choose ids by SQL and give
 * them to carry, which reads the work with its steps, retires the queued rows, deletes the work
 * row and writes the history row. carry_refused_learning then lets move_to_own_decks split up what
 * belongs to a deleted route, including what carry has just kept. Last it retires refused steps
 * that no longer have a work row.
 */
#include "library/sync/refused_learning.h"

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "library/archive.h"
#include "library/sync/own_decks.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"

namespace library::sync {

namespace {

// What differs between runs and tests. The work, history and state names are spliced into the SQL
// text, so they must stay constants from this file; entity is bound as a parameter.
struct Kind {
    const char* entity;
    const char* work;
    const char* history;
    const char* state;
    Result<OnOwnDecks> (*on_own_decks)(sql::Connection&, std::int64_t scope, const Json& state);
};
// Both entry points loop over this table, so a further kind needs only a row here, provided that
// its tables have the same columns.
constexpr Kind kinds[] = {
    {"study_run", "local_learning_study_work", "local_installation_study_history", "run", run_on_own_decks},
    {"test_session", "local_learning_test_work", "local_installation_test_history", "test", test_on_own_decks},
};

// Filled by position from the SELECT in read_work, and by a braced list in move_to_own_decks that
// leaves both flags false. A change of the field order must be made in all three places.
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
    // Gives each part in the list a fresh id. The old id is compared with the current one before
    // it is overwritten; the other way round, the pointer to the current part would be lost.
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
    // Copies, so that the pointers can follow the renaming while the lists are being rewritten.
    // They go back into the state at the end.
    Json current_item = work.state["currentItemId"];
    Json current_attempt = work.state["currentAttemptId"];
    // Each list is copied out, changed and set again. For example, with item A holding attempt X,
    // currentItemId A and currentAttemptId X, A becomes A2 and X becomes X2 in the lists and in
    // both pointers alike. A state that lacks one of the lists passes over it.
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
    // A state without currentItemId gets neither pointer, so that renewing adds no fields to a
    // shape that has none.
    if (work.state.contains("currentItemId")) {
        work.state.set("currentItemId", current_item);
        work.state.set("currentAttemptId", current_attempt);
    }
}

// Over `local_outbox o`: an unsettled step of the kind ?2. A program's aren't carried: it takes no run as a whole.
#define OWN_STEP                                                                                                       \
    "o.scope=?1 AND +o.entity_kind=?2 AND o.action!='import'"                                                          \
    " AND json_type(o.payload,'$.programParticipationId') IS NOT 'text' AND " IS_UNSETTLED

// Groups the unsettled steps by run or test; max() over a condition asks whether it holds for at
// least one step. One of the four refusals is enough. An already_exists counts only together with
// a step that has no receipt: a create so refused plus an unanswered step is carried, the create
// alone is not.
Result<std::vector<std::string>> refused_work(sql::Connection& connection, std::int64_t scope, const Kind& kind) {
    return connection.rows<std::string>(
        "SELECT entity_id FROM local_outbox o WHERE " OWN_STEP " GROUP BY entity_id HAVING"
        " max(json_extract(sync_receipt,'$.code')"
        " IN ('stale_learning_definition','learning_route_updated','active_attempt_changed','deleted'))"
        // Without further steps the server has all of it.
        " OR max(json_extract(sync_receipt,'$.code')='already_exists') AND max(sync_receipt IS NULL)",
        scope, kind.entity);
}

// Looks for the card id as text anywhere in the state column, so the place where the state names
// it doesn't matter. Work without an unsettled step of its own isn't chosen.
Result<std::vector<std::string>> unsent_work_on(sql::Connection& connection, std::int64_t scope, const Kind& kind,
                                                const std::string& card) {
    return connection.rows<std::string>(std::string("SELECT id FROM ") + kind.work +
                                            " WHERE scope=?1 AND id IN (SELECT entity_id FROM local_outbox o"
                                            " WHERE " OWN_STEP ") AND instr(" +
                                            kind.state + ",?3)",
                                        scope, kind.entity, card);
}

#undef OWN_STEP

// Reads the work row together with all its queue rows, settled ones too. overtaken is true if one
// step got active_attempt_changed. known is true if no create is queued, if a step was applied, if
// one was sent and not answered, or if a code shows that the server had it. A create that was
// never frozen and has no receipt gives false; once frozen without an answer it gives true.
Result<std::optional<Refused>> read_work(sql::Connection& connection, std::int64_t scope, const Kind& kind,
                                         const std::string& id) {
    return connection.row<Refused>(
        std::string("WITH steps AS (SELECT operation_id,action,payload,sync_receipt,"
                    "json_extract(sync_receipt,'$.code') code,frozen_envelope IS NOT NULL sent FROM local_outbox"
                    " WHERE scope=?1 AND entity_kind=?2 AND entity_id=?3 ORDER BY sequence)"
                    " SELECT id,deck_id,route_id,") +
            kind.state +
            ",(SELECT json_group_array(json_object('id',operation_id,'action',action,'payload',json(payload)))"
            " FROM steps),"
            "EXISTS(SELECT 1 FROM steps WHERE code='active_attempt_changed'),"
            "NOT EXISTS(SELECT 1 FROM steps WHERE action='create') OR EXISTS(SELECT 1 FROM steps"
            " WHERE json_extract(sync_receipt,'$.status')='applied' OR (sent AND sync_receipt IS NULL)"
            // It had the beginning, and forgot so.
            " OR code IN ('already_exists','operation_window_expired')) FROM " +
            kind.work + " WHERE scope=?1 AND id=?3",
        scope, kind.entity, id);
}

// Replaces an existing row with the same key. Only the state and the commands are written:
// overtaken and known must have had their effect before this.
Result<void> keep_whole(sql::Transaction& transaction, std::int64_t scope, const Kind& kind, const Refused& work) {
    TRY(transaction->run(std::string("INSERT OR REPLACE INTO ") + kind.history + "(scope,id,deck_id,route_id," +
                             kind.state + ",commands) VALUES (?,?,?,?,?,?)",
                         scope, work.id, work.deck, work.route, work.state.dump(), work.commands.dump()));
    return {};
}

Result<void> carry(sql::Transaction& transaction, std::int64_t scope, const Kind& kind, std::int64_t now,
                   const std::vector<std::string>& ids) {
    for (const std::string& id : ids) {
        // Must come first, since the steps and the state are read from the very rows that are
        // retired and deleted below.
        TRY_LET(auto found, read_work(transaction.connection(), scope, kind, id));
        // Without a work row there is nothing to keep. The queued steps stay as they are, and
        // carry_refused_learning deals with the refused ones at its end.
        if (!found) continue;
        Refused& work = *found;
        // This and the deletion below need the old id, so both stand before renew, which changes
        // work.id.
        TRY_LET(const auto queued, unsettled_work(transaction.connection(), scope, kind.entity, work.id));
        TRY(retire(transaction, sequences(queued)));
        TRY(transaction->run(std::string("DELETE FROM ") + kind.work + " WHERE scope=? AND id=?", scope, work.id));
        // Work that the server can't have seen keeps its ids. Anything else gets new ones, so that
        // the whole doesn't clash with the beginning held there.
        if (work.known) {
            renew(work, now);
            // It ended there: here it must not begin anew.
            if (work.overtaken && work.state["status"].text() == "active") work.state.set("status", "abandoned");
            // Overtaken work with items and no completion time takes its last opening as the end:
            // lastOpenedAt 1700 gives completedAt 1700.
            if (work.overtaken && work.state.contains("items") && work.state["completedAt"].is_null()) {
                work.state.set("completedAt", work.state["lastOpenedAt"]);
            }
        }
        TRY(keep_whole(transaction, scope, kind, work));
    }
    return {};
}

// What is kept as a whole and can't go, or was refused, because the server has deleted its route.
Result<std::int64_t> move_to_own_decks(sql::Transaction& transaction, std::int64_t scope, const Kind& kind,
                                       std::int64_t now) {
    // Chooses history rows whose route has a shadow with the action deleted. The newest import
    // decides: with none the row is taken, as coalesce gives 1; refused as deleted or missing and
    // not retired, it is taken too; still without an answer, its code becomes '' and the row stays
    // where it is.
    TRY_LET(
        const auto stranded,
        transaction->rows<std::string, Json>(
            std::string("SELECT h.id,h.") + kind.state + " FROM " + kind.history +
                " h CROSS JOIN local_server_shadows s ON s.scope=h.scope AND s.entity_kind='route'"
                " AND s.entity_id=h.route_id WHERE h.scope=?1 AND json_extract(s.canonical_json,'$.action')='deleted'"
                " AND coalesce((SELECT o.sync_retired=0"
                " AND coalesce(json_extract(o.sync_receipt,'$.code'),'') IN ('deleted','missing')"
                " FROM local_outbox o WHERE o.scope=h.scope AND o.entity_kind=?2 AND o.entity_id=h.id"
                " AND o.action='import' ORDER BY o.sequence DESC LIMIT 1),1)",
            scope, kind.entity));
    std::int64_t incomplete = 0;
    for (const auto& [id, state] : stranded) {
        // The refused import has to be retired along with the row, or it would stay in the queue
        // for a record that is gone.
        TRY_LET(const auto refused, unsettled_work(transaction.connection(), scope, kind.entity, id));
        TRY(retire(transaction, sequences(refused)));
        TRY(transaction->run(std::string("DELETE FROM ") + kind.history + " WHERE scope=? AND id=?", scope, id));
        TRY_LET(auto moved, kind.on_own_decks(transaction.connection(), scope, state));
        // One stranded record may become several, one for each part. Each gets a fresh id and an
        // empty list of commands, since the old steps belong to the whole and not to a part.
        for (auto& [deck, route, part] : moved.parts) {
            const std::string part_id = archive::id_at(now);
            part.set("id", part_id);
            TRY(keep_whole(transaction, scope, kind, {part_id, deck, route, part, Json::array()}));
        }
        // Counts runs or tests, not answers: a record that lost three answers adds 1, just like
        // one that lost a single answer.
        incomplete += moved.complete ? 0 : 1;
    }
    return incomplete;
}

}  // namespace

// Has to run while the card is still there for the caller to delete. The clock is read once, so
// both kinds are carried with the same time; deleted routes aren't looked at here.
Result<void> carry_learning_of(sql::Transaction& transaction, std::int64_t scope, const std::string& card) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    for (const Kind& kind : kinds) {
        TRY_LET(const auto unsent, unsent_work_on(transaction.connection(), scope, kind, card));
        TRY(carry(transaction, scope, kind, std::chrono::floor<std::chrono::seconds>(now).count(), unsent));
    }
    return {};
}

Result<std::int64_t> carry_refused_learning(sql::Transaction& transaction, std::int64_t scope, std::int64_t now) {
    std::int64_t left_behind = 0;
    for (const Kind& kind : kinds) {
        // The order matters: carry fills the history table that move_to_own_decks reads next, so
        // work refused because of a deleted route is moved in the same call.
        TRY_LET(const auto refused, refused_work(transaction.connection(), scope, kind));
        TRY(carry(transaction, scope, kind, now, refused));
        TRY_LET(const std::int64_t incomplete, move_to_own_decks(transaction, scope, kind, now));
        left_behind += incomplete;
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
    return left_behind;
}

}  // namespace library::sync
