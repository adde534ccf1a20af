#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Work on what another device deleted meanwhile. The server can't take it any more, so it goes on under a new id.
namespace library::sync {

struct RescuedCard {
    std::string original;
    std::string copy;
    std::string deck;  // of the copy
};

// Keeps a card, selection or route that was written here, before its conflict ends with the deletion. A card of a
// deleted deck comes into a deck of its own kind: one for all that was saved from it. False: there is nothing to keep.
[[nodiscard]] Result<bool> rescue(sql::Transaction& transaction, std::int64_t scope, const Json& conflict,
                                  std::vector<RescuedCard>& cards);

struct DeletedDeck {
    std::string id;
    std::string title;
    std::optional<std::string> description;
};

// The same for cards that the server had, given as its records, of a deck that was deleted here.
[[nodiscard]] Result<void> rescue_records(sql::Transaction& transaction, std::int64_t scope, const DeletedDeck& deleted,
                                          const Json::Array& records);

// When all are rescued: links between them lead to the copies, for the originals are gone.
[[nodiscard]] Result<void> link_rescued_cards(sql::Transaction& transaction, std::int64_t scope,
                                              const std::vector<RescuedCard>& cards);

}  // namespace library::sync
