#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "base/json.h"

// Links between cards: HTML anchors with a `data-card-id` attribute in the texts and table cells of a card document.
// The attribute holds a card id in the library and a card key in an archive.
namespace deck_archive::links {

using Ids = std::set<std::string, std::less<>>;

struct CardLinks {
    Ids targets;
    bool unresolved = false;  // some anchor names a card that was never resolved to an id
};
CardLinks card_links(const Json& document);

// Points every card link to the id that `resolve` answers for its target. A link without one is removed and its text
// stays. Answers the ids written.
using Resolve = std::function<std::optional<std::string>(const std::string& target)>;
Ids rewrite_card_links(Json& document, const Resolve& resolve);

// Changes only the links that `decide` names: a new id, or none to remove the link.
struct Decision {
    std::optional<std::string> id;
};
using Decide = std::function<std::optional<Decision>(const std::string& target)>;
void update_direct_card_links(Json& document, const Decide& decide);

}  // namespace deck_archive::links
