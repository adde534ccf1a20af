#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "deck_archive/contents.h"
#include "deck_archive/error.h"
#include "library/workspace.h"

// Deck archives in the library.
namespace library::archive {

// Makes a new deck of an archive, as if the user had built it by hand, or answers the deck that this archive already
// is. The built-in deck comes with the digest of its archive and replaces its previous version.
[[nodiscard]] Result<Json> import(const Workspace& workspace, const deck_archive::contents::Archive& archive,
                                  const std::optional<std::string>& installer_digest = {});
// Writes a deck into an open, empty file and gives it back, to be made durable.
[[nodiscard]] Result<deck_archive::container::File> write(const Workspace& workspace, const std::string& deck_id,
                                                          deck_archive::container::File file);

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
