#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The route or selection through which cards were learned is gone, and the cards are not. What was done with them
// counts on the default routes of their own decks, as a run or test for each deck. These are over: nobody can go on
// with them.
namespace library::sync {

struct OnOwnDecks {
    struct Part {
        std::string deck;
        std::string route;
        Json state;
    };
    std::vector<Part> parts;
    bool complete = true;  // no: a card is gone too, or its deck's route isn't known here
};

[[nodiscard]] Result<OnOwnDecks> run_on_own_decks(sql::Connection& connection, std::int64_t scope, const Json& run);
[[nodiscard]] Result<OnOwnDecks> test_on_own_decks(sql::Connection& connection, std::int64_t scope, const Json& test);

}  // namespace library::sync
