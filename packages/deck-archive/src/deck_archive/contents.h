#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "deck_archive/container.h"
#include "deck_archive/error.h"

// What a deck archive holds: a manifest, card files and images.
namespace deck_archive::contents {

struct ArchiveCard {
    std::string key;
    std::optional<std::string> quality_status;  // "ready" or "needs_manual_review"
    Json payload;
};

struct ArchiveAsset {
    std::string key;
    std::string card_key;
    // Found in the bytes; the writer needs neither.
    std::string mime_type;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::string bytes;
};

struct Archive {
    Json deck;
    std::vector<ArchiveCard> cards;
    std::vector<Json> routes;
    std::vector<ArchiveAsset> assets;
    Json publication;  // null: none
    Json source;       // null: none
    // Found while reading.
    std::string fingerprint;
    std::size_t skipped_note_templates = 0;
    bool legacy_checksums = false;

    // Refuses anything that is not a complete and consistent archive.
    static Result<Archive> read(std::string_view bytes);
    // Into an open, empty file. `exported_at` is written as it is: a fixed text makes the archive reproducible.
    Result<container::File> write(container::File file, const std::string& exported_at) const;
};

// A key of a card, image, route or section: 1 to 120 ASCII letters, digits, "-" and "_".
bool valid_key(std::string_view text);
// A text without NUL of at least `min` characters besides the white space around it, and at most `max` in all.
bool valid_text(const Json& value, std::size_t min, std::size_t max);

// The card with only the members that travel in an archive.
Json card_payload(const Json& card);
// Checks a card and brings a document of the first schema into today's form.
Result<void> normalize_card(Json& card);

}  // namespace deck_archive::contents
