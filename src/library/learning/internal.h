#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "library/learning.h"

// What the files of this folder, and the review queue, share.
namespace library::learning {

// Two sets of decks, for the parentheses of `deck_id IN (…)`; ?1 is the scope.
// Ready: the deck's own download is complete, so the server's learning records can be imported for it.
extern const std::string ready_decks;
// Learning: what may be studied now. Access that was withdrawn takes a deck out at once, whatever is stored about it;
// a download being refreshed does not, when it was complete before or the deck is the learner's own.
extern const std::string learning_decks;

// A learning record as the server sends it. Review records are accepted only beside the versions they were made with.
bool valid_record(const Json& record, bool with_review);

// With a deck's new records.
[[nodiscard]] Result<void> settle_unknown_ratings(sql::Connection& connection, std::int64_t scope,
                                                  const std::string& deck);
// The same page by page for a deck whose learning isn't kept here. False: no rating of it waits for that.
[[nodiscard]] Result<bool> look_for_ratings(sql::Connection& connection, std::int64_t scope, const Stage& request);

[[nodiscard]] Result<Json> pending_decks(sql::Connection& connection, std::int64_t scope,
                                         const std::optional<std::string>& first);
// What only a synchronisation brings: "edits" while the server has yet to make learning of what was changed here,
// "refused" when it didn't take that the last time, "download" while a deck has no learning at all, or null.
[[nodiscard]] Result<Json> awaited(sql::Connection& connection, std::int64_t scope, const Awaited& request);
[[nodiscard]] Result<Json> study_entry(sql::Connection& connection, std::int64_t scope, const std::string& deck);
[[nodiscard]] Result<Json> study_state(sql::Connection& connection, std::int64_t scope, const std::string& route,
                                       std::int64_t utc);
[[nodiscard]] Result<Json> test_start(sql::Connection& connection, std::int64_t scope, const std::string& route,
                                      const std::string& kind, std::int64_t utc);
[[nodiscard]] Result<Json> test_state(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                      std::int64_t utc);
[[nodiscard]] Result<Json> statistics(sql::Connection& connection, std::int64_t scope);

[[nodiscard]] Result<Json> commit_study(sql::Connection& connection, std::int64_t scope, const std::string& operation,
                                        const Json& change);
[[nodiscard]] Result<Json> commit_test(sql::Connection& connection, std::int64_t scope, const std::string& operation,
                                       const Json& change);

[[nodiscard]] Result<Json> bootstrap_state(sql::Connection& connection, std::int64_t scope, const std::string& deck);
[[nodiscard]] Result<void> reset_bootstrap(sql::Connection& connection, std::int64_t scope, const std::string& deck);
[[nodiscard]] Result<void> stage(sql::Connection& connection, std::int64_t scope, const Stage& request);

// Fails with LearningChangesPending while an edit of the route's learning conditions hasn't come back from the server.
enum class CardEdits { Ignored, Counted };
[[nodiscard]] Result<void> awaiting_learning_edit(sql::Connection& connection, std::int64_t scope,
                                                  const std::string& route, CardEdits cards);
// Whether a selection still holds every card that a study run ("study") or test ("test") names.
[[nodiscard]] Result<bool> selection_covers_work(sql::Connection& connection, std::int64_t scope,
                                                 const std::string& deck, std::string_view kind,
                                                 const std::string& work);
// The code with which the server first refused a run or test, or null.
[[nodiscard]] Result<Json> refusal_code(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                        const std::string& id);

struct TestHistoryAccess {
    bool extended = false;
    std::optional<std::string> latest;  // the latest completed test
};
[[nodiscard]] Result<TestHistoryAccess> test_history_access(sql::Connection& connection, std::int64_t scope);
bool allowed_test_details(const TestHistoryAccess& access, std::string_view id, const Json& kind, const Json& status);
// The learner started this test anew while it ran.
[[nodiscard]] Result<bool> retired_by_restart(sql::Connection& connection, std::int64_t scope, std::string_view id);

}  // namespace library::learning
