#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Makes what the server holds the local version. Whoever calls has decided that it wins, and raises the workspace's
// revision.
namespace library::sync {

// Decks and folders whose row was missing and has just been written.
struct Returned {
    std::vector<std::string> decks;
    std::vector<std::string> folders;
};

// Writes or deletes the entity's row, as the server's record says; "blocked" changes nothing. False: it is a card or
// route whose deck isn't on this device, so it must stay unmaterialized in its shadow.
// When all records are written, restore_contents() must follow.
[[nodiscard]] Result<bool> write_version(sql::Transaction& transaction, std::int64_t scope, const Json& record,
                                         Returned& returned);

// Cards, routes and subfolders went with the row of their deck or folder, though the server still has them. This
// writes them again from their shadows, and puts decks and folders back into the folders that were missing.
[[nodiscard]] Result<void> restore_contents(sql::Transaction& transaction, std::int64_t scope, Returned returned);

// A card that was deleted here went from routes, selections and covers too. When it is back, this takes those of the
// server again that name it.
[[nodiscard]] Result<void> restore_mentions(sql::Transaction& transaction, std::int64_t scope, const std::string& card);

// The entity's record came while work on it was on its way, and the server has that work now. This writes the record,
// unless a newer one is to come.
[[nodiscard]] Result<void> write_awaited(sql::Transaction& transaction, std::int64_t scope, const std::string& kind,
                                         const std::string& id);

// A card from a server's `data`. Its deck must be there.
[[nodiscard]] Result<void> apply_card(sql::Transaction& transaction, std::int64_t scope, const std::string& id,
                                      const std::string& deck, const Json& data);

}  // namespace library::sync
