#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "deck_archive/error.h"
#include "library/context.h"

// Deck archives in the library. Library::import_archive makes a deck of one through ordinary edits, and
// Library::write_archive writes a deck as one.
namespace library::archive {

// The sentence for a damaged archive is the same wherever it is read or written.
LibraryError library_error(const deck_archive::Error& error);

// Identifiers for what an import creates: 48 bits of time and 80 mostly random ones.
std::string id_at(std::int64_t now);
// The built-in deck has the same card and route identifiers on every device.
std::string installer_id(std::string_view kind, std::string_view key);

// What an imported deck keeps of its archive beside the deck itself; null for a deck made here.
[[nodiscard]] Result<Json> metadata(sql::Connection& connection, const std::string& user_id,
                                    const std::string& workspace_id, const std::string& deck_id);
[[nodiscard]] Result<void> forget_metadata(sql::Connection& connection, const Context& context,
                                           const std::string& deck_id);

// Removes the built-in deck from a scope, if it is there.
[[nodiscard]] Result<void> drop_onboarding(sql::Transaction& transaction, const Context& context, std::int64_t scope,
                                           const std::string& deck_id);

}  // namespace library::archive
