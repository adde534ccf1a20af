#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/assets.h"
#include "library/workspace.h"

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
    std::vector<std::string> first;  // the cards on the screen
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

[[nodiscard]] Result<Json> run(const Workspace& workspace, const Command& command);

[[nodiscard]] Result<Json> read_batch(const Workspace& workspace, const ReadBatch& request);

// Cards and decks that lack an image of their present state: edited ones, or those of a download root. `skip` names
// them as "card:ID" and "deck:ID".
[[nodiscard]] Result<std::vector<Json>> targets(sql::Connection& connection, const std::filesystem::path& images,
                                                std::int64_t scope, const std::optional<std::string>& root,
                                                const std::vector<std::string>& skip, std::size_t limit,
                                                bool exclude_notes, const std::vector<std::string>& first = {},
                                                assets::Look look = assets::Look::AtBytes);
// Once after an update that draws cards differently: every image drawn on this device becomes a target again, and is
// shown until its successor is there.
[[nodiscard]] Result<void> outdate_former_images(sql::Connection& connection);
// The first target of a download root that still lacks its image.
[[nodiscard]] Result<std::vector<Json>> pending(sql::Connection& connection, const std::filesystem::path& images,
                                                std::int64_t scope, const std::string& root,
                                                assets::Look look = assets::Look::AtBytes);

}  // namespace library::thumbnails
