#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"

// The small images of cards and decks. The interface draws them; here they are checked, stored and read back.
namespace library::thumbnails {

struct ReadBatch {
    std::string kind;
    std::vector<std::string> ids;
    std::optional<std::string> program;
};
struct Pending {
    std::optional<std::string> root;
    std::vector<std::string> skip;
};
struct Source {
    std::optional<std::string> root;
    std::string card;
};
struct Save {
    std::optional<std::string> root;
    Json target;
    Json image;
};

struct Command {
    std::variant<ReadBatch, Pending, Source, Save> request;

    static decode::Result<Command> decode(const Json& value);
};

}  // namespace library::thumbnails
