/*
 * Builds the view of a program in layers. project() starts from the newest answer of the server or
 * else from the snapshot, puts a saved AI verdict over the route and adds the ready-made parts;
 * replay_pending() then feeds the unsettled rows of local_outbox, oldest first, to one Replay,
 * which changes the same view in place. Notes and recommendations come last. The order matters,
 * since each check of the replay reads what the layers and actions before it have set. view() is
 * the same with the materials loaded first.
 */
#include "library/program/projection.h"

#include <array>
#include <utility>

#include "library/downloads/program_materials.h"
#include "library/program/document.h"
#include "library/program/updates.h"
#include "library/sync/records.h"

namespace library::program {

namespace {

// Ready-made parts of the program, with which the learner goes on without a network: where they stand in the view, and
// under which name they come.
constexpr std::array<std::pair<std::string_view, std::string_view>, 5> prepared_parts = {{
    {"preparedDiagnostics", "diagnostics"},
    {"preparedStudies", "studies"},
    {"preparedNotes", "notes"},
    {"preparedFinal", "final"},
    {"preparedRestorations", "restorations"},
}};

// A part that the source lacks is set to null, so nothing of the previous cycle stays behind.
void prepare(Json& view, const Json& source) {
    for (const auto& [name, part] : prepared_parts) view.set(name, Json(source[part]));
}

// An action that waits for the server: what was asked, and what it did here.
struct Action {
    std::string name;
    Json payload;
    Json receipt;
};

// Replays one action after the other. The steps of an action come in the order in which they build on each other.
class Replay {
public:
    // Keeps a reference, so the view has to outlive the replay, and what one action changes is
    // what the next is checked against.
    explicit Replay(Json& view) : view_(view) {}

    // The reason why the action no longer fits the program, none when it was applied.
    Result<const char*> apply(const Action& action) {
        // A step that doesn't fit ends the action, but the steps before it stay in the view. The
        // caller therefore stops at the first reason and replays nothing on top. The reasons are
        // string literals, so the pointer needs no owner.
        const Json& payload = action.payload;
        const Json& receipt = action.receipt;
        if (const Json& route = receipt["openedCycle"]; !route.is_null()) {
            // The action must have been taken in the cycle that the view is in, and the cycle it
            // opened must still be the one prepared. Once open_cycle() has run, same_cycle()
            // compares with the new route.
            if (!same_cycle(payload) || payload["preparedCycleId"] != view_["preparedCycle"]["route"]["cycle"]["id"]) {
                return "program_cycle_definition_changed";
            }
            open_cycle(route);
        }
        if (const Json& test = receipt["openedDiagnostic"]; !test.is_null()) {
            if (!same_cycle(payload) || !same_module(payload) || !known_diagnostic(payload, test["id"])) {
                return "program_diagnostic_definition_changed";
            }
            TRY(apply_diagnostic(view_, payload, test));
        }
        if (receipt["startsFinalAi"] == Json(true)) view_.set("pendingFinalAi", true);
        if (const Json& test = receipt["openedFinal"]; !test.is_null()) {
            // The test is either the prepared one or already among the tests of the view, as when
            // the server has listed it meanwhile.
            if (!same_cycle(payload) ||
                (view_["preparedFinal"]["id"] != test["id"] && !find(view_["tests"], "id", test["id"]))) {
                return "program_final_definition_changed";
            }
            TRY(add_test(view_, test));
            if (payload["finalAi"]["enabled"] == Json(true) ||
                view_["route"]["final_assessment"]["ai"]["included"] == Json(true)) {
                view_.set("pendingFinalAi", true);
            }
        }
        if (action.name == "recommendation") {
            TRY(set(view_, {"pendingRecommendations", payload["itemId"].text()}, true));
        }
        if (const Json& review = receipt["review"]; !review.is_null()) {
            // The stored review replaces the whole checkpoint, so it may only do so while the view
            // still has the checkpoint that the action was about.
            if (!same_cycle(payload) || payload["checkpointId"] != view_["review"]["id"]) {
                return "program_review_changed";
            }
            view_.set("review", review);
        }
        // The check below reads notesStudy, which open_cycle() sets to null, so the prepared notes
        // have to be applied before it.
        TRY(apply_prepared_notes(view_));
        if (const Json& notes = receipt["notesStudy"]; !notes.is_null()) {
            if (!same_cycle(payload) || payload["routeId"] != view_["notesStudy"]["routeId"]) {
                return "program_notes_route_changed";
            }
            TRY(set(view_, {"notesStudy", "state"}, notes));
        }
        if (const Json& result = receipt["test"]; !result.is_null()) {
            // The result is kept beside the tests, under the id of the session. It needs a test in
            // the view that still has its snapshot.
            const Json* test = find(view_["tests"], "id", payload["sessionId"]);
            if (!same_cycle(payload) || !test || (*test)["data"]["snapshot"].is_null()) return "program_test_changed";
            TRY(set(view_, {"localTests", payload["sessionId"].text()}, result));
        }
        if (const Json& progress = receipt["projection"]; !progress.is_null()) {
            // Both the view and the stored projection have to be in the cycle of the action,
            // because advance() replaces the route as a whole.
            if (!same_cycle(payload) || progress["route"]["cycle"]["id"] != payload["cycleId"]) {
                return "program_cycle_changed";
            }
            TRY_LET(const char* problem, advance(payload, receipt, progress));
            if (problem) return problem;
        }
        // Waits until after the projection: advance() would replace a route changed any earlier.
        if (const Json& test = receipt["openedFinal"]; !test.is_null()) TRY(apply_final_test(view_, test));
        if (const std::string* card = receipt["learnedCard"].string()) {
            // The first time counts: a card learned at 10:00 and again at 10:05 keeps 10:00.
            if (view_["learnedCards"][*card].is_null()) TRY(set(view_, {"learnedCards", *card}, payload["at"]));
        }
        if (const Json& study = receipt["study"]; !study.is_null()) {
            // Compared with the study as advance() left it, which may be one that this very action
            // started.
            if (!same_cycle(payload) || payload["runId"] != view_["study"]["id"] || !same_module(payload)) {
                return "program_module_updated";
            }
            view_.set("study", study);
        }
        return nullptr;
    }

private:
    bool same_cycle(const Json& payload) const { return payload["cycleId"] == view_["route"]["cycle"]["id"]; }
    // An action with neither module nor version passes, as both sides are then nullopt. A version
    // that the route has since raised from 3 to 4 fails.
    bool same_module(const Json& payload) const {
        return module_version(view_["route"], payload["moduleId"]) == payload["moduleVersion"].integer();
    }
    // Prepared tests are matched by module and version first, then by id; a test already in the
    // view needs the id alone.
    bool known_diagnostic(const Json& payload, const Json& test) const {
        if (find(view_["tests"], "id", test)) return true;
        const Json* prepared = prepared_test(view_, payload);
        return prepared && (*prepared)["id"] == test;
    }

    void open_cycle(const Json& route) {
        view_.set("route", route);
        // Takes a copy, since prepare() writes to the view that the source is part of. It has to
        // run before preparedCycle is cleared in the next line.
        prepare(view_, Json(view_["preparedCycle"]));
        for (const char* part : {"study", "tests", "review", "notesStudy", "preparedCycle"}) view_.set(part, nullptr);
    }

    // The way through the program that the device worked out itself.
    Result<const char*> advance(const Json& payload, const Json& receipt, const Json& progress) {
        view_.set("route", progress["route"]);
        // The route has just been replaced, so the diagnostic that apply() entered before is
        // entered once more into the new one.
        if (!receipt["openedDiagnostic"].is_null()) {
            TRY(apply_diagnostic(view_, payload, receipt["openedDiagnostic"]));
        }
        TRY(apply_prepared_notes(view_));
        if (const Json& study = progress["startedStudy"]; !study.is_null()) view_.set("study", study);
        if (const Json& study = progress["continuedStudy"]; !study.is_null()) {
            // A continued study must be the one in the view, whereas a started one replaces
            // whatever is there.
            if (study["id"] != view_["study"]["id"]) return "program_study_definition_changed";
            view_.set("study", study);
        }
        // Present and null: the review is over.
        if (const Json* checkpoint = progress.find("checkpoint")) view_.set("review", *checkpoint);
        return nullptr;
    }

    Json& view_;
};

// What the server answered to the newest action that it applied to this very material, and the action's place in the
// queue. It tells more than the snapshot, which may be older.
struct Applied {
    std::int64_t sequence = 0;
    Json program;
};

// The checksum was stored by commit(). After a new version of the material is downloaded, older
// answers no longer match, and project() falls back to the snapshot.
Result<std::optional<Applied>> newest_applied(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                              const std::string& checksum) {
    return connection.row<Applied>("SELECT sequence,json_extract(sync_receipt,'$.program') FROM local_outbox"
                                   " WHERE scope=? AND entity_kind='program_learning' AND entity_id=?"
                                   " AND sync_retired=0 AND json_extract(receipt,'$.checksum')=?"
                                   " AND json_extract(sync_receipt,'$.status')='applied'"
                                   " ORDER BY sequence DESC LIMIT 1",
                                   scope, id, checksum);
}

// The fields stand in the order of the columns that replay_pending() selects; refusal takes
// sync_receipt, and held_back the CASE expression.
struct Queued {
    std::int64_t sequence = 0;
    std::string action;
    Json payload;
    Json receipt;
    Json refusal;
    std::optional<std::string> held_back;
};

// Stops at the first action that can't be replayed. With 7, 8 and 9 queued and 8 refused, 7 is
// applied, pending is 1, workRevision is 8 and 9 isn't looked at. If 8 is merely held back,
// pending is 2. An empty queue gives 0, 0 and a null problem.
Result<void> replay_pending(sql::Connection& connection, std::int64_t scope, const std::string& id, Json& view) {
    std::int64_t pending = 0;
    std::int64_t revision = 0;
    Json problem;
    Replay replay(view);
    TRY_LET(const auto queue,
            connection.rows<Queued>(
                "SELECT sequence,action,payload,receipt,sync_receipt,"
                // The access is back, and the action only hasn't been sent yet.
                "CASE WHEN last_sync_problem='program_access_changed' AND EXISTS("
                "SELECT 1 FROM local_program_catalog c WHERE c.scope=o.scope AND c.participation_id=o.entity_id"
                " AND json_extract(c.summary,'$.access.allowed')=1) THEN NULL ELSE last_sync_problem END"
                " FROM local_outbox o"
                " WHERE scope=? AND entity_kind='program_learning' AND entity_id=? AND " IS_UNSETTLED
                " ORDER BY sequence",
                scope, id));
    for (const Queued& next : queue) {
        revision = next.sequence;
        if (!next.refusal.is_null()) {
            if (next.refusal["code"].is_string()) problem = next.refusal["code"];
            break;
        }
        // Counted and flagged before the tests below, so an action that is held back or no longer
        // fits still shows as pending.
        ++pending;
        if (next.action == "retry_final_ai") view.set("pendingFinalAiRetry", true);
        // Which one that is only the server knows.
        if ((next.action == "start_cycle" || next.action == "repeat_cycle") && next.receipt["openedCycle"].is_null()) {
            view.set("pendingCycle", true);
        }
        if (next.held_back) {
            problem = *next.held_back;
            break;
        }
        TRY_LET(const char* reason, replay.apply({next.action, next.payload, next.receipt}));
        if (reason) {
            problem = reason;
            break;
        }
    }
    view.set("pending", pending);
    view.set("workRevision", revision);
    view.set("problem", std::move(problem));
    return {};
}

}  // namespace

Result<Json> project(sql::Connection& connection, std::int64_t scope, const std::string& id,
                     const Materials& materials) {
    const Json& snapshot = materials.snapshot;
    Json view = Json::object();
    std::int64_t sequence = 0;
    TRY_LET(auto applied, newest_applied(connection, scope, id, materials.checksum));
    // An applied answer replaces all six parts of the snapshot at once; the two are never mixed.
    // Sequence 0 stands for the snapshot.
    if (applied) {
        view = std::move(applied->program);
        sequence = applied->sequence;
    } else {
        for (const char* part : {"route", "study", "tests", "review", "reviewQueue", "notesStudy"}) {
            view.set(part, snapshot[part]);
        }
    }

    // Names the server state under the view. A verdict saved at sequence 12 is ignored once 15 has
    // been applied or the checksum has changed, because its route was worked out from the older
    // state.
    const Json baseline{{"checksum", materials.checksum}, {"sequence", sequence}};
    if (snapshot["aiFinal"]["baseline"] == baseline) view.set("route", snapshot["aiFinal"]["route"]);
    view.set("aiBaseline", baseline);

    const Json& next = snapshot["preparedCycle"];
    // The server may already have moved on to the cycle that the snapshot only has as prepared;
    // its ready-made parts are then the right ones. Without the null test, a missing route and a
    // missing prepared cycle would count as equal.
    const bool in_next = !view["route"].is_null() && view["route"]["cycle"]["id"] == next["route"]["cycle"]["id"];
    view.set("preparedCycle", next);
    prepare(view, in_next ? next : snapshot["preparedLearning"]);

    // Needs the prepared parts in place, since the replay checks opened tests and cycles against
    // them.
    TRY(replay_pending(connection, scope, id, view));

    // The replay does this once per action; here it also covers a queue with nothing to replay.
    TRY(apply_prepared_notes(view));
    TRY(apply_recommendation(view, snapshot["aiRecommendation"]));
    if (const Json::Object* recommendations = snapshot["aiRecommendations"].members()) {
        for (const auto& [item, recommendation] : *recommendations) TRY(apply_recommendation(view, recommendation));
    }
    TRY_LET(auto unavailable, downloads::program_unavailable_decks(connection, scope, id));
    view.set("unavailableDeckIds", Json::array(std::move(unavailable)));
    view.set("moduleBindings", snapshot["bindings"]["modules"]);
    view.set("notesDeckId", snapshot["bindings"]["notesDeckId"]);
    return view;
}

// Refuses a program that is being downloaded anew. A caller that accepts one loads the materials
// itself and calls project().
Result<Json> view(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    TRY_LET(const Materials materials, downloaded(connection, scope, id));
    return project(connection, scope, id, materials);
}

}  // namespace library::program
