#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"

namespace library::downloads {

// One entity of a server's snapshot, read from the text that the server sent.
struct SnapshotEntry {
    std::string kind, id, deck;
    std::int64_t revision = 0;
    Json record;   // the whole entry
    Json quizzes;  // of a card

    // Storage for whatever isn't an entity in its present form.
    [[nodiscard]] static Result<SnapshotEntry> read(std::string_view text);

    const Json& data() const { return record["data"]; }
    // Checks the learning packages that came along and takes a card's quizzes out of them. Answers their number.
    [[nodiscard]] Result<std::int64_t> read_packages();
    // Adds the sizes of its images by their hash.
    [[nodiscard]] Result<void> count_images(std::map<std::string, std::uint64_t>& images) const;
};

}  // namespace library::downloads
