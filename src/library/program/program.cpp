#include "library/program/program.h"

#include "base/identifier.h"
#include "library/program/actions.h"
#include "library/program/checkpoint.h"
#include "library/program/document.h"
#include "library/program/projection.h"
#include "library/program/updates.h"
#include "library/review.h"
#include "library/workspace.h"

namespace library::program {

namespace {

// Whether the AI's verdict on the final test still belongs to the program that it was asked about. Compared by value:
// what passed through the page has 1 where the server wrote 1.0.
bool final_state_fits(const Json& view, const SaveFinalState& request) {
    const Json& route = request.result["route"];
    const Json* test = find(view["tests"], "id", request.result["sessionId"]);
    return same_value(view["aiBaseline"], request.baseline) &&
           same_value(view["route"]["final_assessment"], request.previous) && view["pending"] == Json(0) &&
           view["problem"].is_null() && route["cycle"]["id"] == view["route"]["cycle"]["id"] &&
           route["program"]["id"] == Json(request.id) && request.result["sessionId"].is_string() && test &&
           (*test)["data"]["kind"].text() == "program_final" &&
           route["final_assessment"]["test_status"].text() == "completed" && !same_value(route, view["route"]);
}

// Why the server refused what was last done here; nothing once the learner has gone on. The refused actions themselves
// are given up as soon as the program is here as it is now, and whoever took them has to hear of it.
Result<Json> refusal(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    TRY_LET(auto code,
            connection.first_text(
                "SELECT coalesce(json_extract(o.sync_receipt,'$.code'),'rejected') FROM local_outbox o WHERE o.scope=?1"
                " AND o.entity_kind='program_learning' AND o.entity_id=?2 AND o.sync_retired=1"
                " AND json_extract(o.sync_receipt,'$.status') IN ('conflict','rejected')"
                " AND NOT EXISTS(SELECT 1 FROM local_outbox n WHERE n.scope=o.scope"
                " AND n.entity_kind=o.entity_kind AND n.entity_id=o.entity_id AND n.sequence>o.sequence"
                " AND n.sync_retired=0"
                " AND coalesce(json_extract(n.sync_receipt,'$.status'),'') NOT IN ('conflict','rejected'))"
                " ORDER BY o.sequence DESC LIMIT 1",
                scope, id));
    return code ? Json(std::move(*code)) : Json();
}

struct Runner {
    sql::Connection& connection;
    std::int64_t scope;
    const Context& context;

    Result<Json> operator()(const Read& request) const {
        TRY_LET(Json program, view(connection, scope, request.id));
        TRY(reconcile_review(connection, scope, program));
        program.set("utc", context.current_time);
        TRY_LET(Json refused, refusal(connection, scope, request.id));
        program.set("refused", std::move(refused));
        return program;
    }

    // What the interface needs to foresee the next review: every question with the answers given to it.
    Result<Json> operator()(const ReviewContext& request) const {
        TRY_LET(const Materials materials, downloaded(connection, scope, request.id));
        Json items = materials.snapshot["reviewCandidates"];
        if (!items.is_array()) return Json();
        TRY_LET(const Json program, project(connection, scope, request.id, materials));
        Json members = Json::array();
        for (const Json& entry : elements(program["reviewQueue"]["entries"])) {
            if (entry["kind"].text() == "review_state") members.push_back(entry["id"]);
        }
        TRY(review::add_actions(connection, scope, items));
        return Json{{"items", std::move(items)}, {"learnedCards", program["learnedCards"]}, {"members", members}};
    }

    Result<Json> operator()(const Commit& request) const {
        if (!context.can_edit) return std::unexpected(LibraryError::Forbidden);
        return commit(connection, scope, context, request);
    }

    Result<Json> operator()(const Receipt& request) const {
        TRY(downloaded(connection, scope, request.id));
        return receipt(connection, scope, request.id, request.operation);
    }

    // The answer stays with the program until a newer version of it is downloaded.
    Result<Json> operator()(const SaveRecommendation& request) const {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        TRY_LET(const Materials materials, downloaded(connection, scope, request.id, Unusable::Accepted));
        TRY_LET(const Json program, project(connection, scope, request.id, materials));
        const auto item = recommendation_item(program, request.recommendation);
        if (!item || !valid_id(*item)) return false;
        TRY(transaction->run("UPDATE local_program_materials SET snapshot=json_set(snapshot,'$.aiRecommendations',"
                             "json_set(coalesce(json_extract(snapshot,'$.aiRecommendations'),'{}'),?,json(?)))"
                             " WHERE scope=? AND participation_id=?",
                             "$." + *item, request.recommendation.dump(), scope, request.id));
        TRY(transaction.commit());
        return true;
    }

    Result<Json> operator()(const SaveFinalState& request) const {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        TRY_LET(const Json program, view(connection, scope, request.id));
        if (!final_state_fits(program, request)) return false;
        // With the baseline as it is kept here: the view asks for the very same one.
        const Json state{{"baseline", program["aiBaseline"]}, {"route", request.result["route"]}};
        TRY(transaction->run("UPDATE local_program_materials SET snapshot=json_set(snapshot,'$.aiFinal',json(?))"
                             " WHERE scope=? AND participation_id=?",
                             state.dump(), scope, request.id));
        TRY(raise_workspace_revision(connection, scope));
        TRY(transaction.commit());
        return true;
    }
};

}  // namespace

Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context, const Command& command) {
    return std::visit(Runner{connection, scope, context}, command.request);
}

}  // namespace library::program
