#pragma once

#include <cstdint>
#include <string>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

// A study run or test can't go on step by step once its route has changed, or another device went on with it. What was
// done here is then sent as a whole, like learning from before the account: on the cards' own decks, if the route
// or its selection was deleted. Answers how many runs and tests have answers for which there is no such place.
[[nodiscard]] Result<std::int64_t> carry_refused_learning(sql::Transaction& transaction, std::int64_t scope,
                                                          std::int64_t now);
// The same before a card is deleted that a run or test names: that can't go on, but what was answered counts.
[[nodiscard]] Result<void> carry_learning_of(sql::Transaction& transaction, std::int64_t scope,
                                             const std::string& card);

}  // namespace library::sync
