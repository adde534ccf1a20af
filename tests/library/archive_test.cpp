/*
 * Takes decks through import, export and the installation of the built-in deck, against a real
 * library held by test::Editor. Most tests write the sample archive and read it back first, import
 * it, and then look at the answer, the tables, the revision and the image files. The helpers
 * exported and imported form the round trip. Refusals are checked for their message, and failed or
 * repeated imports for leaving the library as it was.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "deck_archive/sample_archive.h"
#include "library/archive.h"
#include "library/editor.h"
#include "library/onboarding.h"
#include "store/fingerprint.h"

namespace {

using deck_archive::contents::Archive;
using test::Editor;
using test::must;

// Goes through real archive bytes: the deck is written to a temporary file, read back and parsed
// again. A refused export is thrown with its message, so the test fails with the reason.
Archive exported(Editor& editor, const std::string& deck_id) {
    const auto file =
        library::archive::write(editor.workspace(), deck_id, deck_archive::container::File(std::tmpfile()));
    if (!file) throw std::runtime_error(std::string(file.error().presentation().message));
    return Archive::read(deck_archive::read_back(*file)).value();
}

Json imported(Editor& editor, const Archive& archive) {
    return must(library::archive::import(editor.workspace(), archive));
}

TEST(DeckArchive, KeepsEverythingThroughImportAndExport) {
    // Writing and reading the sample first gives it the form the reader produces, so it can be
    // compared with later exports field by field.
    const Archive original = Archive::read(*deck_archive::written(deck_archive::sample_archive())).value();
    Editor editor;
    const Json answer = imported(editor, original);
    EXPECT_EQ(answer["cards"], Json(2));
    EXPECT_EQ(answer["warnings"], Json::array());
    const std::string deck_id(answer["deckId"].text());
    // The deck, two cards, their links and two routes.
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_outbox"), 7);

    const Archive again = exported(editor, deck_id);
    EXPECT_EQ(again.deck["key"], Json("01J00000000000000000000000"));
    EXPECT_EQ(again.deck["versionLabel"], original.deck["versionLabel"]);
    EXPECT_EQ(again.publication, original.publication);
    ASSERT_EQ(again.cards.size(), 2u);
    // Cards and assets are compared by position, so the round trip must keep their order as well
    // as their contents.
    for (std::size_t i = 0; i < 2; ++i) {
        EXPECT_EQ(again.cards[i].key, original.cards[i].key);
        EXPECT_EQ(again.cards[i].quality_status, original.cards[i].quality_status);
        EXPECT_EQ(again.cards[i].payload["document"], original.cards[i].payload["document"]);
        EXPECT_EQ(again.cards[i].payload["links"], original.cards[i].payload["links"]);
        EXPECT_EQ(again.cards[i].payload["recallItems"], original.cards[i].payload["recallItems"]);
        EXPECT_EQ(again.assets[i].key, original.assets[i].key);
        EXPECT_EQ(again.assets[i].bytes, original.assets[i].bytes);
    }
    ASSERT_EQ(again.routes.size(), 2u);
    for (const Json& route : again.routes) {
        // Routes may come back in another order, so the source is found by key: the default route
        // is the first in the sample, the other one the second.
        const Json& source = original.routes[route["key"].text() == "default" ? 0 : 1];
        EXPECT_EQ(route["title"], source["title"]);
        // A route without a card list comes back with an empty one; both mean the same.
        EXPECT_EQ(route["cards"], source.contains("cards") ? source["cards"] : Json::array());
    }

    // A second round changes nothing at all.
    Editor other;
    // Another library is needed here: the first one already holds this deck and would answer with
    // a duplicate.
    const Archive third = exported(other, std::string(imported(other, again)["deckId"].text()));
    // Routes come in the order of their new ids, which is another each time.
    const auto routes = [](const Archive& archive) {
        // Compares the routes whatever their order, while still counting equal ones.
        std::multiset<std::string> texts;
        for (const Json& route : archive.routes) texts.insert(route.dump());
        return texts;
    };
    EXPECT_EQ(routes(third), routes(again));
    for (std::size_t i = 0; i < 2; ++i) EXPECT_EQ(third.cards[i].payload, again.cards[i].payload);

    const std::int64_t revision = editor.revision();
    // Importing a deck that is already there isn't an error. The answer names the existing deck,
    // and the revision below stays put because nothing was written.
    EXPECT_EQ(imported(editor, original).dump(),
              R"({"duplicate":{"deck_id":")" + deck_id + R"(","title":"Колода","version_label":"1.0"}})");
    EXPECT_EQ(editor.revision(), revision);
}

TEST(DeckArchive, ExportsAfterACardOfARouteWasDeleted) {
    Editor editor;
    const Archive original = Archive::read(*deck_archive::written(deck_archive::sample_archive())).value();
    const std::string deck_id(imported(editor, original)["deckId"].text());
    const std::string card = editor.text("SELECT id FROM local_cards WHERE card_key='second'");
    // The second card is used by a link and a route; after its removal neither may still name it
    // in the archive.
    EXPECT_TRUE(editor.edit(Editor::removal("card", card)).is_null());
    const Archive archive = exported(editor, deck_id);
    ASSERT_EQ(archive.cards.size(), 1u);
    EXPECT_EQ(archive.cards[0].payload["links"], Json::array());
    for (const Json& route : archive.routes) EXPECT_FALSE(route.dump().contains("second"));
}

// The library takes more than a deck file can carry; the learner is told what stands in the way.
TEST(DeckArchive, TellsWhyADeckCantBeExported) {
    Editor editor;
    // Gives the message of a refused export, or an empty text when the export succeeds.
    const auto refusal = [&](const std::string& deck_id) {
        const auto file =
            library::archive::write(editor.workspace(), deck_id, deck_archive::container::File(std::tmpfile()));
        return file ? "" : std::string(file.error().presentation().message);
    };
    editor.edit(Editor::deck(test::id("D01")));
    EXPECT_EQ(refusal(test::id("D01")), "В колоде нет карточек.");

    const Archive archive = Archive::read(*deck_archive::written(deck_archive::sample_archive())).value();
    const std::string deck_id(imported(editor, archive)["deckId"].text());
    // The untouched deck exports, so each refusal below comes from the change made just before it.
    EXPECT_EQ(refusal(deck_id), "");
    const auto image = editor.library.images() / editor.text("SELECT bytes_hash FROM local_assets");
    // The row still names the image while its file is gone. The file is moved back afterwards so
    // that the next refusal has a cause of its own.
    std::filesystem::rename(image, image.string() + "-");
    EXPECT_THAT(refusal(deck_id), testing::HasSubstr("повреждён"));
    std::filesystem::rename(image.string() + "-", image);
    editor.run("UPDATE local_cards SET bundle=json_set(bundle,'$.document.nodes[0].content.html',?)",
               std::string(20'001, 'a'));
    EXPECT_THAT(refusal(deck_id), testing::HasSubstr("слишком длинный текст"));
    // The overlong text is still in place, yet the title is what gets named: the deck is checked
    // before its cards.
    editor.run("UPDATE local_decks SET title='Я'");
    EXPECT_THAT(refusal(deck_id), testing::HasSubstr("название"));
}

TEST(DeckArchive, LeavesNothingOfAFailedImport) {
    Editor editor;
    Archive archive = Archive::read(*deck_archive::written(deck_archive::sample_archive())).value();
    archive.cards[1].payload.set("title", "");  // refused after the deck and a card with an image were made
    const auto answer = library::archive::import(editor.workspace(), archive);
    EXPECT_EQ(answer.error().presentation().message, "Введите название длиной до 255 символов.");
    // One sum for three tables: it is zero only if the deck, the queued changes and the images
    // were all rolled back.
    EXPECT_EQ(editor.integer("SELECT (SELECT count(*) FROM local_decks)+(SELECT count(*) FROM local_outbox)"
                             "+(SELECT count(*) FROM local_assets)"),
              0);
    EXPECT_EQ(editor.revision(), 0);
}

TEST(DeckArchive, ReplacesTheBuiltInDeckInPlace) {
    Editor editor;
    const Archive archive = Archive::read(*deck_archive::written(deck_archive::sample_archive())).value();
    // Installs the same archive under the given digest and returns the sorted card ids joined by
    // commas, to compare one installation with the next.
    const auto install = [&](const std::string& digest) {
        must(library::archive::import(editor.workspace(), archive, digest));
        return editor.text("SELECT group_concat(id) FROM (SELECT id FROM local_cards ORDER BY id)");
    };
    const std::string cards = install("one");
    // Installing the built-in deck queues nothing in the outbox, unlike an ordinary import, which
    // queued seven entries above.
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_outbox"), 0);
    // An id has 26 characters, so the first one is at 0 to 25, the comma at 26 and the second id
    // from 27. The selection takes them in reverse, to tell its own order from that of the ids.
    editor.edit(Editor::selection(test::id("S01"), "create", {cards.substr(27), cards.substr(0, 26)}));
    // A new digest replaces the contents but keeps the card ids. With new ids the learner's
    // selection would lose its cards.
    EXPECT_EQ(install("two"), cards);
    EXPECT_EQ(editor.text("SELECT installer_digest FROM local_decks WHERE id=?", library::installer_deck_id), "two");
    EXPECT_EQ(editor.text("SELECT group_concat(card_id) FROM (SELECT card_id FROM local_card_refs ORDER BY position)"),
              cards.substr(27) + "," + cards.substr(0, 26));
    // The images of the first installation are reused or replaced, not added to.
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_assets"), 2);
    EXPECT_EQ(editor.edit(Editor::removal("deck", library::installer_deck_id)),
              Json("Нет разрешения на это действие с локальными материалами."));
}

TEST(DeckArchive, InstallsTheBuiltInDeckUntilItIsExcluded) {
    Editor editor;
    Archive archive = deck_archive::sample_archive();
    archive.deck.set("lineId", library::installer_deck_id);
    const std::string bytes = *deck_archive::written(archive);
    const std::string webp = "UklGRgAAAABXRUJQ";
    // The length is given because the bytes contain zeros; without it the text would end after
    // "RIFF".
    const Json image{{"hash", store::fingerprint(std::string("RIFF\0\0\0\0WEBP", 12))},
                     {"base64", webp},
                     {"width", 2},
                     {"height", 1}};
    // Thumbnails belong to one exact archive through the hash of its bytes, so the archive has to
    // be written before this is built.
    const std::string thumbnails = Json{{"archiveHash", store::fingerprint(bytes)},
                                        {"cover", image},
                                        {"cards", Json{{"first", image}, {"second", image}}}}
                                       .dump();
    // Stands for one start of the program. Three thumbnails are expected: the cover and one for
    // each of the two cards.
    const auto start = [&] {
        must(library::onboarding::install(editor.workspace(), bytes, thumbnails));
        return editor.integer("SELECT count(*) FROM local_thumbnails");
    };
    EXPECT_EQ(start(), 3);
    const std::int64_t revision = editor.revision();
    EXPECT_EQ(start(), 3);
    // A start that finds the same deck installed must not count as a change.
    EXPECT_EQ(editor.revision(), revision);

    const Json exclude{{"type", "exclude_installer_deck"}, {"id", library::installer_deck_id}};
    EXPECT_TRUE(must(editor.run_command(exclude)).is_null());
    EXPECT_EQ(editor.revision(), revision + 1);
    // The exclusion outlives a restart: the same bytes are offered again and not installed.
    EXPECT_EQ(start(), 0);
    // Nothing may stay behind in the tables, pending work included, nor in the image directory
    // checked below.
    EXPECT_EQ(editor.integer("SELECT (SELECT count(*) FROM local_decks)+(SELECT count(*) FROM local_assets)"
                             "+(SELECT count(*) FROM profile_work)"),
              0);
    EXPECT_TRUE(std::filesystem::is_empty(editor.library.images()));
    EXPECT_EQ(editor.run_command(exclude).error(), library::LibraryError::Missing);
}

TEST(DeckArchive, NamesWhatItCreates) {
    EXPECT_TRUE(library::archive::id_at(0).starts_with("0000000000"));
    EXPECT_TRUE(library::valid_id(library::archive::id_at(1'750'000'000)));
    // The argument is in seconds, but the id holds milliseconds: 1'750'000'000'000 in base 32
    // gives 01JXT21Q00, the first ten characters.
    EXPECT_TRUE(library::archive::id_at(1'750'000'000).starts_with("01JXT21Q00"));
    // Fixed for ever: thumbnails and learning hang on it.
    EXPECT_EQ(library::archive::installer_id("card", "a"), "46H4EWMA3CZJG0Y22QTJQHSWZR");
}

}  // namespace
