/*
 * Checks what a library shows of the rows on a test shelf, as a whole snapshot and as the
 * projection of a single card. take() reads the snapshot of the workspace in `where`, turns its
 * cards into a plain list and compares the count of every deck with that list, so each test that
 * takes a snapshot checks the counts too. Tests begin in the device's workspace, and
 * enter_account() moves `where` to an account's, while `scope` stays with the device. Access,
 * exclusions, downloads and archive maps are written by SQL.
 */
#include "library/snapshot.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "library/card_projection.h"
#include "library/context.h"
#include "library/installation.h"
#include "support/card_table.h"
#include "support/shelf.h"

namespace {

struct Snapshot : testing::Test, test::Shelf {
    Json take() {
        Json snapshot = test::must(Json::parse(test::must(library::snapshot(connection(), where)).dump()));
        // The cards are replaced before the loop because listed_in() and the tests read them as a
        // list of objects.
        snapshot.set("cards", test::listed_cards(snapshot));
        for (const Json& deck : *snapshot["decks"].items()) {
            EXPECT_EQ(counted(snapshot, deck["id"]), listed_in(snapshot, deck)) << deck.dump();
        }
        return snapshot;
    }
    // Counts are pairs of a deck and a number. A deck without a pair counts as 0, so its list must
    // be empty too, and a number that isn't an integer becomes -1, which no list can match.
    static std::int64_t counted(const Json& snapshot, const Json& deck) {
        for (const Json& counts : *snapshot["counts"].items()) {
            if ((*counts.items())[0] == deck) return (*counts.items())[1].integer().value_or(-1);
        }
        return 0;
    }
    // A card counts for the deck it lives in and for a selection that names it, but once for a
    // deck where both hold.
    static std::int64_t listed_in(const Json& snapshot, const Json& deck) {
        const Json::Array& chosen = *deck["cardIds"].items();
        return std::ranges::count_if(*snapshot["cards"].items(), [&](const Json& card) {
            return card["deckId"] == deck["id"] || std::ranges::find(chosen, card["id"]) != chosen.end();
        });
    }
    std::string listed(const char* key) { return test::ids(take()[key]); }
    // From here on, material goes to an account's library.
    void enter_account() { where = test::must(library::ensure_workspace(connection(), "user", "workspace")); }
};

}  // namespace

TEST_F(Snapshot, ShowsTheLibraryOfTheDevice) {
    add_deck("D");
    add_deck("S", "selection");
    add_card("B", "D", "Второе");
    add_card("A", "D", "Первое");
    // A is added first but at position 1, and B at position 0, so the selection must list B before
    // A, while the snapshot's own list of cards has A first.
    refer("S", "A", 1);
    refer("S", "B", 0);
    run("INSERT INTO local_folders VALUES (?,'F',NULL,'Папка',1)", scope);
    run("INSERT INTO local_routes VALUES (?,'R',?,1,'{\"isDefault\":true}')", scope, test::ulid("D"));

    const Json snapshot = take();
    EXPECT_EQ(test::ids(snapshot["decks"]), "D S");
    EXPECT_EQ(test::ids(snapshot["cards"]), "A B");
    EXPECT_EQ((*snapshot["decks"].items())[1]["cardIds"], Json::array({test::ulid("B"), test::ulid("A")}));
    const Json& card = (*snapshot["cards"].items())[0];
    EXPECT_EQ(card["orientation"], Json("portrait"));
    EXPECT_EQ(card["deckTitle"], Json("Колода D"));
    EXPECT_EQ(card["tags"], Json::array());
    // The key has to be there even when no archive card matches, as a reader may expect the field.
    EXPECT_TRUE(card.contains("archiveMatchId"));
    EXPECT_EQ((*snapshot["folders"].items())[0]["title"], Json("Папка"));
    EXPECT_EQ(test::ids(snapshot["routes"]), "R");
    // A selection keeps its own order. The interface makes the same routes (see `implicitRoute`).
    const Json route = test::must(library::installation::default_route(connection(), scope, test::ulid("S")));
    EXPECT_EQ(test::ids(route["structure"]["unsectionedItems"]), "B A");
}

TEST_F(Snapshot, HasAnotherVersionOnceAnythingWasStored) {
    const auto version = [&] { return test::must(library::version(connection())); };
    const std::string before = version();
    // A snapshot carries the version that was read just before it, so the two can be compared
    // later to see whether it is out of date.
    EXPECT_EQ(take()["version"], Json(before));
    add_deck("D");
    const std::string here = version();
    EXPECT_NE(here, before);
    // Reading doesn't change the version; without this a reader would reload for ever.
    EXPECT_EQ(version(), here);

    // A second connection writes to the same file. A version made from this connection's own
    // changes alone would miss that.
    auto elsewhere = test::must(sql::Connection::open(directory.path() / "session.sqlite3"));
    test::must(elsewhere.run("UPDATE local_decks SET title='Другое'"));
    EXPECT_NE(version(), here);
}

TEST_F(Snapshot, HidesWhatTheAccountMayNotSee) {
    enter_account();
    add_deck("D");
    add_deck("E");
    add_deck("X");
    add_card("A", "D", "");
    add_card("B", "E", "");
    add_card("C", "D", "");
    // Three ways to hide: E is blocked, which takes B along, X is excluded, and C has a tombstone.
    // D with A is what remains.
    run("INSERT INTO local_sync_access VALUES (?,?,1,'blocked')", where, test::ulid("E"));
    run("INSERT INTO local_offline_exclusions VALUES (?,?)", where, test::ulid("X"));
    run("INSERT INTO local_sync_card_tombstones VALUES (?,?)", where, test::ulid("C"));
    // G waits to be deleted and so leaves the catalog before the server has confirmed it. H's
    // update is marked as applied below, which is why one operation is pending and not two.
    run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,payload,"
        "receipt) VALUES (?1,'1','deck','G','delete',1,'','{}','{}'),(?1,'2','deck','H','update',1,'','{}','{}')",
        where);
    run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\"}' WHERE operation_id='2'");
    // E is entered under its full id, because the access row that blocks it uses that id. The
    // other entries keep their bare letters.
    for (const char* id : {"D", "E", "G", "H"}) {
        run("INSERT INTO local_library_catalog VALUES (?,?,json_object('id',?2),1)", where,
            std::string(id) == "E" ? test::ulid(id) : id);
    }
    const Json snapshot = take();
    EXPECT_EQ(test::ids(snapshot["decks"]), "D");
    EXPECT_EQ(test::ids(snapshot["cards"]), "A");
    EXPECT_EQ(test::ids(snapshot["catalog"]), "D H");
    EXPECT_EQ(snapshot["pendingOperations"], Json(1));
    EXPECT_EQ(snapshot["routes"], Json::array());

    // The last argument decides whether a card with a tombstone may still be read: false reports
    // it as missing, true gives its bundle.
    EXPECT_EQ(library::card_projection(connection(), where, test::ulid("C"), false).error(),
              library::LibraryError::Missing);
    EXPECT_EQ(test::must(library::card_projection(connection(), where, test::ulid("C"), true))["bundle"]["id"],
              Json(test::ulid("C")));
}

TEST_F(Snapshot, LendsTheOnboardingDeckToAnAccountWithoutItsOwn) {
    // The deck and its card are stored in the device's workspace, before the account is entered,
    // so whatever the account shows of them is lent.
    const std::string onboarding = library::installer_deck_id;
    run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at,installer_digest) VALUES "
        "(?,?,?,'','deck',1,'d')",
        scope, onboarding, onboarding);
    run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) VALUES (?,'C',?,'','',1,'{}')",
        scope, onboarding);
    enter_account();
    // The catalog's system deck has the onboarding deck as its line. While the lent deck is shown,
    // this entry must not appear beside it.
    run("INSERT INTO local_library_catalog VALUES (?,'sys',json_object('id','sys','type','system','line_id',?),1)",
        where, onboarding);

    // take() reads `where`, so the loop changes it. The account comes last in the list, which
    // leaves `where` on it for the statements that follow.
    const std::int64_t own = where;
    for (const std::int64_t library : {std::int64_t{0}, own}) {
        where = library;
        const Json snapshot = take();
        EXPECT_EQ(test::ids(snapshot["decks"]), onboarding.substr(1));
        EXPECT_EQ(test::ids(snapshot["cards"]), "C");
        EXPECT_EQ((*snapshot["routes"].items())[0]["structure"]["unsectionedItems"].items()->front()["cardId"],
                  Json("C"));
        EXPECT_EQ(snapshot["catalog"], Json::array());
    }
    // Once the account has a download of its own the loan ends: the lent deck goes and the catalog
    // shows "sys" again.
    run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) VALUES (?,'sys','','ready',1)",
        where);
    EXPECT_EQ(listed("decks"), "");
    EXPECT_EQ(listed("catalog"), "sys");
    // The download is removed first, so that the exclusion alone must keep the lent deck away.
    run("DELETE FROM local_deck_downloads");
    run("INSERT INTO installation_deck_exclusions VALUES (?)", onboarding);
    EXPECT_EQ(listed("decks"), "");
}

TEST_F(Snapshot, MatchesAnArchiveCopyUntilItIsEdited) {
    add_deck("D");
    add_card("A", "D", "Копия");
    add_card("B", "D", "Оригинал");
    // The map pairs A with B and notes the revisions 1 and 1. When B's local revision becomes 2 it
    // no longer fits the note, and A loses its match.
    run("INSERT INTO local_archive_learning_maps VALUES (?1,?2,json_object('cards',json_object(?3,?4),"
        "'linkCardRevisions',json_object(?3,json_array(1,1))))",
        scope, test::ulid("D"), test::ulid("A"), test::ulid("B"));
    EXPECT_EQ((*take()["cards"].items())[0]["archiveMatchId"], Json(test::ulid("B")));
    run("UPDATE local_cards SET local_revision=2 WHERE id=?", test::ulid("B"));
    EXPECT_TRUE((*take()["cards"].items())[0]["archiveMatchId"].is_null());
}

TEST_F(Snapshot, ProjectsACardWithItsImagesByHandle) {
    add_deck("D");
    // "lost" has no row that ties it to a file. It is left out of assetRefs and doesn't make the
    // projection fail.
    add_card("A", "D", "", test::json("{'assets': [{'id': 'lost'}, {'id': 'photo'}]}"));
    const std::string card = test::ulid("A");
    // The handle "photo" leads to the new file, and the mapping says that the new one took the
    // place of the old. The projection therefore gives "new" as the image and the hash and type of
    // "old" as its fallback.
    run("INSERT INTO local_assets VALUES (?1,'old','h0','image/png',1),(?1,'new','h1','image/webp',2)", scope);
    run("INSERT INTO local_card_assets VALUES (?,?,'photo','new')", scope, card);
    run("INSERT INTO local_sync_asset_mappings VALUES (?,?,'photo','old','new')", scope, card);

    const Json projection = test::must(library::card_projection(connection(), scope, card, false));
    EXPECT_EQ(projection["assetRefs"], test::json("[{'assetId': 'new', 'byteCount': 2, 'bytesHash': 'h1',"
                                                  " 'handle': 'photo', 'mimeType': 'image/webp'}]"));
    EXPECT_EQ(projection["assetFallbacks"], test::json("{'photo': {'bytesHash': 'h0', 'mimeType': 'image/png'}}"));
    EXPECT_EQ(projection["localRevision"], Json(1));
    EXPECT_EQ(projection["summary"]["deckTitle"], Json("Колода D"));
}
