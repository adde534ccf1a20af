#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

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

// Whether a card of a download root may be drawn although the library does not show it (yet). Conflict when it is no
// card of the root, or the root is not ready for images.
[[nodiscard]] Result<bool> source_is_checking(sql::Connection& connection, std::int64_t scope,
                                              const std::string& root, const std::string& card);

}  // namespace library::thumbnails
