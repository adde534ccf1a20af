/*
 * Edits the view of a program in place after a test was opened, notes came due or the AI answered,
 * so that the route offers to go on instead of to start. An edit may fail halfway, and what it
 * wrote before stays in the view. ai_steps and learning_item only read; they are also what the
 * checks of an action use to find its note or card.
 */
#include "library/program/updates.h"

#include "library/program/document.h"

namespace library::program {

Result<void> add_test(Json& view, const Json& test) {
    if (view["tests"].is_null()) TRY(set(view, {"tests"}, Json::array()));
    Json::Array* tests = member(&view, "tests")->items();
    if (!tests) return std::unexpected(LibraryError::Storage);
    // A test already listed stays as it is, with the progress it has; the new copy is dropped.
    if (!find(view["tests"], "id", test["id"])) tests->push_back(test);
    return {};
}

// The test is added before the module is looked up, so a Conflict over an unknown module leaves it
// in the list.
Result<void> apply_diagnostic(Json& view, const Json& payload, const Json& diagnostic) {
    TRY(add_test(view, diagnostic));
    Json* route = member(&view, "route");
    Json* steps = member(route, "steps");
    if (!steps || !steps->is_array()) return std::unexpected(LibraryError::Storage);
    Json* step = find(steps, "id", payload["moduleId"]);
    if (!step) return std::unexpected(LibraryError::Conflict);
    TRY(set(*step, {"diagnostic_session_id"}, diagnostic["id"]));
    if (Json* part = find(member(step, "steps"), "kind", "module_diagnostic")) {
        TRY(set(*part, {"status"}, "in_progress"));
    }
    // The main action may concern another module, and then it must stay.
    if ((*route)["primary_action"]["target"]["module_id"] == payload["moduleId"]) {
        TRY(set(*route, {"primary_action", "kind"}, "resume_module_diagnostic"));
        TRY(set(*route, {"primary_action", "label"}, "Продолжить диагностику модуля"));
        TRY(set(*route, {"primary_action", "target", "test_session_id"}, diagnostic["id"]));
    }
    return {};
}

// Each part of the route is changed only if it is there. Unlike apply_diagnostic, this doesn't add
// the test to the list.
Result<void> apply_final_test(Json& view, const Json& test) {
    if (view["route"]["primary_action"]["kind"].text() == "start_final_assessment") {
        TRY(set(view, {"route", "primary_action", "kind"}, "resume_final_assessment"));
        TRY(set(view, {"route", "primary_action", "label"}, "Продолжить итоговую проверку"));
        TRY(set(view, {"route", "primary_action", "target", "test_session_id"}, test["id"]));
    }
    if (!view["route"]["final_assessment"].is_null()) {
        TRY(set(view, {"route", "final_assessment", "test_status"}, "active"));
    }
    if (Json* step = find(member(member(&view, "route"), "steps"), "kind", "final_assessment")) {
        TRY(set(*step, {"session_id"}, test["id"]));
        TRY(set(*step, {"status"}, "in_progress"));
    }
    return {};
}

Result<void> apply_prepared_notes(Json& view) {
    // Notes that are open already aren't replaced, so calling this again does no harm to their
    // progress.
    if (!view["notesStudy"].is_null() || view["preparedNotes"].is_null() ||
        view["route"]["cycle"]["notes_phase"].text() != "route_due") {
        return {};
    }
    return set(view, {"notesStudy"}, view["preparedNotes"]);
}

// The pointers lead into the study, which must outlive them and not be changed meanwhile.
std::vector<AiStep> ai_steps(const Json& study) {
    std::vector<AiStep> steps;
    for (const Json& section : elements(study["sections"])) {
        if (section["kind"].text() != "notes_ai") continue;
        for (const Json& item : elements(section["items"])) {
            const std::string* id = item["id"].string();
            if (!id) continue;
            // The current item has its AI state in current_ai, the others in aiSteps under their
            // id. One without a state is left out.
            const Json& step = study["current_item_id"] == item["id"] ? study["current_ai"] : study["aiSteps"][*id];
            if (step.is_object()) steps.push_back({&item, &step});
        }
    }
    return steps;
}

// The id is answered as a copy, so it stays good while apply_recommendation writes to the view.
std::optional<std::string> recommendation_item(const Json& view, const Json& recommendation) {
    const Json& operation = recommendation["assessment"]["operation_id"];
    if (!operation.is_string() || view["route"]["cycle"]["id"] != recommendation["cycleId"]) return std::nullopt;
    for (const auto& [item, step] : ai_steps(view["study"])) {
        if ((*item)["card_id"] == recommendation["cardId"] && (*step)["operation_id"] == operation) {
            return *(*item)["id"].string();
        }
    }
    return std::nullopt;
}

Result<void> apply_recommendation(Json& view, const Json& recommendation) {
    const auto item = recommendation_item(view, recommendation);
    if (!item) return {};
    const Json& assessment = recommendation["assessment"];
    // Written in both places for the current item: ai_steps reads current_ai now, and aiSteps once
    // the learner has moved on.
    if (view["study"]["current_item_id"] == Json(*item)) TRY(set(view, {"study", "current_ai"}, assessment));
    return set(view, {"study", "aiSteps", *item}, assessment);
}

const Json* learning_item(const Json& study, const Json& item) {
    for (const Json& section : elements(study["sections"])) {
        if (section["kind"].text() != "notes" && section["kind"].text() != "learning") continue;
        if (const Json* found = find(section["items"], "id", item)) return found;
    }
    return nullptr;
}

}  // namespace library::program
