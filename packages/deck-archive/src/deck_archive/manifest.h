#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "base/json.h"
#include "deck_archive/error.h"

// The rules of the manifest's own parts. Reading and writing apply the same ones.
namespace deck_archive::contents {

using Keys = std::set<std::string, std::less<>>;

inline constexpr std::size_t max_cards = 300;
inline constexpr std::size_t max_assets = 1'000;

// The deck's metadata in its normal form.
Result<Json> normalize_deck(const Json& deck);
// Null when nothing of the source may stay.
Json source_metadata(const Json& source);
// Null when the archive was never published.
Result<Json> publication_metadata(const Json& publication, const Keys& cards);
Result<void> validate_routes(const Json::Array& routes, const Keys& cards);

}  // namespace deck_archive::contents
