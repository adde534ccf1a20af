#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The server deletes a deck with all its cards, also those that another device has written in since. Whoever deleted it
// never saw that work, so it is rescued, as it would have been had the deletion come first. The deletion is sent only
// right after the server's changes were read (envelopes.h), and keeps what it needs in its payload: "_seen" and
// "_unseen".
namespace library::sync::deck_deletion {

// What the user is about to delete, for "_seen": {"title", "description", "cards": {id: the server's revision}}.
[[nodiscard]] Result<Json> seen(sql::Connection& connection, std::int64_t scope, const std::string& deck);

// The server tells that the deck is deleted, and its cards' records are still here. If that was this device's doing,
// the unseen ones are put aside.
[[nodiscard]] Result<void> keep_unseen(sql::Transaction& transaction, std::int64_t scope, std::string_view deck);

// Makes new cards of those whose deletion the server has confirmed. Answers how many.
[[nodiscard]] Result<std::int64_t> rescue_unseen(sql::Transaction& transaction, std::int64_t scope);

}  // namespace library::sync::deck_deletion
