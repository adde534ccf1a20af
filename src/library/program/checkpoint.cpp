/*
 * Removes questions answered elsewhere from the review checkpoint of a view and brings the counts,
 * status and offers into line with what is left. reconcile_review() splits the items first and
 * changes the view only if an answer was found; update_offer() then serves both the review and the
 * route.
 */
#include "library/program/checkpoint.h"

#include "library/program/document.h"
#include "library/review.h"

namespace library::program {

namespace {

// An offer with nothing left becomes null. An owner without an offer is left alone, because set()
// would otherwise create one.
Result<void> update_offer(Json& owner, std::size_t remaining) {
    if (!owner["transition"]["review_offer"].is_object()) return {};
    if (remaining == 0) return set(owner, {"transition", "review_offer"}, nullptr);
    return set(owner, {"transition", "review_offer", "remaining_count"}, remaining);
}

}  // namespace

Result<void> reconcile_review(sql::Connection& connection, std::int64_t scope, Json& view) {
    const std::string_view status = view["review"]["status"].text();
    const Json::Array* items = view["review"]["items"].items();
    if ((status != "in_progress" && status != "due") || !items) return {};

    Json::Array remaining;
    Json::Array answers;
    for (const Json& item : *items) {
        TRY_LET(const auto answer, review::answer_after_checkpoint(connection, scope, item));
        if (answer) {
            answers.push_back(*answer);
        } else {
            remaining.push_back(item);
        }
    }
    if (answers.empty()) return {};

    Json& review = *member(&view, "review");
    const std::size_t left = remaining.size();
    review.set("current_item", left ? remaining.front() : Json());
    review.set("remaining_count", left);
    // Of five questions with two answered elsewhere, three remain and the unavailable count rises
    // by two. With none left, the status depends on whether a question was completed in the
    // checkpoint itself.
    review.set("unavailable_count", review["unavailable_count"].unsigned_integer().value_or(0) + answers.size());
    if (left == 0) {
        const bool any = review["completed_count"].unsigned_integer().value_or(0) != 0;
        review.set("status", any ? "completed" : "skipped_not_due");
        review.set("can_defer", false);
    }
    review.set("items", std::move(remaining));
    TRY(update_offer(review, left));
    if (Json* route = member(&view, "route")) TRY(update_offer(*route, left));
    view.set("externalReviewCompleted", left == 0);
    view.set("externalReviewAnswers", std::move(answers));
    return {};
}

}  // namespace library::program
