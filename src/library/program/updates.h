#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"

// What a learning action or an answer of the AI changes in the view of a program.
namespace library::program {

// Adds a test that was opened, unless it is there.
[[nodiscard]] Result<void> add_test(Json& view, const Json& test);
// The diagnostic of the payload's module was opened: the learner can go on with it.
[[nodiscard]] Result<void> apply_diagnostic(Json& view, const Json& payload, const Json& diagnostic);
[[nodiscard]] Result<void> apply_final_test(Json& view, const Json& test);
// Opens the notes as soon as the route has come to them.
[[nodiscard]] Result<void> apply_prepared_notes(Json& view);

// A note that the AI looks at, and how far it is.
struct AiStep {
    const Json* item;
    const Json* step;
};
std::vector<AiStep> ai_steps(const Json& study);

// The note that the recommendation was asked for. It must come from the same question to the AI, in the same cycle.
std::optional<std::string> recommendation_item(const Json& view, const Json& recommendation);
// Shows the recommendation, if it belongs to a note of this view.
[[nodiscard]] Result<void> apply_recommendation(Json& view, const Json& recommendation);

// The item of the study that shows a card or a note to learn. Null: it has none of this id.
const Json* learning_item(const Json& study, const Json& item);

}  // namespace library::program
