#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/workspace.h"

// The images that travel apart from the cards: which ones the server knows and this device has yet to fetch.
namespace library::sync {

// Notes an image {"assetId", "bytesHash", "mimeType", "byteCount"} of the server; a new one is to be fetched.
[[nodiscard]] Result<void> remember_asset(sql::Transaction& transaction, std::int64_t scope, const Json& reference);

// Those to fetch for one card. Without a card only the server's replacements of images uploaded here: others are
// fetched when their card is opened.
[[nodiscard]] Result<Json> pending_assets(sql::Connection& connection, std::int64_t scope,
                                          const std::optional<std::string>& card = {});
// Looks first for images of the card whose files are missing or damaged.
[[nodiscard]] Result<Json> pending_card_assets(const Workspace& workspace, const std::string& card);

// Some images of the account's own cards that are here and should be on the server, others each time.
[[nodiscard]] Result<Json> sent_assets(sql::Connection& connection, std::int64_t scope);

// The bytes as base64, to be uploaded; and those that were downloaded.
[[nodiscard]] Result<Json> read_asset(const Workspace& workspace, const Json& reference);
[[nodiscard]] Result<void> write_asset(const Workspace& workspace, const Json& reference, const std::string& base64);

// Deletes the image rows that no card, queued edit or server version needs any more. The files go with the next
// recovery of the image store.
Result<void> cleanup_assets(sql::Connection& connection, std::int64_t scope);

}  // namespace library::sync
