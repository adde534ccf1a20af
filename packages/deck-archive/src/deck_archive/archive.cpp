/*
 * Turns the files of a deck archive into a checked Archive in memory, and an Archive back into
 * such files. Reading starts with the manifest, whose entries lead to the card files and then the
 * images; the keys gathered on the way let later steps judge owners, links, routes and
 * publication. Writing goes the same way round: cards fill the set of keys, images and routes are
 * held against it, and the manifest is put together last from the entries made before. In both
 * directions the first error ends the work, and a Reader or Writer serves for one run, since its
 * result is moved out.
 */
#include <algorithm>

#include "deck_archive/contents.h"
#include "deck_archive/hash.h"
#include "deck_archive/images.h"
#include "deck_archive/links.h"
#include "deck_archive/manifest.h"

namespace deck_archive::contents {

namespace {

constexpr std::string_view format = "sorvela.deck.archive";
constexpr std::int64_t oldest_version = 3;
// The writer puts this into each manifest, even for an archive that was read from an older
// version. The reader takes 3 to 6 and refuses 7.
constexpr std::int64_t current_version = 6;

// The parser's own message and offset are dropped for the caller's error, which tells what kind of
// file was bad.
Result<Json> parse(std::string_view bytes, Error error) {
    auto value = Json::parse(bytes);
    if (!value) return std::unexpected(error);
    return std::move(*value);
}

// An absent list is empty.
Result<Json::Array> array(const Json& value, Error error) {
    // A list written as null counts as absent too. Any other value that is no list, such as an
    // object, gives the caller's error.
    if (value.is_null()) return Json::Array();
    if (!value.items()) return std::unexpected(error);
    return *value.items();
}

// Takes the file that a manifest entry names out of the container, so that no two entries share one.
Result<std::string> take_file(container::Files& files, const Json& path, std::string_view folder, Error missing) {
    if (!path.text().starts_with(folder)) return std::unexpected(Error::InvalidPaths);
    // The entry leaves the container here, so a second manifest entry with the same path finds
    // nothing and fails with the caller's error.
    auto file = files.extract(std::string(path.text()));
    if (file.empty()) return std::unexpected(missing);
    return std::move(file.mapped());
}

class Reader {
public:
    explicit Reader(container::Files files) : files_(std::move(files)) {}

    Result<Archive> run() {
        TRY(read_manifest());
        // read_manifest has refused a manifest whose cards are no list, so items() can be followed
        // here.
        for (const Json& entry : *manifest_["cards"].items()) TRY(read_card(entry));
        TRY_LET(const Json::Array assets, array(manifest_["assets"], Error::InvalidMetadata));
        for (const Json& entry : assets) TRY(read_asset(entry));
        // Only now are the keys of all cards and the owners of all images known: a card may link
        // to one that comes after it.
        for (const ArchiveCard& card : archive_.cards) TRY(check_references(card));
        TRY_LET(archive_.routes, array(manifest_["studyRoutes"], Error::InvalidRoute));
        TRY(validate_routes(archive_.routes, cards_));
        // Must follow the routes, which are part of the hash. Publication and source are not, so
        // archives that differ only there have equal fingerprints.
        archive_.fingerprint = fingerprint();
        TRY_LET(archive_.publication, publication_metadata(manifest_["publication"], cards_));
        archive_.source = source_metadata(manifest_["source"]);
        return std::move(archive_);
    }

private:
    Result<void> read_manifest() {
        const auto file = files_.extract("manifest.json");
        if (file.empty()) return std::unexpected(Error::InvalidMetadata);
        TRY_LET(manifest_, parse(file.mapped(), Error::InvalidMetadata));
        // A version that is missing or no integer becomes 0, which lies below 3 and is refused as
        // unsupported.
        version_ = manifest_["version"].integer().value_or(0);
        if (version_ < oldest_version || version_ > current_version || manifest_["format"].text() != format) {
            return std::unexpected(Error::UnsupportedFormat);
        }
        // Program sources make the whole archive unsupported, while note templates are only
        // counted and the rest is read without them.
        TRY_LET(const Json::Array programs, array(manifest_["programSources"], Error::InvalidMetadata));
        if (!programs.empty()) return std::unexpected(Error::UnsupportedFormat);
        TRY_LET(const Json::Array templates, array(manifest_["noteTemplates"], Error::InvalidMetadata));
        archive_.skipped_note_templates = templates.size();
        TRY_LET(archive_.deck, normalize_deck(manifest_["deck"]));

        const Json::Array* cards = manifest_["cards"].items();
        if (!cards) return std::unexpected(Error::InvalidMetadata);
        TRY_LET(const Json::Array assets, array(manifest_["assets"], Error::InvalidMetadata));
        // The limits are checked before a single card or image file is taken out. A deck without
        // cards gives SizeLimit as well.
        if (cards->empty() || cards->size() > max_cards || assets.size() > max_assets) {
            return std::unexpected(Error::SizeLimit);
        }
        return {};
    }

    Result<void> read_card(const Json& entry) {
        const std::string key(entry["key"].text());
        // A key that occurs twice is refused here, at its second entry.
        if (!valid_key(key) || !cards_.insert(key).second) return std::unexpected(Error::InvalidCard);
        TRY_LET(const std::string text, take_file(files_, entry["file"], "cards/", Error::InvalidCard));
        TRY_LET(const Json file, parse(text, Error::InvalidCard));
        // The checksum belongs to the file as it was stored, so it is compared before the payload
        // is made and normalized.
        TRY(check_hash(entry["contentHash"].text(), file, text));
        if (file["key"].text() != key || file["title"] != entry["title"]) return std::unexpected(Error::InvalidCard);

        ArchiveCard card{key, std::nullopt, card_payload(file)};
        TRY(normalize_card(card.payload));
        const std::string_view quality = entry["qualityStatus"].text();
        // Another status is no error: it is left out, and the card has none.
        if (quality == "ready" || quality == "needs_manual_review") card.quality_status = quality;
        archive_.cards.push_back(std::move(card));
        return {};
    }

    // Tries the current form first, then the two older ones. The oldest is made from the text
    // itself and not from the parsed card, so both are passed. One card with an older checksum is
    // enough to mark the whole archive.
    Result<void> check_hash(std::string_view expected, const Json& card, std::string_view text) {
        if (expected == hash::payload(card, hash::Form::Current)) return {};
        if (expected != hash::payload(card, hash::Form::Previous) && expected != hash::legacy_payload(text)) {
            return std::unexpected(Error::ChecksumMismatch);
        }
        archive_.legacy_checksums = true;
        return {};
    }

    Result<void> read_asset(const Json& entry) {
        ArchiveAsset asset;
        asset.key = entry["key"].text();
        asset.card_key = entry["cardKey"].text();
        // The owner must be among the cards already read, and an asset key may occur once.
        if (!valid_key(asset.key) || !cards_.contains(asset.card_key) || asset_cards_.contains(asset.key)) {
            return std::unexpected(Error::InvalidImage);
        }
        TRY_LET(asset.bytes, take_file(files_, entry["file"], "assets/", Error::InvalidImage));
        std::string content_hash = hash::bytes(asset.bytes);
        if (entry["bytes"].unsigned_integer() != asset.bytes.size() || entry["contentHash"].text() != content_hash) {
            return std::unexpected(Error::ChecksumMismatch);
        }
        TRY_LET(const ImageDetails details, image_details(asset.bytes));
        // Type and size are measured from the image's bytes; what the manifest says must agree
        // with them.
        if (entry["mimeType"].text() != details.mime_type || entry["width"].unsigned_integer() != details.width ||
            entry["height"].unsigned_integer() != details.height) {
            return std::unexpected(Error::InvalidImage);
        }
        asset.mime_type = details.mime_type;
        asset.width = details.width;
        asset.height = details.height;
        // Kept for the fingerprint, which thus covers the images without hashing their bytes
        // again. This and the next line need the key before the asset is moved away.
        asset_hashes_.push_back(Json::array({asset.key, std::move(content_hash)}));
        asset_cards_.emplace(asset.key, asset.card_key);
        archive_.assets.push_back(std::move(asset));
        return {};
    }

    // Links stay inside the archive, and a card shows its own images only.
    Result<void> check_references(const ArchiveCard& card) {
        const Json& document = card.payload["document"];
        const links::CardLinks anchors = links::card_links(document);
        TRY_LET(const Json::Array listed, array(card.payload["links"], Error::BrokenLinks));
        links::Ids targets;
        for (const Json& link : listed) {
            if (!link["target"].is_string()) return std::unexpected(Error::BrokenLinks);
            targets.emplace(link["target"].text());
        }
        const auto known = [this](const std::string& key) { return cards_.contains(key); };
        // From version 4 the list must equal the anchors. With anchors to A and B and a list of A
        // alone, version 3 passes if both cards exist, and version 4 fails.
        if (anchors.unresolved || !std::ranges::all_of(anchors.targets, known) ||
            !std::ranges::all_of(targets, known) || (version_ >= 4 && targets != anchors.targets)) {
            return std::unexpected(Error::BrokenLinks);
        }
        for (const Json& node : *document["nodes"].items()) {
            if (node["type"].text() != "image" || !node["assetKey"].is_string()) continue;
            const auto asset = asset_cards_.find(node["assetKey"].text());
            // This is why pack_deck copies an image that a second card shows, under the key
            // NAME-CARDKEY.
            if (asset == asset_cards_.end() || asset->second != card.key) return std::unexpected(Error::InvalidImage);
        }
        return {};
    }

    // Hashes the normalized contents and not the archive's bytes, so the time of export doesn't
    // change it.
    std::string fingerprint() const {
        Json cards = Json::array();
        for (const ArchiveCard& card : archive_.cards) cards.push_back(card.payload);
        return hash::payload({{"assets", asset_hashes_},
                              {"cards", std::move(cards)},
                              {"deck", archive_.deck},
                              {"routes", Json::array(archive_.routes)}},
                             hash::Form::Current);
    }

    container::Files files_;
    Json manifest_;
    std::int64_t version_ = 0;
    Archive archive_;
    Keys cards_;
    // From an asset's key to the key of the card that owns it.
    std::map<std::string, std::string, std::less<>> asset_cards_;
    Json asset_hashes_ = Json::array();
};

class Writer {
public:
    // Only a reference is kept, so the archive must outlive the Writer.
    explicit Writer(const Archive& archive) : archive_(archive) {}

    Result<container::Files> run(const std::string& exported_at) {
        TRY_LET(Json deck, normalize_deck(archive_.deck));
        // The same limits as in read_manifest, which would otherwise refuse the result.
        if (archive_.cards.empty() || archive_.cards.size() > max_cards || archive_.assets.size() > max_assets) {
            return std::unexpected(Error::SizeLimit);
        }
        Json cards = Json::array();
        for (const ArchiveCard& card : archive_.cards) {
            TRY_LET(Json entry, add_card(card));
            cards.push_back(std::move(entry));
        }
        TRY(validate_routes(archive_.routes, cards_));
        Json assets = Json::array();
        // Comes after the loop over the cards, because add_asset looks for the owner in cards_.
        for (const ArchiveAsset& asset : archive_.assets) {
            TRY_LET(Json entry, add_asset(asset));
            assets.push_back(std::move(entry));
        }
        Json source = source_metadata(archive_.source);
        // Replaces whatever application the source named before.
        source.set("app", "sorvela");
        // Can't be built earlier: add_card finds out whether there are placeholders.
        Json manifest{{"format", format},
                      {"version", current_version},
                      {"exportedAt", exported_at},
                      {"source", std::move(source)},
                      {"exportMode", "full"},
                      {"deck", std::move(deck)},
                      {"cards", std::move(cards)},
                      {"assets", std::move(assets)},
                      {"studyRoutes", Json::array(archive_.routes)},
                      {"capabilities", Json{{"cardDocumentSchemaVersion", 2},
                                            {"visualTokenSet", "sorvela-editor-v2"},
                                            {"assets", !archive_.assets.empty()},
                                            {"imagePlaceholders", has_placeholder_},
                                            {"studyRoutes", true},
                                            {"recallItems", true},
                                            {"quizzes", true}}}};
        TRY_LET(Json publication, publication_metadata(archive_.publication, cards_));
        if (!publication.is_null()) manifest.set("publication", std::move(publication));
        files_.emplace("manifest.json", manifest.dump());
        return std::move(files_);
    }

private:
    Result<Json> add_card(const ArchiveCard& card) {
        if (!valid_key(card.key) || !cards_.insert(card.key).second) return std::unexpected(Error::InvalidCard);
        Json file = card_payload(card.payload);
        file.set("key", card.key);
        // Hash, title and stored text below all come from this normalized file. A change between
        // them would make the reader answer with a checksum mismatch or an invalid card.
        TRY(normalize_card(file));
        has_placeholder_ |= std::ranges::any_of(*file["document"]["nodes"].items(), [](const Json& node) {
            return node["type"].text() == "image" && node["placeholder"].is_object();
        });
        const std::string path = "cards/" + card.key + ".json";
        Json entry{{"key", card.key},
                   {"file", path},
                   {"contentHash", hash::payload(file, hash::Form::Current)},
                   {"title", file["title"]},
                   {"tags", file["tags"].is_array() ? file["tags"] : Json::array()},
                   {"isCoverCard", file["isCoverCard"] == Json(true)}};
        if (card.quality_status) entry.set("qualityStatus", *card.quality_status);
        files_.emplace(path, file.dump());
        return entry;
    }

    Result<Json> add_asset(const ArchiveAsset& asset) {
        if (!valid_key(asset.key) || !assets_.insert(asset.key).second || !cards_.contains(asset.card_key) ||
            asset.bytes.size() > container::max_asset_bytes) {
            return std::unexpected(Error::InvalidImage);
        }
        // The asset's own type, width and height are not used, so a caller may leave them empty,
        // as pack_deck does with "", 0 and 0.
        TRY_LET(const ImageDetails details, image_details(asset.bytes));
        // The type without "image/" is the ending: key "map" with "image/webp" gives
        // "assets/map.webp".
        const std::string path = "assets/" + asset.key + "." + details.mime_type.substr(std::string("image/").size());
        files_.emplace(path, asset.bytes);
        return Json{{"key", asset.key},
                    {"cardKey", asset.card_key},
                    {"file", path},
                    {"bytes", asset.bytes.size()},
                    {"contentHash", hash::bytes(asset.bytes)},
                    {"mimeType", details.mime_type},
                    {"width", details.width},
                    {"height", details.height}};
    }

    const Archive& archive_;
    container::Files files_;
    Keys cards_;
    Keys assets_;
    bool has_placeholder_ = false;
};

}  // namespace

Result<Archive> Archive::read(std::string_view bytes) {
    TRY_LET(container::Files files, container::read(bytes));
    return Reader(std::move(files)).run();
}

// The contents are checked and built in memory first, so a bad deck fails before anything is
// written to the file. On success the caller gets the file back and has to close it before reading
// the archive again by its path.
Result<container::File> Archive::write(container::File file, const std::string& exported_at) const {
    TRY_LET(const container::Files files, Writer(*this).run(exported_at));
    return container::write(files, std::move(file));
}

}  // namespace deck_archive::contents
