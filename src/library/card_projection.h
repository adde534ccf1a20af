#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// A stored card as {summary, localRevision, bundle, assetRefs, assetFallbacks}. The references name the stored files
// of the bundle's images by their handle; with_images turns them into data. Without `any_visibility` only a card
// that the library shows is found.
[[nodiscard]] Result<Json> card_projection(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                           bool any_visibility);
// Puts the images themselves into a projection, as data URLs.
[[nodiscard]] Result<Json> with_images(const std::filesystem::path& directory, Json card);

}  // namespace library
