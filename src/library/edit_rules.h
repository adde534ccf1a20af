#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"

namespace library {

// An entity that an edit refers to. The queued operation is sent only after the earlier ones of each.
struct RelatedEntity {
    std::string kind;
    std::string id;
    friend bool operator==(const RelatedEntity&, const RelatedEntity&) = default;
};
using RelatedEntities = std::vector<RelatedEntity>;

// What the handler of one entity kind answers to the edit path.
struct EditOutcome {
    std::int64_t revision = 0;
    Json summary;  // null after a deletion
};

// The title of a deck, folder, route, section or card: trimmed, 1 to 255 characters.
Result<std::string> title(const Json& value);

// The revision rule of decks, folders and routes. None is stored: only "create" is possible.
Result<std::int64_t> next_revision(std::optional<std::int64_t> stored, std::string_view action);

}  // namespace library
