#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "base/library_error.h"

namespace library {

// One change of a folder, deck, card or route, or {"kind": "deck_tag"} for all cards with a tag.
struct Edit {
    Edit() = default;
    Edit(Json received);
    static decode::Result<Edit> decode(const Json& value) { return Edit(value); }

    bool is(std::string_view wanted_kind, std::string_view wanted_action) const {
        return kind == wanted_kind && action == wanted_action;
    }

    std::string kind;
    std::string action;
    std::string id;
    std::optional<std::string> participation;       // present: the card is a note of this learning program
    std::optional<std::int64_t> expected_revision;  // of the card that was opened in the editor
    // Of the text as received: whatever is rewritten later must not make a repeated request look different.
    std::string request_hash;
    Json content;  // all that was received; whoever applies the edit makes it what the server is sent
};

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
