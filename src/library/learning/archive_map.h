#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// A deck can be imported from a file that the account already has on another device. The server keeps its own copy;
// what was learned in this one speaks of ids that the server doesn't know. The map tells which of its cards, routes and
// items are whose.
namespace library::archive_learning {

using CardMap = std::map<std::string, std::string>;  // the local deck's card → the server deck's

// Binds the local deck to the server's, whose records `changes` lists, and lets its learning go out.
[[nodiscard]] Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope, const std::string& local_deck,
                                     const std::string& server_deck, const CardMap& cards,
                                     const std::vector<Json>& changes);

// {"deckId", "cards", "routes", "linkCardRevisions"}, or null for a deck that isn't bound.
[[nodiscard]] Result<Json> bindings(sql::Connection& connection, std::int64_t scope, const std::string& deck);

}  // namespace library::archive_learning
