/*
 * Plays one device against a server whose answers the tests write themselves, to check that
 * refused work is settled and that nothing waits for ever. A test mostly goes in this order: edit,
 * have the next operation refused with meet(), pull() the server's newer record, then settle with
 * resolve() or end_run(), and send the rest with apply_all(). All of this works on the device's
 * database, above all on local_outbox with its receipts, replacements and dependencies. Where an
 * exchange wouldn't easily lead to a state, the tests write its rows by SQL.
 */
#include <gtest/gtest.h>

#include "exchange.h"

using test::Exchange, test::id, test::must;

namespace {

const std::string deck_id = id("D01");
const std::string card_id = id("C01");
const std::string other_card = id("C02");

// Starts with a deck and two cards at server revisions 1, 2 and 3. The 2 of `card_id` returns as
// the base of edits that the server hasn't answered.
struct Device : Exchange {
    Device() { pull({server_deck(deck_id, 1), server_card(card_id, deck_id, 2), server_card(other_card, deck_id, 3)}); }
    // Gives the next operation that may be sent, or null. Null can also mean that the operations
    // left are waiting for others, so it doesn't prove an empty queue; left() does.
    Json next() {
        return sync({{"type", "prepare"},
                     {"generation", "g1"},
                     {"skipped", Json::array()},
                     {"workspace_card_links", true},
                     {"changes_read", true}});
    }
    // Sends the next operation, which meets a newer version.
    void meet(const std::string& code, std::int64_t server_revision) { refuse(next(), code, server_revision); }
    void refuse(const Json& offer, const std::string& code, std::int64_t server_revision) {
        // A conflict gives the server's version as serverRevision. The receipt's own revision
        // would stand for an accepted change and is taken out.
        Json answer = receipt(offer, "conflict");
        answer.erase("revision");
        answer.set("code", code);
        answer.set("serverRevision", server_revision);
        answer.set("serverRecordedAt", now + 1000);
        ASSERT_TRUE(sync({{"type", "ack"}, {"receipt", answer}}).is_null());
    }
    void apply_all() {
        // Revisions start at 100, above those that the tests use before, so each applied operation
        // is newer than what the device knows. The loop ends when nothing is offered, even if
        // something is stuck, so tests look at left() afterwards.
        for (std::int64_t revision = 100;; ++revision) {
            const Json offer = next();
            if (offer.is_null()) return;
            ASSERT_TRUE(sync({{"type", "ack"}, {"receipt", applied(offer, revision)}}).is_null());
        }
    }
    static Json applied(const Json& offer, std::int64_t revision) {
        Json answer = receipt(offer, "applied", revision);
        answer.set("assessmentMapping", Json::object());
        answer.set("assetMapping", Json::object());
        return answer;
    }
    // The answer tells what the end of a run settled: `rebased`, `automaticallyResolved`,
    // `rescued` and the conflicts that are left.
    Json end_run() { return sync({{"type", "record_run"}, {"succeeded", true}, {"retry_at", nullptr}}); }
    // Settles the first conflict in the list, so there must be one. The revision and sequence are
    // read just before, as a choice made from older versions is refused.
    Json resolve(const std::string& choice, Json copy = nullptr) {
        const Json conflict = *sync({{"type", "conflicts"}}).items()->begin();
        return sync({{"type", "resolve"},
                     {"operation", conflict["operationId"]},
                     {"choice", choice},
                     {"copy_id", std::move(copy)},
                     {"expected_revision", conflict["server"]["revision"]},
                     {"expected_local_sequence", conflict["localSequence"]}});
    }
    // The coalesce keeps operations that have no receipt yet. A comparison with NULL would
    // silently leave them out of the count.
    std::int64_t left() {
        return integer("SELECT count(*) FROM local_outbox WHERE sync_retired=0 AND"
                       " coalesce(sync_receipt->>'$.status','')!='applied'");
    }
    void cover(const std::string& card) {
        Json change = deck(deck_id, "update");
        change.set("coverCardId", card);
        ASSERT_TRUE(edit(change).is_object());
    }
    // Gives an empty string when the card isn't there, which the tests use to see that it is gone.
    std::string title(const std::string& card) { return text("SELECT title FROM local_cards WHERE id=?", card); }
};

Json retitled(const std::string& title, std::int64_t revision) {
    return Exchange::card(card_id, deck_id, revision, title);
}

}  // namespace

// An edit of a card, its deck's cover and another edit of the card wait for each other in a row. What takes the place
// of the card's edits must not wait for the cover, which waits for it.
TEST(Conflicts, LeaveNothingThatWaitsForItself) {
    for (const char* way : {"local", "server", "both", "merge"}) {
        SCOPED_TRACE(way);
        Device device;
        // The device changes the assignment and the server the title, so the "merge" way can keep
        // both: end_run() rebases the edit, and the title becomes the server's.
        Json first = retitled("Карточка", 1);
        Json bundle = first["bundle"];
        bundle.set("assignment", "Моё");
        first.set("bundle", bundle);
        ASSERT_TRUE(device.edit(first).is_object());
        device.cover(card_id);
        // The first edit raised the card's local revision from 1 to 2. The second has to name the
        // new one, or it would count as made from an older card.
        first.set("expectedLocalRevision", 2);
        ASSERT_TRUE(device.edit(first).is_object());
        device.meet("server_revision_changed", 9);
        const bool merges = way == std::string("merge");
        device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
        if (merges) {
            EXPECT_EQ(device.end_run()["rebased"], Json(true));
            EXPECT_EQ(device.title(card_id), "Их");
        } else {
            ASSERT_TRUE(device.resolve(way, id("C09")).is_object());
        }
        // If a replacement waited for the cover and the cover for the replacement, next() would
        // offer neither, and left() would stay above 0.
        device.apply_all();
        EXPECT_EQ(device.left(), 0);
        EXPECT_EQ(device.damage(), "");
    }
}

// As earlier versions left it: the merged edit was refused for its cover, and that card waits for this very edit.
TEST(Conflicts, FreeADeckWhoseCoverWentBeforeItsCard) {
    Device device;
    ASSERT_TRUE(device.edit(Exchange::deck(deck_id, "update")).is_object());
    ASSERT_TRUE(device.edit(Exchange::card(id("C03"), deck_id, 0, "Новая")).is_object());
    device.cover(id("C03"));
    // Sequence 1 is the deck's edit, 2 the new card and 3 the cover. With 1 replaced by 3, the
    // card waits for the cover; without the dependencies of 3, the cover goes out before the card
    // that it names.
    device.run("UPDATE local_outbox SET sync_retired=1 WHERE sequence=1");
    device.run("INSERT INTO local_sync_replacements VALUES (1,3)");
    device.run("DELETE FROM local_outbox_dependencies WHERE sequence=3");
    const auto refuse_the_deck = [&] {
        Json answer = Exchange::receipt(device.next(), "rejected");
        ASSERT_EQ(answer["kind"], Json("deck"));
        answer.set("code", "missing");
        ASSERT_TRUE(device.sync({{"type", "ack"}, {"receipt", answer}}).is_null());
    };
    refuse_the_deck();
    // The card can't go either, as it waits for the edit that was just refused.
    ASSERT_TRUE(device.next().is_null());

    EXPECT_EQ(device.end_run()["rebased"], Json(true));
    // The card must now be offered first. Had the deck come again at once, it would be refused for
    // the same reason.
    const Json card = Device::applied(device.next(), 9);
    EXPECT_EQ(card["id"], Json(id("C03")));
    device.sync({{"type", "ack"}, {"receipt", card}});
    refuse_the_deck();
    EXPECT_FALSE(device.end_run().contains("rebased")) << "it isn't tried for ever";
}

// The second merge finds that the server has it all already, so nothing takes the place of the card's edit. The cover
// had waited for the edit before it.
TEST(Conflicts, ReleaseWorkWhenTheServerHasItAll) {
    Device device;
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    device.cover(card_id);
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    ASSERT_TRUE(device.resolve("local").is_object());
    device.meet("server_revision_changed", 10);
    // The server's card at revision 10 is given the very bundle that is queued here, so the second
    // merge has nothing left to send.
    const Json ours = device.queued(card_id);
    Json theirs = Exchange::server_card(card_id, deck_id, 10);
    Json data = theirs["data"];
    data.set("bundle", ours["bundle"]);
    theirs.set("data", data);
    device.pull({theirs});
    EXPECT_EQ(device.end_run()["rebased"], Json(true));
    EXPECT_EQ(device.next()["operationId"].is_string(), true) << "the cover goes out";
    device.apply_all();
    EXPECT_EQ(device.left(), 0);
}

// Nobody can open such a card to choose, and what names it would wait for ever.
TEST(Conflicts, EndByThemselvesForACardThatWasDeleted) {
    // The two directions end differently. A card deleted here comes back with the server's
    // content; one deleted there is gone, and the device's edit lives on as a new card.
    for (const bool here : {false, true}) {
        SCOPED_TRACE(here ? "deleted here" : "deleted there");
        Device device;
        ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
        device.cover(card_id);
        device.meet(here ? "server_revision_changed" : "deleted", 9);
        if (here) {
            // An accepted removal returns null, where an accepted edit returns an object.
            ASSERT_TRUE(device.edit(Exchange::removal("card", card_id)).is_null());
            device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
        } else {
            device.pull({Exchange::gone("card", card_id, deck_id, 9)});
        }
        const Json end = device.end_run();
        EXPECT_EQ(end["automaticallyResolved"], Json(1));
        EXPECT_EQ(end["conflicts"], Json(0));
        EXPECT_EQ(device.title(card_id), here ? "Их" : "") << "what the server has";
        EXPECT_EQ(device.integer("SELECT count(*) FROM local_cards WHERE title='Моя'"), here ? 0 : 1)
            << "work on what others deleted goes on as a new card";
        device.apply_all();
        EXPECT_EQ(device.left(), 0);
    }
}

TEST(Conflicts, AreChosenByWhoSeesTheNewestVersions) {
    Device device;
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    EXPECT_FALSE(device.end_run().contains("rebased")) << "two titles are the user's to choose from";
    const Json shown = device.sync({{"type", "card_conflict"}, {"card", card_id}});
    EXPECT_EQ(shown["canKeepLocal"], Json(true));
    const Json details = device.sync({{"type", "sync_details"}});
    // A conflict that awaits a choice is listed under its card and not as a failure.
    EXPECT_EQ(details["failures"], Json::array());
    EXPECT_EQ((*details["cards"].items())[0]["parts"].items()->front(), test::json("{'kind':'title'}"));

    // Sends what `shown` said at the beginning, unlike resolve(), which reads the conflict anew.
    // Old choices can be tried that way.
    const auto choose = [&](const char* choice, std::int64_t revision, Json copy = nullptr) {
        return device.sync({{"type", "resolve"},
                            {"operation", shown["operationId"]},
                            {"choice", choice},
                            {"copy_id", std::move(copy)},
                            {"expected_revision", revision},
                            {"expected_local_sequence", shown["localSequence"]}});
    };
    // The server's version is 9, so a choice made from 8 is refused. The copy of the next call
    // would take the id of an existing card and is refused too. Both leave the card as it was.
    EXPECT_EQ(choose("local", 8), Json("Карточка изменилась. Проверьте актуальные версии и повторите выбор."));
    EXPECT_EQ(choose("both", 9, other_card), Json("Локальные данные изменились. Откройте материал снова."));
    EXPECT_EQ(device.title(card_id), "Моя");
    // With "both" the server's version keeps the card's id, and the device's goes under the new id
    // with a mark in its title. For the server that copy is a new card, hence the "create" below.
    EXPECT_EQ(choose("both", 9, id("C09"))["conflicts"], Json(0));
    EXPECT_EQ(device.title(card_id), "Их");
    EXPECT_EQ(device.title(id("C09")), "Моя (локальная копия)");
    const Json offer = device.next();
    EXPECT_EQ(must(Json::parse(offer["envelope"].text()))["action"], Json("create"));
    // The conflict is settled, so the same operation can't be chosen for again.
    EXPECT_EQ(choose("local", 9), Json("Материал недоступен на этом устройстве."));
}

// The user chose their own card, whose last change was a tag renamed in its whole deck; then another device deleted it.
TEST(Conflicts, SaveAChosenCardWhoseTagWasRenamed) {
    Device device;
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    // Offers the edit once before the tag is renamed, so the rename comes while the edit is on its
    // way.
    device.next();
    const Json rename{{"kind", "deck_tag"}, {"id", deck_id}, {"tag", "Общий Тег"}, {"title", "Новый"}};
    ASSERT_FALSE(device.edit(rename).is_string());
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    ASSERT_TRUE(device.resolve("local").is_object());
    // The first operation after the choice is applied at revision 10, and the one behind it meets
    // the deletion at 11.
    const Json other = device.next();
    device.sync({{"type", "ack"}, {"receipt", Device::applied(other, 10)}});
    device.meet("deleted", 11);
    device.pull({Exchange::gone("card", card_id, deck_id, 11)});
    EXPECT_EQ(device.end_run()["rescued"], Json(1));
    // Exactly one card: the chosen text is neither lost nor saved twice, although two operations
    // belonged to it.
    EXPECT_EQ(device.integer("SELECT count(*) FROM local_cards WHERE title='Моя'"), 1);
}

// Other devices read a card's questions anew only when an edit says that they changed.
TEST(Conflicts, StillTellOfChangedQuestions) {
    Device device;
    Json change = retitled("Моя", 1);
    Json bundle = change["bundle"];
    bundle.set(
        "quizzes",
        Json::array(
            {Json{{"id", id("Q01")}, {"prompt", "?"}, {"context", Json{{"kind", "card"}}}, {"items", Json::array()}}}));
    change.set("bundle", bundle);
    ASSERT_TRUE(device.edit(change).is_object());
    // The second edit changes just the title, and its payload has no learningChanged. What takes
    // the place of both edits after the choice must have it all the same.
    change.set("expectedLocalRevision", 2);
    bundle.set("title", "Моя вторая");
    change.set("bundle", bundle);
    ASSERT_TRUE(device.edit(change).is_object());
    ASSERT_FALSE(device.queued(card_id).contains("learningChanged"));
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    ASSERT_TRUE(device.resolve("local").is_object());
    EXPECT_EQ(device.queued(card_id)["learningChanged"], Json(true));
}

// The newest title and the newest list of cards are separate edits, and both must survive.
TEST(Conflicts, KeepBothHalvesOfASelection) {
    Device device;
    device.pull({Exchange::server_selection(id("S01"), 4, {card_id})});
    device.edit(
        {{"kind", "deck"}, {"action", "membership"}, {"id", id("S01")}, {"cardIds", Json::array({other_card})}});
    // Without cardIds the update speaks of the title alone and leaves the list to the membership
    // edit before it.
    Json update = Exchange::selection(id("S01"), "update", {});
    update.erase("cardIds");
    update.set("title", "Моя");
    ASSERT_TRUE(device.edit(update).is_object());
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_selection(id("S01"), 9, {})});
    ASSERT_TRUE(device.resolve("local").is_object());
    // The membership now builds on the server's revision 9. The update has no base of its own,
    // shown as "-", because it follows the membership in the queue.
    EXPECT_EQ(device.text("SELECT group_concat(action||coalesce(server_base_revision,'-')) FROM local_outbox"
                          " WHERE sync_retired=0"),
              "membership9,update-");
    device.apply_all();
    EXPECT_EQ(device.left(), 0);
}

TEST(Conflicts, OfLearningEndWithTheServersVersion) {
    Device device;
    // A title may be missing, and one odd row must not fail every run.
    device.run("INSERT INTO local_learning_study_work VALUES (?,'run',?,'route',1,NULL,'{}')", device.scope, deck_id);
    // Written as already refused with a conflict. Its payload has no title, so the list must find
    // a name of its own for it.
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt,sync_receipt) VALUES (?,'o','study_run','run','create',1,'','{}','{}',"
               "'{\"status\":\"conflict\",\"code\":\"already_exists\"}')",
               device.scope);
    const Json listed = device.sync({{"type", "conflicts"}});
    EXPECT_EQ(listed.items()->front()["local"]["title"], Json("Учебная попытка"));
    // Nobody is asked about such a run: the conflict is closed, and the work on the device goes
    // with it.
    EXPECT_EQ(device.end_run()["automaticallyResolved"], Json(1));
    EXPECT_EQ(device.count("local_learning_study_work"), 0);
}

// A program takes no run as a whole: the learner is told to begin anew, as long as the refusal is known.
TEST(Conflicts, KeepTheRefusalOfAProgramsRun) {
    Device device;
    device.run("INSERT INTO local_learning_study_work VALUES (?,'run',?,'route',1,NULL,'{}')", device.scope, deck_id);
    // Unlike the run before, this one is rejected and its payload names a programParticipationId.
    // end_run() has to leave both the operation and the work in place.
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt,sync_receipt) VALUES (?,'o','study_run','run','create',1,'',"
               "'{\"programParticipationId\":\"P\"}','{}',"
               "'{\"status\":\"rejected\",\"code\":\"stale_learning_definition\"}')",
               device.scope);
    device.end_run();
    EXPECT_EQ(device.left(), 1);
    EXPECT_EQ(device.count("local_learning_study_work"), 1);
}

// The server was restored while a rating from before the account was on its way.
TEST(Conflicts, SendACarriedRatingAgainThatARestoredServerForgot) {
    Device device;
    // The frozen envelope stands for a rating that was sent once. The refusal says that its time
    // has passed, not that the rating is wrong.
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt,frozen_envelope,sync_receipt) VALUES (?,'o','review_event','item','import',0,'',"
               "'{\"rating\":\"good\"}','{}','{}',"
               "'{\"status\":\"rejected\",\"code\":\"operation_window_expired\"}')",
               device.scope);
    // Nothing can be settled yet: the device first asks for a snapshot, and after that the next
    // end_run() queues the rating again.
    EXPECT_FALSE(device.end_run().contains("learningLeftOnDevice"));
    EXPECT_EQ(device.sync({{"type", "state"}})["needsSnapshot"], Json(true));
    device.snapshot({Exchange::server_deck(deck_id, 1)});
    EXPECT_EQ(device.end_run()["rebased"], Json(true));
    // Looks at rows without a receipt that aren't retired, so it finds the new operation and not
    // the refused one. The action "import" and the rating "good" must both be kept.
    EXPECT_EQ(device.text("SELECT action||(payload->>'$.rating') FROM local_outbox"
                          " WHERE sync_retired=0 AND sync_receipt IS NULL"),
              "importgood");
}

// Its beginning was on its way when a card of it was deleted elsewhere: the server may have a run of that id.
TEST(Conflicts, CarryARunWhoseBeginningAwaitsItsAnswerUnderANewId) {
    Device device;
    device.run("INSERT INTO local_learning_study_work VALUES (?,'run',?,'route',1,NULL,?)", device.scope, deck_id,
               Json{{"id", "run"}, {"items", Json::array({Json{{"id", "i"}, {"cardId", card_id}}})}}.dump());
    // An envelope without a sync receipt means sent but not answered, so the device can't know
    // whether the server has this run.
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt,frozen_envelope) VALUES (?,'o','study_run','run','create',1,'','{}','{}','{}')",
               device.scope);
    device.pull({Exchange::gone("card", card_id, deck_id, 9)}, "g1:9");
    EXPECT_EQ(device.count("local_learning_study_work"), 0);
    // The run leaves the current work and is kept in the history under another id, still naming
    // the deleted card.
    EXPECT_EQ(device.text("SELECT run->>'$.items[0].cardId' FROM local_installation_study_history WHERE id!='run'"),
              card_id);
}

// A card that was deleted here went from the route and the cover as well, of which the server never hears.
TEST(Conflicts, BringACardBackToWhereItWas) {
    Device device;
    Json cover = Exchange::server_deck(deck_id, 4);
    Json data = cover["data"];
    data.set("coverCardId", card_id);
    cover.set("data", data);
    // The card is both the deck's cover and a step of the route. Its removal on the device clears
    // both places, which the last two lines find filled again.
    device.pull({cover, Exchange::server_route(id("R01"), deck_id, 5, card_id)});
    ASSERT_TRUE(device.edit(Exchange::removal("card", card_id)).is_null());
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    EXPECT_EQ(device.end_run()["automaticallyResolved"], Json(1));
    EXPECT_EQ(device.text("SELECT cover_card_id FROM local_decks WHERE id=?", deck_id), card_id);
    EXPECT_EQ(device.text("SELECT structure->>'$.sections[0].items[0].cardId' FROM local_routes"), card_id);
}

TEST(Conflicts, KeepACardThatCameBackInASelectionThatDoesNotShowItYet) {
    Device device;
    device.pull({Exchange::server_selection(id("S01"), 4, {card_id, other_card})});
    // Saves a list of cards as the user sees it and returns the list that is queued for the
    // server.
    const auto sent = [&](Json::Array cards) {
        device.edit({{"kind", "deck"}, {"action", "membership"}, {"id", id("S01")}, {"cardIds", std::move(cards)}});
        return device.queued(id("S01"))["cardIds"];
    };
    ASSERT_TRUE(device.edit(Exchange::removal("card", card_id)).is_null());
    // The user's list lacks the removed card, yet the server still has it in the selection.
    // Leaving it out would take it from there as well.
    EXPECT_EQ(sent({other_card}), Json::array({card_id, other_card}));
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    device.end_run();
    ASSERT_EQ(device.title(card_id), "Их");
    // The card is back, but the selection doesn't show it yet, so an empty list from the user
    // takes out the other card and keeps this one.
    EXPECT_EQ(sent({}), Json::array({card_id}));
}

TEST(Conflicts, BringTheCardsOfADeckBackIntoSelections) {
    Device device;
    device.pull({Exchange::server_selection(id("S01"), 4, {card_id, other_card})});
    // Removing the deck removes its cards, and with them both places in the selection. The deck's
    // return has to restore places that no edit of the selection mentions.
    ASSERT_TRUE(device.edit(Exchange::removal("deck", deck_id)).is_null());
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_deck(deck_id, 9)});
    ASSERT_EQ(device.count("local_card_refs"), 0);
    EXPECT_EQ(device.end_run()["automaticallyResolved"], Json(1));
    EXPECT_EQ(device.count("local_card_refs"), 2);
}

// The server keeps a folder and a card that were deleted here, because another device changed them. What was edited
// before they are back says nothing about where it belongs, unless the user moved it.
TEST(Conflicts, LeaveADeckInTheFolderThatComesBack) {
    const std::string folder = id("F01");
    const std::string subfolder = id("F02");
    const std::string list = id("S01");
    const std::string withdrawn = id("C77");  // its deck never came here
    Device device;
    device.pull({Exchange::server_folder(folder, 4)});
    // Both removals come before the records are pulled, so the records name a folder and a card
    // that the device no longer has.
    ASSERT_TRUE(device.edit(Exchange::removal("folder", folder)).is_null());
    ASSERT_TRUE(device.edit(Exchange::removal("card", card_id)).is_null());
    // Builds the same three records at a given revision: the deck and the subfolder inside the
    // removed folder, and a selection of three cards of which the device has one.
    const auto records = [&](std::int64_t revision) {
        return Json::Array{Exchange::server_deck(deck_id, revision, folder),
                           Exchange::server_folder(subfolder, revision, folder),
                           Exchange::server_selection(list, revision, {card_id, withdrawn, other_card})};
    };
    device.pull(records(5));
    const auto members = [&](Json::Array cards) {
        return device.edit(
            {{"kind", "deck"}, {"action", "membership"}, {"id", list}, {"cardIds", Json::array(std::move(cards))}});
    };

    for (int time = 0; time < 2; ++time) {  // the second edit follows the first, not the server's record
        // The edit names no folder, as the device can't show the one that is gone. The queued edit
        // must still name it, or the server would move the deck out.
        ASSERT_TRUE(device.edit(Exchange::deck(deck_id, "update")).is_object());
        EXPECT_EQ(device.queued(deck_id)["folderId"], Json(folder));
        ASSERT_TRUE(device.edit(Exchange::folder(subfolder, "update")).is_object());
        EXPECT_EQ(device.queued(subfolder)["parentId"], Json(folder));
        ASSERT_TRUE(members({}).is_object());
        // The user emptied the list that they could see, which held `other_card`. The two cards
        // that they couldn't see stay.
        EXPECT_EQ(device.queued(list)["cardIds"], Json::array({card_id, withdrawn}));
    }

    // Moving the deck into a folder that is there makes its place the user's own choice. When an
    // edit after it names no folder, the deck really is taken out.
    ASSERT_TRUE(device.edit(Exchange::deck(deck_id, "update", subfolder)).is_object());
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(device.edit(Exchange::deck(deck_id, "update")).is_object());
        EXPECT_TRUE(device.queued(deck_id)["folderId"].is_null()) << "the user took it out";
    }
}

TEST(Conflicts, KeepTheStepOfACardThatComesBack) {
    const std::string route = id("R01");
    // The first list fills the first section and the second the steps outside sections. The second
    // section stays empty.
    const auto structure = [](Json::Array first, Json::Array others) {
        const auto section = [](const char* entity, Json::Array steps) {
            return Json{{"id", id(entity)}, {"title", "Раздел"}, {"items", Json::array(std::move(steps))}};
        };
        return Json{{"title", "Маршрут"},
                    {"sections", Json::array({section("SE1", std::move(first)), section("SE2", {})})},
                    {"unsectionedItems", Json::array(std::move(others))}};
    };
    // Two steps lead to the card that is removed, one inside a section and one outside, because
    // the places are restored separately.
    const Json gone{{"id", id("TM1")}, {"cardId", card_id}};
    const Json also_gone{{"id", id("TM2")}, {"cardId", card_id}};
    const Json stays{{"id", id("TM3")}, {"cardId", other_card}};
    const Json added{{"id", id("TM4")}, {"cardId", other_card}};
    Device device;
    device.pull({Exchange::record("route", route, deck_id, 5, structure({gone, stays}, {also_gone}))});
    ASSERT_TRUE(device.edit(Exchange::removal("card", card_id)).is_null());
    const auto sent = [&](const Json& edited) {
        Json change{{"kind", "route"}, {"action", "update"}, {"id", route}, {"deckId", deck_id}};
        change.set("structure", edited);
        EXPECT_TRUE(device.edit(change).is_object());
        return device.queued(route)["structure"];
    };

    for (int time = 0; time < 2; ++time) {  // the second edit follows the first, not the server's record
        // The user's version has just the visible steps. The hidden one returns to its place
        // before `stays`, and the one outside the sections returns there.
        EXPECT_EQ(sent(structure({stays, added}, {})), structure({gone, stays, added}, {also_gone}));
    }
    // With the section gone, its hidden step has no place to return to and goes too. The hidden
    // step outside comes back, ahead of the one that moved there.
    Json without_section = structure({}, {stays});
    without_section.set("sections", Json::array());
    Json expected = without_section;
    expected.set("unsectionedItems", Json::array({also_gone, stays}));
    EXPECT_EQ(sent(without_section), expected) << "the user took the section out";
}

// The route of a test's results, when the test was given up with a card that another device deleted.
TEST(Conflicts, SendARouteWhoseTestIsGone) {
    Device device;
    // Puts a route into the library with no operation for it. end_run() has to notice that and
    // queue its creation.
    device.run("INSERT INTO local_routes SELECT scope,?,id,1,? FROM local_decks", id("R01"),
               Exchange::route(id("R01"), deck_id, "create", card_id)["structure"].dump());
    EXPECT_EQ(device.end_run()["rebased"], Json(true));
    const Json envelope = must(Json::parse(device.next()["envelope"].text()));
    EXPECT_EQ(envelope["kind"].text(), "route");
    EXPECT_EQ(envelope["action"].text(), "create");
    EXPECT_EQ(envelope["payload"]["deckId"].text(), deck_id);
    // The creation is already queued although not yet answered, so a second run must not queue
    // another.
    EXPECT_FALSE(device.end_run().contains("rebased"));
}

// The first correction was on its way when the second was made, and was refused too.
TEST(Conflicts, SendTheLastCorrectionOfARoute) {
    Device device;
    // A revision of 0 stands for a route that isn't there yet, and then no expected revision is
    // sent.
    const auto save = [&](const char* action, const char* title, std::int64_t revision) {
        Json route = Exchange::route(id("R01"), deck_id, action, card_id);
        Json structure = route["structure"];
        structure.set("title", title);
        route.set("structure", structure);
        if (revision != 0) route.set("expectedRevision", revision);
        ASSERT_TRUE(device.edit(route).is_object());
    };
    save("create", "Один", 0);
    // The creation is taken out before the second save, so the refusal that follows belongs to the
    // first title alone.
    const Json offer = device.next();
    save("update", "Два", 1);
    Json refused = Exchange::receipt(offer, "rejected");
    refused.set("code", "validation");
    refused.set("fields", Json{{"title", Json::array()}});
    ASSERT_TRUE(device.sync({{"type", "ack"}, {"receipt", refused}}).is_null());
    EXPECT_TRUE(device.next().is_null()) << "it waits for what was refused";
    EXPECT_EQ(device.end_run()["rebased"], Json(true));
    const Json envelope = must(Json::parse(device.next()["envelope"].text()));
    // The server never accepted the first version, so the correction has to go as a creation and
    // not as an update, with the last title.
    EXPECT_EQ(envelope["action"], Json("create"));
    EXPECT_EQ(envelope["payload"]["structure"]["title"], Json("Два"));
}

// The server takes a card only in a form that it knows; nobody may have to leave a refused one as it is.
TEST(Conflicts, TryARefusedCardAgainOnceItWasChanged) {
    struct Case {
        bool is_new;
        bool is_deleted;
        std::string then;  // what is sent
    };
    // The four cases cross new or known with changed or deleted. A new card that is deleted leaves
    // nothing to send. A deletion has no title, hence the space at the end of "delete ".
    for (const Case& each : {Case{true, false, "create Вторая"},
                             {true, true, ""},
                             {false, false, "update Вторая"},
                             {false, true, "delete "}}) {
        SCOPED_TRACE(each.then);
        Device device;
        const std::string card = each.is_new ? id("C09") : card_id;
        ASSERT_TRUE(device.edit(Exchange::card(card, deck_id, each.is_new ? 0 : 1, "Первая")).is_object());
        Json refused = Exchange::receipt(device.next(), "rejected");
        refused.set("code", "validation");
        ASSERT_TRUE(device.sync({{"type", "ack"}, {"receipt", refused}}).is_null());
        // Sending the same content again would only be refused again, so the operation is held
        // until the card differs.
        EXPECT_FALSE(device.end_run().contains("rebased")) << "nothing has changed yet";

        const std::int64_t revision = device.integer("SELECT local_revision FROM local_cards WHERE id=?", card);
        Json newer = Exchange::card(card, deck_id, revision, "Вторая");
        if (each.is_deleted) newer = Exchange::removal("card", card);
        ASSERT_FALSE(device.edit(newer).is_string());
        const Json state = device.sync({{"type", "state"}});
        // Both operations are still pending: the refused one, which is held, and the newer one
        // behind it.
        EXPECT_EQ(state["pending"], Json(2));
        EXPECT_EQ(state["held"], Json(1));
        EXPECT_EQ(device.end_run()["rebased"], Json(true));
        const Json offer = device.next();
        if (each.then.empty()) {
            EXPECT_TRUE(offer.is_null());
        } else {
            const Json envelope = must(Json::parse(offer["envelope"].text()));
            const Json& title = envelope["payload"]["bundle"]["title"];
            EXPECT_EQ(std::string(envelope["action"].text()) + " " + std::string(title.text()), each.then);
            // A card that the server never took has no base. The known one goes back to 2, the
            // revision it came with when the device was set up.
            EXPECT_EQ(envelope["baseRevision"], each.is_new ? Json() : Json(2));
        }
        device.apply_all();
        EXPECT_EQ(device.left(), 0);
    }
}

// The deck was deleted elsewhere, so no screen shows what was written in it.
TEST(Conflicts, SaveWhatWasWrittenInADeletedDeck) {
    Device device;
    // Gives the card a text that links to another card. The nested objects are copied out, changed
    // and set back one after the other, from the inside outwards.
    const auto link = [](Json change, const std::string& target) {
        Json bundle = change["bundle"];
        const std::string html = "<a data-card-id=\"" + target + "\">связь</a>";
        const Json text{{"id", "text"}, {"type", "text"}, {"content", Json{{"format", "html"}, {"html", html}}}};
        Json document = bundle["document"];
        document.set("nodes", Json::array({text}));
        bundle.set("document", std::move(document));
        change.set("bundle", std::move(bundle));
        return change;
    };
    // The two cards link to each other, so neither can be rescued first with a link that is
    // already right.
    ASSERT_TRUE(device.edit(link(Exchange::card(id("C09"), deck_id, 0, "Новая"), card_id)).is_object());
    ASSERT_TRUE(device.edit(link(retitled("Моя", 1), id("C09"))).is_object());
    device.meet("deleted", 9);
    device.meet("deleted", 9);
    device.pull({Exchange::gone("deck", deck_id, deck_id, 9), Exchange::gone("card", card_id, deck_id, 9),
                 Exchange::gone("card", other_card, deck_id, 9), Exchange::gone("card", id("C09"), deck_id, 9)});
    EXPECT_EQ(device.end_run()["rescued"], Json(2));
    device.apply_all();
    EXPECT_EQ(device.left(), 0);
    device.pull({}, "g1:10");
    // Both cards must land in one restored deck and not in a deck each.
    EXPECT_EQ(
        device.text("SELECT group_concat(d.title||': '||c.title) FROM (SELECT * FROM local_cards ORDER BY title) c"
                    " JOIN local_decks d ON d.id=c.deck_id"),
        "Колода (восстановлено): Моя,Колода (восстановлено): Новая");
    // Counts the cards that name the other one's present id, in the stored bundle and in what is
    // queued. Links that still led to the deleted ids wouldn't count.
    EXPECT_EQ(device.integer("SELECT count(*) FROM local_cards c JOIN local_cards other ON other.id!=c.id"
                             " JOIN local_outbox o ON o.entity_id=c.id AND o.sync_retired=0"
                             " WHERE instr(c.bundle,other.id) AND instr(o.payload,other.id)"),
              2)
        << "each links to the other";
}

// The selection and the route list what became of the card, not the one that is gone.
TEST(Conflicts, SaveASelectionAndARouteWithTheirRescuedCard) {
    Device device;
    device.pull({Exchange::server_selection(id("S01"), 4, {card_id, other_card}),
                 Exchange::server_route(id("RT1"), deck_id, 5, card_id)});
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    // Changes the selection without its list, so the list that is saved later has to come from
    // what the device holds.
    Json renamed = Exchange::selection(id("S01"), "update", {});
    renamed.erase("cardIds");
    ASSERT_TRUE(device.edit(renamed).is_object());
    ASSERT_TRUE(device.edit(Exchange::route(id("RT1"), deck_id, "update", card_id)).is_object());
    device.pull({Exchange::gone("card", card_id, deck_id, 9), Exchange::gone("deck", id("S01"), id("S01"), 9),
                 Exchange::gone("route", id("RT1"), deck_id, 9)});
    // What waits for the card is refused only after its copy was sent.
    for (int run = 0; run < 3; ++run) {
        for (std::int64_t revision = 10; true; ++revision) {
            const Json offer = device.next();
            if (offer.is_null()) break;
            // Plays a server that has deleted the three old records: it takes whatever is created
            // and refuses the rest. Rescued work therefore gets through only as new records.
            if (must(Json::parse(offer["envelope"].text()))["action"] != Json("create")) {
                device.refuse(offer, "deleted", 9);
            } else {
                ASSERT_TRUE(device.sync({{"type", "ack"}, {"receipt", Device::applied(offer, revision)}}).is_null());
            }
        }
        device.end_run();
    }
    EXPECT_EQ(device.left(), 0);
    const std::string copy = device.text("SELECT id FROM local_cards WHERE title='Моя'");
    // The copy stands in the place of the deleted card, before the other one, so the order of the
    // selection is kept.
    EXPECT_EQ(device.text("SELECT group_concat(card_id) FROM (SELECT card_id FROM local_card_refs ORDER BY position)"),
              copy + "," + other_card);
    // json_tree goes through the route at every depth, so it finds the step in the section as well
    // as the one outside. Both must name the copy.
    EXPECT_EQ(device.text("SELECT group_concat(s.value) FROM local_routes r, json_tree(r.structure) s"
                          " WHERE s.key='cardId'"),
              copy + "," + copy);
}

// What replaced a refused edit was given up, as a test's route is with the test, while other work waited for it.
TEST(Conflicts, ReleaseWorkWhenItsReplacementIsGivenUp) {
    Device device;
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    device.cover(card_id);
    device.meet("server_revision_changed", 9);
    device.pull({Exchange::server_card(card_id, deck_id, 9, "Их")});
    ASSERT_TRUE(device.resolve("local").is_object());
    // Retires every operation of the card by hand, the replacement too, so nothing is left that
    // the cover could be waiting for.
    device.run("UPDATE local_outbox SET sync_retired=1 WHERE entity_id=?", card_id);
    const Json offer = device.next();
    ASSERT_TRUE(offer.is_object());
    EXPECT_EQ(must(Json::parse(offer["envelope"].text()))["kind"], Json("deck"));
}

// Answers stay in the queue after they were sent. No step of a synchronisation may read them all again.
TEST(Conflicts, AreFoundWithoutReadingTheLearningOfYears) {
    Device device;
    ASSERT_TRUE(device.edit(retitled("Моя", 1)).is_object());
    device.meet("server_revision_changed", 9);
    // Measures a request by the work of SQLite and not by time, which keeps the test steady on
    // slow machines. The handler is called about once per 100 instructions of SQLite's virtual
    // machine.
    const auto steps = [&](const Json& request) {
        int count = 0;
        const auto counted = [](void* steps) {
            ++*static_cast<int*>(steps);
            // Any other value than 0 would interrupt the statement.
            return 0;
        };
        sqlite3_progress_handler(device.connection().handle(), 100, counted, &count);
        EXPECT_FALSE(device.sync(request).is_string());
        // Takes the handler away before `count` goes out of scope, as SQLite would otherwise write
        // through a dead pointer.
        sqlite3_progress_handler(device.connection().handle(), 0, nullptr, nullptr);
        return count;
    };
    const Json run{{"type", "record_run"}, {"succeeded", true}, {"retry_at", nullptr}};
    const std::vector<Json> requests{{{"type", "state"}}, {{"type", "conflicts"}}, {{"type", "sync_details"}}, run};
    std::vector<int> before;
    for (const Json& request : requests) before.push_back(steps(request));
    // Adds 5000 answered ratings for each row in the queue, which holds the one refused edit.
    must(device.connection().run(
        "WITH RECURSIVE answer(number) AS (SELECT 1 UNION ALL SELECT number+1 FROM answer WHERE number<5000)"
        " INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,protocol_version,"
        "request_hash,payload,receipt,sync_receipt) SELECT scope,'answer'||number,'review_event','item'||number,'rate',1,"
        "protocol_version,request_hash,'{}',receipt,'{\"status\":\"applied\"}' FROM answer,local_outbox"));
    for (std::size_t at = 0; at < requests.size(); ++at) {
        // Allows 50 more calls, or about 5000 instructions. Reading 5000 rows takes several
        // instructions a row and would go past that, so a request that scans the old answers
        // fails.
        EXPECT_LT(steps(requests[at]), before[at] + 50) << requests[at].dump();
    }
}
