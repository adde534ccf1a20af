#pragma once

#include <string>
#include <variant>

#include "base/decode.h"
#include "base/json.h"

// The requests with which the interface shows a learning program and leads the learner through it. `id` is always that
// of the participation.
namespace library::program {

struct Read {
    std::string id;
};
struct ReviewContext {
    std::string id;
};
struct Commit {
    std::string id;
    std::string operation;
    Json change;
};
struct Receipt {
    std::string id;
    std::string operation;
};
struct SaveRecommendation {
    std::string id;
    Json recommendation;
};
struct SaveFinalState {
    std::string id;
    Json baseline;
    Json previous;
    Json result;
};

struct Command {
    std::variant<Read, ReviewContext, Commit, Receipt, SaveRecommendation, SaveFinalState> request;

    static decode::Result<Command> decode(const Json& value);
};

}  // namespace library::program
