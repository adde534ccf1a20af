// Builds a deck archive from a directory, the same bytes every time:
//
//   pack_deck DIRECTORY ARCHIVE.sorvela [THUMBNAILS.json]
//
//   deck.json         {"deck": {"lineId", "title", …}, "routes": […], "publication": {…}, "source": {…}}
//   cards/NAME.json   one card each, in the order of their names: {"key", "title", "document", "recallItems", …}
//   images/KEY.webp   (or .png, .jpg) shown by image nodes with "assetKey": "KEY"
//   thumbnails/       KEY.webp for each card key, and cover.webp, for the optional thumbnails document
//
// Links between cards are ordinary anchors, <a data-card-id="CARD-KEY">…</a>; the lists of links are made here.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <optional>
#include <set>
#include <sstream>

#include "base/base64.h"
#include "deck_archive/contents.h"
#include "deck_archive/hash.h"
#include "deck_archive/images.h"
#include "deck_archive/links.h"

namespace {

using namespace deck_archive;
namespace fs = std::filesystem;

// The time of export would change the bytes of an otherwise equal archive.
constexpr const char* exported_at = "2026-01-01T00:00:00Z";

[[noreturn]] void fail(const std::string& message) {
    std::cerr << "pack_deck: " << message << "\n";
    std::exit(1);
}

const char* describe(const Error& error) {
    switch (error.kind) {
    case Error::ReadFailed: return "the archive can't be read back";
    case Error::SizeLimit: return "too large, or too many cards or images";
    case Error::InvalidPaths: return "invalid paths";
    case Error::ChecksumMismatch: return "checksum mismatch";
    case Error::InvalidMetadata: return "invalid deck or publication metadata";
    case Error::UnsupportedFormat: return "unsupported format";
    case Error::InvalidCard: return "invalid card";
    case Error::InvalidImage: return "invalid image";
    case Error::BrokenLinks: return "a link names an unknown card";
    case Error::InvalidRoute: return "invalid route";
    case Error::Io: return "can't write the file";
    }
    return "unknown error";
}

std::string read_file(const fs::path& path) {
    std::ostringstream bytes;
    if (!(bytes << std::ifstream(path, std::ios::binary).rdbuf())) fail("can't read " + path.string());
    return bytes.str();
}

Json read_json(const fs::path& path) {
    auto value = Json::parse(read_file(path), Json::RepeatedKeys::Refuse);
    if (!value) fail(path.string() + ": " + value.error().message + " at byte " + std::to_string(value.error().offset));
    return std::move(*value);
}

std::vector<fs::path> files_in(const fs::path& directory) {
    std::vector<fs::path> files;
    if (!fs::exists(directory)) return files;
    for (const auto& entry : fs::directory_iterator(directory)) files.push_back(entry.path());
    std::ranges::sort(files);
    return files;
}

// An image belongs to one card, so a card that shows another card's image gets a copy under a key of its own.
void add_images(contents::Archive& archive, Json& document, const std::string& card_key,
                const std::map<std::string, fs::path>& images, std::set<std::string>& used) {
    std::map<std::string, std::string> keys;
    for (Json& node : *document.members()->at("nodes").items()) {
        if (node["type"].text() != "image" || !node["assetKey"].is_string()) continue;
        const std::string name(node["assetKey"].text());
        const auto image = images.find(name);
        if (image == images.end()) fail("card " + card_key + " shows the unknown image " + name);
        auto [key, fresh] = keys.emplace(name, name);
        if (fresh) {
            if (!used.insert(name).second) key->second = name + "-" + card_key;
            archive.assets.push_back({key->second, card_key, "", 0, 0, read_file(image->second)});
        }
        node.set("assetKey", key->second);
    }
}

contents::Archive collect(const fs::path& directory) {
    contents::Archive archive;
    const Json deck = read_json(directory / "deck.json");
    archive.deck = deck["deck"];
    archive.publication = deck["publication"];
    archive.source = deck["source"];
    if (const Json::Array* routes = deck["routes"].items()) archive.routes = *routes;

    std::map<std::string, fs::path> images;
    for (const fs::path& path : files_in(directory / "images")) images.emplace(path.stem(), path);
    std::set<std::string> used;
    for (const fs::path& path : files_in(directory / "cards")) {
        Json card = read_json(path);
        const std::string key = card["key"].is_string() ? *card["key"].string() : path.stem().string();
        if (!contents::normalize_card(card)) fail(path.string() + ": invalid card");
        Json document = card["document"];
        add_images(archive, document, key, images, used);
        Json links = Json::array();
        for (const std::string& target : links::card_links(document).targets) links.push_back({{"target", target}});
        card.set("document", std::move(document));
        card.set("links", std::move(links));
        const std::string_view quality = card["qualityStatus"].text();
        archive.cards.push_back({key, quality.empty() ? std::nullopt : std::optional(std::string(quality)), card});
    }
    return archive;
}

std::string write(const contents::Archive& archive, const fs::path& path) {
    container::File file(std::fopen(path.c_str(), "wb"));
    if (!file) fail("can't write " + path.string());
    auto written = archive.write(std::move(file), exported_at);
    if (!written) fail(describe(written.error()));
    written->reset();
    std::string bytes = read_file(path);
    // The reader checks more than the writer: links and the owners of images.
    if (const auto read = contents::Archive::read(bytes); !read) fail(describe(read.error()));
    return bytes;
}

// Lower-case hexadecimal SHA-256.
std::string digest(const std::string& bytes) { return hash::bytes(bytes).substr(std::string("sha256:").size()); }

Json thumbnail(const fs::path& path) {
    const std::string bytes = read_file(path);
    const auto details = image_details(bytes);
    if (!details || details->mime_type != "image/webp") fail(path.string() + ": not a WebP image");
    return {{"hash", digest(bytes)},
            {"base64", base64::encode(bytes)},
            {"width", details->width},
            {"height", details->height}};
}

void write_thumbnails(const fs::path& directory, const std::string& archive, const fs::path& path) {
    // Without images the document belongs to no archive, so the application doesn't look for them.
    Json document{{"archiveHash", fs::exists(directory) ? digest(archive) : ""}};
    Json cards = Json::object();
    for (const fs::path& file : files_in(directory)) {
        if (file.stem() == "cover") {
            document.set("cover", thumbnail(file));
        } else {
            cards.set(file.stem().string(), thumbnail(file));
        }
    }
    document.set("cards", std::move(cards));
    if (!(std::ofstream(path, std::ios::binary) << document.dump())) fail("can't write " + path.string());
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3 || argc > 4) fail("usage: pack_deck DIRECTORY ARCHIVE.sorvela [THUMBNAILS.json]");
    const fs::path directory = argv[1];
    const std::string archive = write(collect(directory), argv[2]);
    if (argc == 4) write_thumbnails(directory / "thumbnails", archive, argv[3]);
}
