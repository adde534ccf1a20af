/*
 * Damages good deck archives in one place at a time and checks which kind of error the reader
 * answers with, on two levels. The contents tests edit the manifest or the first card and zip the
 * files again, so the container itself stays sound. The container tests patch fields of the zip,
 * at offsets found from its record signatures. Both compare through failure(), where nullopt
 * stands for a successful read, and both include an untouched case that must pass. Round trips,
 * old cards, paths and collected files are checked separately.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>

#include "deck_archive/hash.h"
#include "deck_archive/sample_archive.h"

namespace deck_archive::contents {
namespace {

TEST(Archive, ReadsBackWhatItWrote) {
    const Archive original = sample_archive();
    const auto bytes = written(original);
    ASSERT_TRUE(bytes);
    // Writing the same archive twice has to give the same bytes.
    EXPECT_EQ(bytes, written(original)) << "not reproducible";

    const auto read = Archive::read(*bytes);
    ASSERT_TRUE(read) << read.error().kind;
    EXPECT_EQ(read->deck, original.deck);
    EXPECT_EQ(read->routes, original.routes);
    EXPECT_EQ(read->publication, original.publication);
    EXPECT_EQ(read->source, (Json{{"app", "sorvela"}, {"appVersion", "0.3.10"}}));
    ASSERT_EQ(read->cards.size(), 2u);
    for (std::size_t i = 0; i < 2; ++i) {
        Json payload = original.cards[i].payload;
        // The payload that is read carries the card's key as a member, while the original keeps it
        // beside the payload.
        payload.set("key", original.cards[i].key);
        EXPECT_EQ(read->cards[i].payload, payload);
        EXPECT_EQ(read->cards[i].quality_status, original.cards[i].quality_status);
        EXPECT_EQ(read->assets[i].bytes, original.assets[i].bytes);
        EXPECT_EQ(read->assets[i].mime_type, "image/png");
        EXPECT_EQ(read->assets[i].height, 3u);
    }
    EXPECT_FALSE(read->legacy_checksums);
    // Writing what was read and reading it again must not change the fingerprint, although the
    // payloads now contain their keys.
    EXPECT_EQ(Archive::read(*written(*read))->fingerprint, read->fingerprint);
}

// Each case damages a good archive in one place.
TEST(Archive, RefusesInconsistentContent) {
    const container::Files good = *container::read(*written(sample_archive()));
    // One case's working copy. The files are zipped at the end, after the manifest and the card
    // have been written back into them. Setting either to null leaves its file in the map as the
    // case left it.
    struct Damage {
        container::Files files;
        Json manifest;
        Json card;  // the first one; its hash is renewed
    };
    // Returns a reference into the manifest, so a set on the result edits it in place. The list
    // must exist and have an entry.
    const auto first = [](Json& manifest, const char* list) -> Json& {
        return manifest.members()->at(list).items()->front();
    };
    const auto add_route_card = [&](Json& manifest, Json card) {
        first(manifest, "studyRoutes").set("cards", Json::array({std::move(card)}));
    };
    // Changes a copy of the document and puts it back into the card. The loop below renews the
    // card's hash afterwards, so the reader has to object to the content and not to the checksum.
    const auto edit_document = [](Json& card, const char* key, Json value) {
        Json document = card["document"];
        document.set(key, std::move(value));
        card.set("document", std::move(document));
        card.erase("quizzes");  // they ask about a node
    };
    // The first case changes nothing, which shows that writing the manifest and card back does no
    // damage by itself.
    const struct {
        const char* name;
        std::function<void(Damage&)> damage;
        std::optional<Error::Kind> error;
    } cases[] = {
        {"nothing", [](Damage&) {}, std::nullopt},
        {"no manifest",
         [](Damage& d) {
             // With a null manifest the loop skips writing it, so the erased file stays missing.
             d.manifest = Json();
             d.files.erase("manifest.json");
         },
         Error::InvalidMetadata},
        {"future version", [](Damage& d) { d.manifest.set("version", 7); }, Error::UnsupportedFormat},
        {"version as text", [](Damage& d) { d.manifest.set("version", "6"); }, Error::UnsupportedFormat},
        {"program", [](Damage& d) { d.manifest.set("programSources", Json::array({1})); }, Error::UnsupportedFormat},
        {"note templates", [](Damage& d) { d.manifest.set("noteTemplates", Json::array({1})); }, std::nullopt},
        {"no cards", [](Damage& d) { d.manifest.set("cards", Json::array()); }, Error::SizeLimit},
        {"bad line",
         [](Damage& d) {
             d.manifest.set("deck", {{"lineId", "8"}, {"title", "Колода"}});
         },
         Error::InvalidMetadata},
        {"card file elsewhere", [&](Damage& d) { first(d.manifest, "cards").set("file", "assets/x"); },
         Error::InvalidPaths},
        {"card file missing", [&](Damage& d) { first(d.manifest, "cards").set("file", "cards/x"); },
         Error::InvalidCard},
        {"card hash",
         [&](Damage& d) {
             // A null card keeps the loop from renewing the hash, which would overwrite the wrong
             // one set here.
             d.card = Json();
             first(d.manifest, "cards").set("contentHash", 1);
         },
         Error::ChecksumMismatch},
        {"card title", [](Damage& d) { d.card.set("title", "Другая"); }, Error::InvalidCard},
        {"schema 3", [&](Damage& d) { edit_document(d.card, "schemaVersion", 3); }, Error::InvalidCard},
        {"drawing off the page",
         [&](Damage& d) {
             Json drawing = node("drawing", "drawing", {});
             drawing.set("strokes",
                         Json::array({{{"color", "a"}, {"width", "b"}, {"points", Json::array({1, 5000})}}}));
             edit_document(d.card, "nodes", Json::array({drawing}));
         },
         Error::InvalidCard},
        {"four questions",
         [](Damage& d) {
             // The item is the sample's own, which passes in the untouched case, so its repetition
             // is all that can be refused.
             const Json item = d.card["recallItems"].items()->front();
             d.card.set("recallItems", Json::array({item, item, item, item}));
         },
         Error::InvalidCard},
        {"another card's image", [&](Damage& d) { first(d.manifest, "assets").set("cardKey", "second"); },
         Error::InvalidImage},
        {"image size", [&](Damage& d) { first(d.manifest, "assets").set("width", 1); }, Error::InvalidImage},
        {"image length", [&](Damage& d) { first(d.manifest, "assets").set("bytes", 1); }, Error::ChecksumMismatch},
        {"links without anchors", [&](Damage& d) { edit_document(d.card, "nodes", Json::array()); },
         Error::BrokenLinks},
        {"the same in version 3",
         [&](Damage& d) {
             // The same edit as in the case before, which fails there; under version 3 the reader
             // accepts links that have no anchor.
             edit_document(d.card, "nodes", Json::array());
             d.manifest.set("version", 3);
         },
         std::nullopt},
        {"link to nowhere",
         [&](Damage& d) {
             // The anchor and the list of links agree on x, so what is broken is that no card has
             // this key. The capital A and the single quotes must not hide the anchor.
             edit_document(d.card, "nodes",
                           Json::array({node("a", "text", {{"format", "html"}, {"html", "<A data-card-id='x'>"}})}));
             d.card.set("links", Json::array({Json{{"target", "x"}}}));
         },
         Error::BrokenLinks},
        {"unknown card in a route", [&](Damage& d) { add_route_card(d.manifest, "x"); }, Error::InvalidRoute},
        {"two default routes",
         [&](Damage& d) {
             Json route = first(d.manifest, "studyRoutes");
             // The copy gets a key of its own, so that the two routes clash as defaults and not by
             // their key.
             route.set("key", "again");
             d.manifest.set("studyRoutes", Json::array({first(d.manifest, "studyRoutes"), route}));
         },
         Error::InvalidRoute},
        {"no preview",
         [](Damage& d) {
             d.manifest.set("publication", {{"previewCardKeys", nullptr}});
         },
         Error::InvalidMetadata},
    };
    for (const auto& [name, damage, error] : cases) {
        // Each case starts from fresh copies, so damage doesn't carry over to the next.
        Damage damaged{good, *Json::parse(good.at("manifest.json")), *Json::parse(good.at("cards/first.json"))};
        damage(damaged);
        if (!damaged.card.is_null()) {
            damaged.files["cards/first.json"] = damaged.card.dump();
            // first() needs an entry, and two of the cases leave no manifest or an empty list of
            // cards.
            if (!damaged.manifest.is_null() && !damaged.manifest["cards"].items()->empty()) {
                // Has to come before the manifest is written below, or the file would keep the old
                // hash and every edited card would fail as a checksum mismatch.
                first(damaged.manifest, "cards").set("contentHash", hash::payload(damaged.card, hash::Form::Current));
            }
        }
        if (!damaged.manifest.is_null()) damaged.files["manifest.json"] = damaged.manifest.dump();
        EXPECT_EQ(failure(Archive::read(zip(damaged.files))), error) << name;
    }
}

TEST(Archive, ConvertsQuestionsOfTheFirstSchema) {
    Json card = sample_card("Старая", "first", "image");
    Json document = card["document"];
    document.set("schemaVersion", 1);
    // A question of the first schema is a node of the document. Normalizing moves it into
    // recallItems with the whole card as its context, removes the node and raises the schema to 2.
    document.set("nodes", Json::array({node("q", "recall", {{"prompt", "Что?"}, {"answer", "Это"}})}));
    card.set("document", document);
    card.erase("recallItems");
    card.erase("quizzes");
    ASSERT_TRUE(normalize_card(card));
    EXPECT_EQ(card["recallItems"].dump(), R"([{"answer":"Это","context":{"kind":"card"},"prompt":"Что?"}])");
    EXPECT_EQ(card["document"]["nodes"], Json::array());
    EXPECT_EQ(card["document"]["schemaVersion"], Json(2));
}

}  // namespace
}  // namespace deck_archive::contents

namespace deck_archive::container {
namespace {

// Writes a number as a zip stores it, lowest byte first: 2001 in two bytes becomes D1 07.
std::string little(std::uint64_t value, int length) {
    std::string bytes;
    for (int i = 0; i < length; ++i) bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}

TEST(Container, RefusesHostileFiles) {
    // Two entries share their content, so an entry pointed at the other's data still has the right
    // checksum and has to be refused for the overlap. The third is long and uniform, for the cases
    // about false sizes.
    const std::string good = zip({{"assets/a", "same"}, {"assets/b", "same"}, {"cards/c", std::string(5000, 'c')}});
    // The signatures lead to the directory records of the three entries and to the end record.
    // Offsets in the cases below are counted from these.
    const std::size_t central = good.find("PK\x01\x02");
    const std::size_t second = good.find("PK\x01\x02", central + 1);
    const std::size_t third = good.find("PK\x01\x02", second + 1);
    const std::size_t end = good.find("PK\x05\x06");
    // Overwrites bytes in a copy without changing its length, so every other offset in the file
    // stays right.
    const auto patched = [&](std::size_t offset, std::uint64_t value, int length) {
        return std::string(good).replace(offset, length, little(value, length));
    };
    // A claimed size of 150,000,000 is within the limit and fails once the content turns out to be
    // 5000 bytes; 157,286,401, one byte over 150 MiB, is refused as a claim. The first "assets/b"
    // in the file is in the local header, so patching it makes that name differ from the
    // directory's. In the directory, byte 7 of the name is the letter after "assets/", which turns
    // b into a. Three bytes turn "assets/a" into "../ets/a". The symbolic link needs two patches,
    // as the mode bits mean a link only if the entry claims to come from Unix.
    const struct {
        const char* name;
        std::string bytes;
        std::optional<Error::Kind> error;
    } cases[] = {
        {"good", good, std::nullopt},
        {"empty", "", Error::ReadFailed},
        {"truncated", good.substr(0, end + 10), Error::ReadFailed},
        {"cut in the directory", good.substr(0, second), Error::ReadFailed},
        {"bytes after the end", good + "x", Error::ReadFailed},
        {"changed byte", patched(good.find("same"), 'x', 1), Error::ChecksumMismatch},
        {"changed checksum", patched(central + 16, 1, 4), Error::ChecksumMismatch},
        {"bomb: claims 150 MB", patched(third + 24, 150'000'000, 4), Error::ChecksumMismatch},
        {"claims more than may be", patched(third + 24, 157'286'401, 4), Error::SizeLimit},
        {"claims a large image", patched(central + 24, max_asset_bytes + 1, 4), Error::SizeLimit},
        {"claims too little", patched(third + 24, 10, 4), Error::ChecksumMismatch},
        {"overlapping entries", patched(second + 42, 0, 4), Error::InvalidPaths},
        {"local name differs", patched(good.find("assets/b"), 'x', 1), Error::InvalidPaths},
        {"encrypted", patched(central + 8, 0x0009, 2), Error::ReadFailed},
        {"unknown method", patched(central + 10, 12, 2), Error::ReadFailed},
        {"offset beyond the end", patched(central + 42, 0xFFFFFF00, 4), Error::ReadFailed},
        {"data beyond the end", patched(central + 20, 0xFFFFFF00, 4), Error::ReadFailed},
        {"entry not counted", patched(end + 10, 2, 2), Error::ReadFailed},
        {"too many entries", patched(end + 10, 2001, 2), Error::SizeLimit},
        {"repeated path", patched(second + 46 + 7, 'a', 1), Error::InvalidPaths},
        {"path upwards", patched(central + 46, '.' | '.' << 8 | '/' << 16, 3), Error::InvalidPaths},
        {"symbolic link", std::string(patched(central + 38, 0xA1FF0000, 4)).replace(central + 5, 1, "\x03"),
         Error::InvalidPaths},
    };
    for (const auto& [name, bytes, error] : cases) {
        EXPECT_EQ(failure(read(bytes)), error) << name;
    }
}

TEST(Container, KnowsSafePaths) {
    for (const char* path : {"manifest.json", "cards/а б.json", "a/.b"}) EXPECT_TRUE(valid_path(path)) << path;
    // Two dots are refused even inside a name, as in "a..b", while a single leading dot is fine.
    // Colons, backslashes and control characters are refused too, but spaces and other alphabets
    // are not.
    for (const char* path : {"", "/a", "a/", "a//b", "../a", "a/../b", "a..b", ".", "./a", "a/./b", "a/.", "c:a",
                             "a\\b", "a\tb", "a\u0085"}) {
        EXPECT_FALSE(valid_path(path)) << path;
    }
}

// What the fuzzer found, and archives that other tools made.
TEST(Container, KeepsReadingCollectedFiles) {
    for (const auto& entry : std::filesystem::directory_iterator(SORVELA_SOURCE_DIR "/tests/deck_archive/files")) {
        std::ostringstream bytes;
        bytes << std::ifstream(entry.path(), std::ios::binary).rdbuf();
        // The file name carries the expectation: one that starts with "good" must be readable, any
        // other must be refused.
        const bool good = entry.path().filename().string().starts_with("good");
        EXPECT_EQ(read(bytes.str()).has_value(), good) << entry.path();
    }
}

}  // namespace
}  // namespace deck_archive::container
