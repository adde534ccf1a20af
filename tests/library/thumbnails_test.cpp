/*
 * Checks which cards and decks need a small image, how an image is stored, and when a stored one
 * stops being current. pending names the targets, save stores bytes for one of them after checking
 * its card and revision, and read_batch returns what is there. Rows in the database say which
 * image belongs to what, while the bytes lie in files that several rows can share. The fixture has
 * a deck D with cards A and B, and A is its cover.
 */
#include "library/thumbnails.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "support/shelf.h"

using library::LibraryError;
using test::json;
using test::must;
using test::ulid;

namespace {

// The object is taken by value, so a test can derive many variants from one target or image
// without changing it.
Json with(Json object, const char* key, Json value) {
    object.set(key, std::move(value));
    return object;
}

// Only the eight bytes of the signature are real, and the rest is filled with 'x': the default of
// 12 has four of them. The size must be at least 8, or the signature is cut. Different sizes also
// give different contents, which the file counts rely on.
std::string png(std::size_t size = 12) {
    std::string bytes = "\x89PNG\r\n\x1a\n";
    bytes.resize(size, 'x');
    return bytes;
}

struct Thumbnails : test::Shelf {
    // Members are initialised before the constructor's body, so the library is open when the deck
    // and the cards are added.
    library::Library library = must(library::Library::open(connection(), directory));
    // Large enough never to matter, except where a test lowers it. ask reads it for each request.
    std::uint64_t quota = 1'000'000'000;

    Thumbnails() {
        add_deck("D");
        for (const char* card : {"A", "B"}) add_card(card, "D", card);
        run("UPDATE local_decks SET cover_card_id=? WHERE id=?", ulid("A"), ulid("D"));
    }

    // An entry in the outbox marks something as edited here. Cards without one aren't asked for,
    // even if they have no image.
    void queue_edit(const std::string& id, const char* kind = "card") {
        run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
            "payload,receipt) VALUES (?,?,?,?,'update',1,'','{}','{}')",
            where, id, kind, ulid(id));
    }
    // Adds one download and a single card as its member. The state decides whether its contents
    // may be used yet.
    void add_root(const char* id, const char* kind, const char* state, const std::string& card) {
        run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,root_kind) VALUES (?,?,'',?,?)", where,
            ulid(id), state, kind);
        run("INSERT INTO local_download_members VALUES (?,?,'card',?,NULL)", where, ulid(id), ulid(card));
    }

    library::Result<Json> ask(const Json& request) {
        // The workspace is built anew for each request, so a change of where or quota counts from
        // the next one on.
        library::Workspace workspace{connection(), library.images(), where, context()};
        workspace.context.download_quota = quota;
        return library::thumbnails::run(workspace, must(library::thumbnails::Command::decode(request)));
    }
    Json pending(Json request = Json::object()) { return must(ask(with(std::move(request), "type", "pending"))); }
    Json read(const char* kind, const Json& ids) {
        return must(ask(Json{{"type", "read_batch"}, {"kind", kind}, {"ids", ids}}));
    }
    // For a card the target's id is the card itself. For a deck the id names the deck, and cardId
    // the cover the image was drawn from. Revision 1 is that of a card not changed since it was
    // added.
    static Json target(const std::string& card, const char* kind = "card", const std::string& id = "") {
        return {{"kind", kind}, {"id", ulid(id.empty() ? card : id)}, {"cardId", ulid(card)}, {"localRevision", 1}};
    }
    static Json image(const std::string& bytes = png()) {
        return {{"mimeType", "image/png"}, {"width", 200}, {"height", 134}, {"base64", base64::encode(bytes)}};
    }
    library::Result<Json> save(const Json& target, const Json& image, const char* root = nullptr) {
        Json request{{"type", "save"}, {"target", target}, {"image", image}};
        // Without a root the member is left out altogether, and the save belongs to the library
        // and not to a download.
        if (root) request.set("root", ulid(root));
        return ask(request);
    }
    int files() const {
        return static_cast<int>(std::distance(std::filesystem::directory_iterator(library.images()), {}));
    }
};

// Lists the kinds first and then the ids, both in order: a target for card A and one for deck D
// give "card deck A D".
std::string kinds(const Json& targets) {
    std::string names;
    for (const Json& target : *targets.items()) names += std::string(target["kind"].text()) + " ";
    return names + test::ids(targets);
}

}  // namespace

TEST(Thumbnails, AnEditedCardAndTheDeckItCoversWaitForTheirImages) {
    Thumbnails shelf;
    // Neither card has an image, but nothing was edited here, so nothing is waiting.
    EXPECT_EQ(shelf.pending(), Json::array());
    shelf.queue_edit("A");
    const Json targets = shelf.pending();
    // The edit of A concerns the deck too, because A is its cover.
    EXPECT_EQ(kinds(targets), "card deck A D");
    EXPECT_EQ((*targets.items())[1]["renderLocally"], 1);
    // A skipped target is named by its kind and id. The deck stays, though it is drawn from the
    // same card.
    EXPECT_EQ(kinds(shelf.pending(Json{{"skip", Json::array({"card:" + ulid("A")})}})), "deck D");

    for (const Json& target : *targets.items()) must(shelf.save(target, Thumbnails::image()));
    EXPECT_EQ(shelf.pending(), Json::array());
    // Both saves had the same bytes, so they share one file.
    EXPECT_EQ(shelf.files(), 1);
    // X is unknown and simply missing from the answer; it doesn't fail the batch.
    const Json stored = shelf.read("deck", Json::array({ulid("D"), ulid("X")}));
    EXPECT_EQ(stored.members()->size(), 1);
    EXPECT_EQ(stored[ulid("D")]["status"], "ready");
    EXPECT_EQ(stored[ulid("D")]["url"], "data:image/png;base64," + base64::encode(png()));

    // Changed: the old image still serves until the new one is there.
    shelf.run("UPDATE local_cards SET local_revision=2 WHERE id=?", ulid("A"));
    EXPECT_EQ(shelf.read("card", Json::array({ulid("A")}))[ulid("A")]["status"], "stale");
    EXPECT_EQ(kinds(shelf.pending()), "card deck A D");
    // The image was drawn from revision 1, and the card is now at 2. Storing it would pass an old
    // picture off as the current one.
    EXPECT_EQ(shelf.save(Thumbnails::target("A"), Thumbnails::image()).error(), LibraryError(LibraryError::Conflict));
    must(shelf.save(with(Thumbnails::target("A"), "localRevision", 2), Thumbnails::image(png(20))));
    EXPECT_EQ(shelf.files(), 2) << "the deck still shows the old image";

    // A lost file makes its card a target again; another cover takes the deck's image away.
    std::filesystem::remove_all(shelf.library.images());
    std::filesystem::create_directory(shelf.library.images());
    // The row is still there, but without its file nothing is returned, not even a stale entry.
    EXPECT_EQ(shelf.read("card", Json::array({ulid("A")})), Json::object());
    EXPECT_EQ(kinds(shelf.pending()), "card deck A D");
    shelf.run("UPDATE local_decks SET cover_card_id=? WHERE id=?", ulid("B"), ulid("D"));
    // The deck's row goes with its old cover, and the one left is that of card A.
    EXPECT_EQ(shelf.integer("SELECT count(*) FROM local_thumbnails"), 1);
    shelf.queue_edit("D", "deck");
    EXPECT_EQ(kinds(shelf.pending()), "card deck A D") << "the new cover itself was never edited";
}

// A change in the way of drawing makes the images drawn on this device stale, which the outbox
// entry of A stands for. Images that were received aren't drawn here and stay as they are.
TEST(Thumbnails, ImagesOfAnEarlierWayOfDrawingAreDrawnAgainOnce) {
    Thumbnails shelf;
    shelf.queue_edit("A");
    for (const char* card : {"A", "B"}) must(shelf.save(Thumbnails::target(card), Thumbnails::image()));
    // The database's own application id is reset, which makes it look like one whose images were
    // drawn in the earlier way.
    shelf.run("PRAGMA application_id=0");
    EXPECT_EQ(kinds(shelf.pending()), "card deck A D");
    const Json images = shelf.read("card", Json::array({ulid("A"), ulid("B")}));
    EXPECT_EQ(images[ulid("A")]["status"], "stale");
    EXPECT_EQ(images[ulid("B")]["status"], "ready") << "received, not drawn here";
    must(shelf.save(Thumbnails::target("A"), Thumbnails::image()));
    // A is done after a single save and isn't asked for again. The deck has had no image at all so
    // far.
    EXPECT_EQ(kinds(shelf.pending()), "deck D");
}

TEST(Thumbnails, StoresOnlySoundImagesOfTheRightCard) {
    Thumbnails shelf;
    const Json image = Thumbnails::image();
    // Each row spoils one thing in a request that would otherwise succeed. A target that doesn't
    // fit the present library is a conflict, an absent card is missing, and a faulty image is a
    // storage error.
    const std::tuple<const char*, Json, Json, LibraryError::Kind> refused[] = {
        {"no revision", with(Thumbnails::target("A"), "localRevision", nullptr), image, LibraryError::Conflict},
        {"another card", Thumbnails::target("A", "card", "B"), image, LibraryError::Conflict},
        {"not the cover", Thumbnails::target("B", "deck", "D"), image, LibraryError::Conflict},
        {"unknown kind", Thumbnails::target("A", "folder"), image, LibraryError::Conflict},
        {"unknown card", Thumbnails::target("X"), image, LibraryError::Missing},
        {"too wide", Thumbnails::target("A"), with(image, "width", 2049), LibraryError::Storage},
        {"no height", Thumbnails::target("A"), with(image, "height", 0), LibraryError::Storage},
        {"half a pixel", Thumbnails::target("A"), with(image, "width", 12.5), LibraryError::Storage},
        {"a moving image", Thumbnails::target("A"), with(image, "mimeType", "image/gif"), LibraryError::Storage},
        {"no base64", Thumbnails::target("A"), with(image, "base64", "?"), LibraryError::Storage},
        {"another hash", Thumbnails::target("A"), with(image, "bytesHash", "0"), LibraryError::Storage},
        {"too large", Thumbnails::target("A"), Thumbnails::image(png(1'048'577)), LibraryError::Storage},
    };
    for (const auto& [name, target, given, kind] : refused) {
        const auto saved = shelf.save(target, given);
        ASSERT_FALSE(saved) << name;
        EXPECT_EQ(saved.error().kind(), kind) << name;
    }
    // A refused save leaves no file behind.
    EXPECT_EQ(shelf.files(), 0);
    // Both limits are inclusive: 1,048,576 bytes and a width of 2048 pass, while one more of
    // either was refused above.
    must(shelf.save(Thumbnails::target("A"), with(Thumbnails::image(png(1'048'576)), "width", 2048)));
    EXPECT_EQ(shelf.files(), 1);

    // The kind is compared exactly, so the capital letter is enough for a refusal.
    EXPECT_FALSE(shelf.ask(json("{'type':'read_batch','kind':'Card','ids':[]}")));
    Json many = Json::array();
    // The length of the list is what counts, even though it names the same card 61 times.
    for (int i = 0; i < 61; ++i) many.push_back(ulid("A"));
    EXPECT_FALSE(shelf.ask(Json{{"type", "read_batch"}, {"kind", "card"}, {"ids", many}}));
}

// A download may draw its cards before they belong to the library, but only through its own root
// and only once it is past the queue. What it stores counts towards the download quota.
TEST(Thumbnails, DownloadsShowTheirCardsBeforeTheLibraryDoes) {
    Thumbnails shelf;
    shelf.add_root("R", "deck", "checking", "B");
    shelf.add_root("Q", "deck", "queued", "B");
    // This keeps B out of the library, so that it can be reached only through a download.
    shelf.run("INSERT INTO local_download_only VALUES (?,'card',?)", shelf.where, ulid("B"));
    const auto source = [&](const char* root) {
        Json request{{"type", "source"}, {"card", ulid("B")}};
        if (root) request.set("root", ulid(root));
        return shelf.ask(request);
    };
    // B was never edited, yet the download asks for its image because it is a member.
    EXPECT_EQ(kinds(shelf.pending(Json{{"root", ulid("R")}})), "card B");
    EXPECT_EQ(must(source("R"))["bundle"]["title"], "B");
    // Without a root the card doesn't exist for the library. With the queued root it is known, but
    // it is too early to read it.
    EXPECT_EQ(source(nullptr).error(), LibraryError(LibraryError::Missing));
    EXPECT_EQ(source("Q").error(), LibraryError(LibraryError::Conflict));
    EXPECT_FALSE(shelf.ask(Json{{"type", "pending"}, {"root", ulid("Q")}}));

    // The image has 12 bytes, more than the 5 allowed.
    shelf.quota = 5;
    EXPECT_EQ(shelf.save(Thumbnails::target("B"), Thumbnails::image(), "R").error(),
              LibraryError(LibraryError::DownloadQuota));
    shelf.quota = 100;
    must(shelf.save(Thumbnails::target("B"), Thumbnails::image(), "R"));
    EXPECT_TRUE(
        must(library::thumbnails::pending(shelf.connection(), shelf.library.images(), shelf.where, ulid("R"))).empty());
    // The same bytes are already stored and need no more room, so even a quota of zero lets them
    // pass.
    shelf.quota = 0;
    must(shelf.save(Thumbnails::target("B"), Thumbnails::image(), "R"));  // adds nothing to what is there

    shelf.quota = 100;
    // B has to be the cover, or the deck's image below would be refused as a conflict before its
    // size mattered.
    shelf.run("UPDATE local_decks SET cover_card_id=?", ulid("B"));
    must(shelf.save(Thumbnails::target("B"), Thumbnails::image(png(60)), "R"));
    // The 60 bytes fit on their own. Another 61 would make at least 121, over the quota of 100.
    EXPECT_EQ(shelf.save(Thumbnails::target("B", "deck", "D"), Thumbnails::image(png(61)), "R").error(),
              LibraryError(LibraryError::DownloadQuota));
}

// Images of the installed deck's cards aren't bound to the scope they were saved in, so another
// workspace finds them without drawing them again.
TEST(Thumbnails, TheBuiltInDeckBringsItsImagesToEveryLibrary) {
    Thumbnails shelf;
    const std::string deck = library::installer_deck_id;
    shelf.run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at,installer_digest)"
              " VALUES (?1,?2,?2,'','deck',1,'x')",
              shelf.where, deck);
    // Both cards move into the installed deck, so A's image is saved as one of its images.
    shelf.run("UPDATE local_cards SET deck_id=?", deck);
    must(shelf.save(Thumbnails::target("A"), Thumbnails::image()));
    // The requests from here on come from another workspace, where nothing has been saved.
    shelf.where = must(library::ensure_workspace(shelf.connection(), "user", "workspace"));
    EXPECT_EQ(shelf.read("card", Json::array({ulid("A")}))[ulid("A")]["status"], "ready");
}
