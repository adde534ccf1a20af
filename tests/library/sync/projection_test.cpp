/*
 * Checks how the server's records become the local library. A page's records are kept even when
 * they can't be shown yet, and the visible tables are filled from them as soon as what they depend
 * on is there. Local work that is still unsettled takes precedence, and its receipt's revision
 * decides when the server's record may replace it. Outbox rows are given their receipts by direct
 * updates, which puts an edit into the wanted state without a round of prepare and ack.
 */
#include <gtest/gtest.h>

#include "exchange.h"

using test::Exchange, test::id;

namespace {
const std::string deck_id = id("D01");
const std::string card_id = id("C01");
const std::string other_card = id("C02");
const std::string route_id = id("R01");
const std::string folder_id = id("F01");
const std::string subfolder = id("F02");
const std::string list_id = id("S01");

// The card and the route both name the deck, and the route also names the card, so this is a
// complete deck in three records.
Json::Array deck_with_contents(std::int64_t revision) {
    return {Exchange::server_deck(deck_id, revision), Exchange::server_card(card_id, deck_id, revision),
            Exchange::server_route(route_id, deck_id, revision, card_id)};
}
}  // namespace

TEST(Projection, TakesRecordsInWhateverOrderTheyCome) {
    Exchange device;
    // Neither the card's deck nor the folders are known yet.
    EXPECT_EQ(device.pull({Exchange::server_card(card_id, deck_id, 1)})["cursor"], Json("g1:1"));
    EXPECT_EQ(device.count("local_cards"), 0);
    device.pull({Exchange::server_deck(deck_id, 2, subfolder), Exchange::server_folder(subfolder, 3, folder_id)});
    // The card appears with its deck, from the record of the earlier pull. The deck is shown even
    // though its folder's parent is still unknown.
    EXPECT_EQ(device.titles("local_cards"), "Карточка");
    device.pull({Exchange::server_folder(folder_id, 4)});
    // Joining with || gives null when either link is missing, so this checks both the deck's
    // folder and that folder's parent.
    EXPECT_EQ(
        device.text("SELECT d.folder_id||f.parent_id FROM local_decks d JOIN local_folders f ON f.id=d.folder_id"),
        subfolder + folder_id);
    EXPECT_EQ(device.damage(), "");
}

TEST(Projection, BringsADeckBackWithItsContents) {
    // What the server tells when it kept a deck that was deleted here.
    const std::pair<const char*, Json::Array> news[] = {
        {"the deck alone, changed", {Exchange::server_deck(deck_id, 7)}},
        {"the same deck again", {Exchange::server_deck(deck_id, 1)}},
    };
    for (const auto& [name, changes] : news) {
        SCOPED_TRACE(name);
        Exchange device;
        device.pull(deck_with_contents(1));
        device.edit(Exchange::removal("deck", deck_id));
        EXPECT_EQ(device.count("local_cards"), 0);
        // While the removal is outstanding, it would hold the server's deck back. Retiring it lets
        // the kept records count again.
        device.run("UPDATE local_outbox SET sync_retired=1");
        device.pull(changes);
        // The page held the deck alone, so the card, the route and the search entry come from what
        // was kept at the first pull.
        EXPECT_EQ(device.count("local_cards"), 1);
        EXPECT_EQ(device.count("local_routes"), 1);
        EXPECT_EQ(device.integer("SELECT count(*) FROM local_card_search"), 1);
    }
}

TEST(Projection, BringsAFolderBackWithItsSubfoldersAndDecks) {
    Exchange device;
    device.pull({Exchange::server_folder(folder_id, 1), Exchange::server_folder(subfolder, 1, folder_id),
                 Exchange::server_deck(deck_id, 1, subfolder)});
    device.edit(Exchange::removal("folder", folder_id));
    // Removing the outer folder took the subfolder with it.
    EXPECT_EQ(device.count("local_folders"), 0);
    device.run("UPDATE local_outbox SET sync_retired=1");
    // Only the outer folder is told again, at a revision already known. The subfolder and the
    // deck's place in it must be restored from the kept records.
    device.pull({Exchange::server_folder(folder_id, 1)});
    EXPECT_EQ(
        device.text("SELECT d.folder_id||f.parent_id FROM local_decks d JOIN local_folders f ON f.id=d.folder_id"),
        subfolder + folder_id);
}

TEST(Projection, GetsOutOfARingOfFolders) {
    Exchange device;
    device.pull({Exchange::server_folder(folder_id, 1), Exchange::server_folder(subfolder, 1, folder_id)});
    // Now each folder names the other as its parent, which a page boundary can cause for a while.
    device.pull({Exchange::server_folder(folder_id, 2, subfolder)});  // subfolder's own move is on the next page
    // A removal that followed the links without remembering where it had been would never end
    // here. It has to finish and take both folders.
    EXPECT_TRUE(device.edit(Exchange::removal("folder", folder_id)).is_null());
    EXPECT_EQ(device.count("local_folders"), 0);
}

// Traces one edited card against a server record of revision 5, through every state of the edit:
// unsent, in conflict, applied later than the record, and contained in it.
TEST(Projection, LeavesWorkOnItsWayAlone) {
    Exchange device;
    device.pull(deck_with_contents(1));
    const Json edit = Exchange::card(card_id, deck_id, 1, "Моя");
    ASSERT_TRUE(device.edit(edit).is_object());
    const Json theirs = Exchange::server_card(card_id, deck_id, 5, "Их");
    const auto shown = [&] { return device.titles("local_cards"); };

    device.pull({theirs});
    EXPECT_EQ(shown(), "Моя");
    // A conflict doesn't settle the work, and the record isn't old news when it comes again.
    device.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"conflict\"}'");
    device.pull({theirs});
    EXPECT_EQ(shown(), "Моя");
    device.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":6}'");
    device.pull({theirs});
    EXPECT_EQ(shown(), "Моя") << "the server applied the edit after that record";
    // With equal revisions the record already includes the edit, so it can be shown without losing
    // anything.
    device.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":5}'");
    device.pull({theirs});
    EXPECT_EQ(shown(), "Их");

    // The same revision with other data is news in a full snapshot only.
    device.pull({Exchange::server_card(card_id, deck_id, 5, "Иначе")});
    EXPECT_EQ(shown(), "Их");
    device.snapshot({Exchange::server_deck(deck_id, 1), Exchange::server_card(card_id, deck_id, 5, "Иначе")});
    EXPECT_EQ(shown(), "Иначе");
    EXPECT_EQ(device.integer("SELECT count(*) FROM local_routes"), 0) << "the snapshot had no route";
}

// A selection may list cards that the device doesn't have yet, and an edit may take out cards that
// its kept record still lists. The references must follow both.
TEST(Projection, KeepsACardOutOfTheSelectionItWasTakenFrom) {
    Exchange device;
    device.pull(deck_with_contents(1));
    device.pull({Exchange::server_selection(list_id, 1, {card_id, other_card})});
    // Only the known card gets a reference; the other one waits in the selection's record.
    EXPECT_EQ(device.count("local_card_refs"), 1);
    device.pull({Exchange::server_card(other_card, deck_id, 2)});
    // Positions count from zero, so the late card takes the second place that the selection gave
    // it.
    EXPECT_EQ(device.text("SELECT card_id FROM local_card_refs WHERE position=1"), other_card)
        << "a card that came after the selection";

    device.edit({{"kind", "deck"}, {"action", "membership"}, {"id", list_id}, {"cardIds", Json::array({card_id})}});
    // Applied at revision 3, the edit is newer than the kept record of revision 1, which still
    // lists both cards.
    device.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":3}'");
    // Even an empty page fits waiting references in. Doing so from the old record would put the
    // removed card back.
    device.pull({});  // the selection's own record is still on another page
    EXPECT_EQ(device.count("local_card_refs"), 1);
}

// Access has decisions of its own, ordered by revision. A block hides the contents at once, but a
// restore can't bring them back by itself and asks for a snapshot.
TEST(Projection, FollowsAccessToADeck) {
    Exchange device;
    device.pull(deck_with_contents(1));
    const auto access = [](const char* action, std::int64_t revision) {
        return Exchange::gone("access", deck_id, deck_id, revision, action);
    };
    const auto visible = [&] { return device.run_command({{"type", "card"}, {"id", card_id}}).has_value(); };

    // The restore is last in the page but has revision 4 against 5, so the block stands.
    device.pull({access("blocked", 5), access("restore", 4)});
    EXPECT_FALSE(visible()) << "the older decision came late";
    // Revision 6 does lift the block. The card remains hidden until a snapshot has brought the
    // contents again.
    EXPECT_EQ(device.pull({access("restore", 6)})["needsSnapshot"], Json(true));
    EXPECT_FALSE(visible());
    device.snapshot(deck_with_contents(1));
    EXPECT_TRUE(visible());
    EXPECT_EQ(device.sync({{"type", "state"}})["needsSnapshot"], Json(false));

    // It comes back while a snapshot is read that lacks its contents, and the server takes an edit of it meanwhile.
    device.edit(Exchange::deck(deck_id, "update"));
    device.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":9}'");
    device.snapshot({Exchange::gone("deck", deck_id, deck_id, 1, "blocked")});
    // Revision 8 is below the edit's 9 and must count all the same: the revision of an edit says
    // nothing about how recent a decision on access is.
    EXPECT_EQ(device.pull({access("restore", 8)})["needsSnapshot"], Json(true));
}

// One bad record refuses the page, including the good records before it. Keeping part of it would
// leave the library between two cursors.
TEST(Projection, TakesAPageWholeOrNotAtAll) {
    // Types are strict: a revision in quotes and a version written as 1.0 are both refused. An
    // access record needs an action of its own kind, and a bare number has no revision at all.
    const std::pair<Json, const char*> refused[] = {
        {test::json("{'kind':'deck','id':'D','action':'upsert','projectionVersion':1,'revision':'2'}"),
         "Некорректная ревизия синхронизации."},
        {test::json("{'kind':'deck','id':'D','action':'upsert','projectionVersion':1.0,'revision':2}"),
         "Эта версия приложения не поддерживает полученные изменения."},
        {test::json("{'kind':'access','id':'D','action':'upsert','projectionVersion':1,'revision':2}"),
         "Неизвестное изменение доступа."},
        {5, "Некорректная ревизия синхронизации."},
    };
    for (const auto& [record, message] : refused) {
        Exchange device;
        Json::Array page = deck_with_contents(1);
        // The bad record comes last, when the deck, the card and the route have already been read.
        page.push_back(record);
        EXPECT_EQ(device.pull(page), Json(message));
        // Neither visible rows nor kept records remain, and the cursor stays unset, so the same
        // page can be asked for again.
        EXPECT_EQ(device.count("local_decks") + device.count("local_server_shadows"), 0);
        EXPECT_TRUE(device.sync({{"type", "state"}})["cursor"].is_null());
    }
    Exchange device;
    // The changes are sound here, and the position alone refuses the request.
    EXPECT_EQ(device.sync(
                  {{"type", "apply"}, {"cursor", "c"}, {"changes", deck_with_contents(1)}, {"learning_position", -1}}),
              Json("Некорректная позиция учебных данных."));
    EXPECT_EQ(device.count("local_decks"), 0);
}
