/*
 * Checks what opening a library does to the image directory and to stored download rows, and how
 * downloaded programs are listed. Rows are written by hand with SQL, then the library is opened or
 * asked, and the tables or the returned JSON are compared. Opening itself changes the rows, so
 * they have to be in place before that call.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "library/downloads/roots.h"
#include "store/fingerprint.h"
#include "support/shelf.h"

using library::Library;

TEST(Opening, PreparesTheImageDirectoryOrSaysWhyNot) {
    test::Profile profile;
    const Library opened = test::must(Library::open(profile.connection(), profile.directory));
    EXPECT_TRUE(std::filesystem::is_directory(opened.images()));
    // remove takes away a directory only when it is empty, so this relies on open leaving nothing
    // in it. The plain file then holds the name that the second open needs for its directory.
    std::filesystem::remove(opened.images());
    std::ofstream(opened.images()) << "in the way";
    EXPECT_EQ(Library::open(profile.connection(), profile.directory).error(), library::LibraryError::Storage);
}

TEST(Opening, SendsIncompleteDownloadsToRepair) {
    test::Shelf shelf;
    const auto state = [&](const char* root) {
        return shelf.text("SELECT state||thumbnails_complete FROM local_deck_downloads WHERE deck_id=?",
                          test::ulid(root));
    };
    const auto add_root = [&](const char* root, const char* state, bool with_file) {
        shelf.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) VALUES (?,?,'',?,1)",
                  shelf.scope, test::ulid(root), std::string(state));
        // The hash is taken from the same text that is written to the file, and a root is one
        // letter long, so the byteCount of 1 fits.
        const std::string hash = store::fingerprint(root);
        shelf.run("INSERT INTO local_download_assets VALUES (?,?,?,?)", shelf.scope, test::ulid(root), hash,
                  Json{{"bytesHash", hash}, {"byteCount", 1}}.dump());
        // Later calls find the directory there; create_directory then returns false and raises no
        // error.
        std::filesystem::create_directory(shelf.directory.path() / "assets-v1");
        if (with_file) std::ofstream(shelf.directory.path() / "assets-v1" / hash) << root;
    };
    add_root("A", "ready", true);
    add_root("B", "ready", false);
    add_root("C", "checking", false);
    add_root("D", "queued", false);
    add_root("E", "ready", true);
    // A card of this root has no thumbnail yet.
    shelf.add_deck("E");
    shelf.add_card("F", "E", "");
    shelf.run("INSERT INTO local_download_members VALUES (?,?,'card',?,NULL)", shelf.scope, test::ulid("E"),
              test::ulid("F"));

    test::must(Library::open(shelf.connection(), shelf.directory));
    EXPECT_EQ(state("A"), "ready1");
    EXPECT_EQ(state("B"), "repair1");
    EXPECT_EQ(state("C"), "repair1");
    EXPECT_EQ(state("D"), "queued1");
    // E keeps its state because its file exists; the card without a thumbnail just clears the
    // flag.
    EXPECT_EQ(state("E"), "ready0");
    EXPECT_EQ(shelf.integer("SELECT revision FROM local_workspaces"), 2);
}

TEST(Opening, ListsProgramsAsTheyCanBeUsed) {
    test::Shelf shelf;
    const auto listed = [&] {
        return Json::array(test::must(library::downloads::library_programs(shelf.connection(), shelf.scope))).dump();
    };
    shelf.run("INSERT INTO local_program_catalog VALUES (?,'P','{\"id\":\"P\"}')", shelf.scope);
    shelf.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete,root_kind)"
              " VALUES (?1,'P','','queued',1,'program'),(?1,'Q','','ready',1,'program')",
              shelf.scope);
    shelf.run("INSERT INTO local_program_materials VALUES (?1,'P','{\"p\":1}'),(?1,'Q','{\"q\":1}')", shelf.scope);
    // P is queued, so its catalogue entry stands in for its snapshot; Q is ready and shows its own
    // snapshot.
    EXPECT_EQ(listed(), R"([{"summary":{"id":"P"}},{"q":1}])");
    shelf.run(
        "UPDATE local_program_materials SET snapshot='{\"localRestoreDeckIds\":[\"D\"]}' WHERE participation_id='P'");
    EXPECT_EQ(listed(), R"([{"localRestoreDeckIds":["D"]},{"q":1}])");
    shelf.run("INSERT INTO local_download_access VALUES (?,'Q',NULL)", shelf.scope);
    // The access row takes Q out of the list although its download is still ready.
    EXPECT_EQ(listed(), R"([{"localRestoreDeckIds":["D"]}])");
}
