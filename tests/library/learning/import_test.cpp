/*
 * Plays the server's part for one downloaded deck: pages of learning records are staged, local
 * work is queued in local_outbox and given receipts, and the answers of the learning, review, sync
 * and downloads commands are checked. A page replaces the deck's records only when it is the last
 * one, and its position tells up to which revision the server's state is included. Much turns on
 * comparing that position with the revision in a receipt: work that was applied later than the
 * page must not be lost, and work that it covers must not count twice.
 */
#include <gtest/gtest.h>

#include "library/learning/learner.h"

namespace {

using test::id;

// An account that downloaded one deck.
class ImportTest : public testing::Test {
protected:
    // The order matters: the account comes first, then its workspace, whose scope is in "where"
    // when the deck and the card are added and when the later rows are written. Catalog, download
    // and member rows together make the deck one that the server offers and the device has in
    // full.
    ImportTest() {
        learner.who = learner.account();
        learner.where =
            test::must(library::ensure_workspace(learner.connection(), learner.who.user_id, learner.who.workspace_id));
        learner.add_deck(test::deck);
        learner.add_card(id("AC1"));
        // Matches editorRevision 1 in review_state, so the record speaks of the very card that is
        // on the device.
        learner.run("UPDATE local_cards SET canonical_editor_revision=1");
        learner.run("INSERT INTO local_library_catalog VALUES (?,?,'{\"type\":\"workspace\"}',1)", learner.where,
                    test::deck);
        learner.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) "
                    "VALUES (?,?,'Колода','ready',1)",
                    learner.where, test::deck);
        learner.run("INSERT INTO local_download_members VALUES (?,?,'card',?,NULL)", learner.where, test::deck,
                    id("AC1"));
    }

    static Json record(const char* kind, const std::string& record_id, Json data) {
        return Json{{"kind", kind}, {"id", record_id}, {"data", std::move(data)}, {"revision", 1}};
    }
    static Json definition() {
        return record("assessment_definition", test::route,
                      test::json("{'study':{'checksum':'c','route':{'id':'" + test::route + "','items':[{'id':'" +
                                 id("AT1") + "','cardId':'" + id("AC1") + "'}]}},'test':{'checksum':'t'}}"));
    }
    static Json review_state() {
        return record("review_state", id("AR1"),
                      Json{{"cardId", id("AC1")},
                           {"sourceDeckId", test::deck},
                           {"editorRevision", 1},
                           {"recallRevision", "r"},
                           {"state", test::json("{'version':4,'stability':3.0}")}});
    }
    // Returns null when the page is taken and an error code as a JSON string when it isn't.
    // "after" is how many records the device claims to have staged already, and the page's offset
    // is that number plus its own records: one record after 0 gives 1, which is the "after" of the
    // next page.
    Json stage(std::int64_t after, Json::Array records, bool more, std::int64_t position = 7) {
        // Computed up front, because the records are moved into the page further down.
        const auto end = after + static_cast<std::int64_t>(records.size());
        return learner.learning(Json{{"type", "stage"},
                                     {"id", test::deck},
                                     {"after", after},
                                     {"page", Json{{"version", 1},
                                                   {"deckId", test::deck},
                                                   {"snapshotToken", "token"},
                                                   {"cursor", "cursor"},
                                                   {"position", position},
                                                   {"timezone", "Europe/Moscow"},
                                                   {"extendedTestHistory", false},
                                                   {"reviewVersions", test::json("{'algorithm':1,'parameters':1}")},
                                                   {"offset", end},
                                                   {"hasMore", more},
                                                   {"changes", std::move(records)}}}});
    }
    // Shows how far an unfinished copy has got, as token and offset, and is null when none is
    // under way.
    Json position() { return learner.learning(Json{{"type", "bootstrap_state"}, {"id", test::deck}}); }
    Json state() { return learner.learning(Json{{"type", "study_state"}, {"route", test::route}}); }

    test::Learner learner;
};

TEST_F(ImportTest, CountsTheLearningThatTheServerLacks) {
    EXPECT_TRUE(stage(0, {definition()}, false).is_null());
    for (const char* kind : {"study_run", "review_event", "test_session", "card"}) {
        // The kind is bound once and used for both the operation id and the kind, which keeps the
        // operation ids distinct.
        learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                    "request_hash,payload,receipt) VALUES (?,?2,?2,'E','',1,'',json_object('deckId',?3),'{}')",
                    learner.where, kind, test::deck);
    }
    learner.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\"}' WHERE entity_kind='test_session'");
    // Four rows, but the test session has been applied and a card isn't learning, which leaves the
    // run and the rating.
    EXPECT_EQ(learner.learning(Json{{"type", "statistics"}})["pending"], Json(2));
}

TEST_F(ImportTest, SwapsTheRecordsInWithTheLastPage) {
    EXPECT_EQ(learner.learning(Json{{"type", "pending_decks"}}), Json::array({test::deck}));
    learner.run("UPDATE local_library_catalog SET metadata='{\"type\":\"market\"}'");  // not acquired, but offered
    EXPECT_EQ(learner.learning(Json{{"type", "pending_decks"}}), Json::array({test::deck}));
    // Nothing is staged yet, so a page that claims to follow one record has no place.
    EXPECT_EQ(stage(1, {definition()}, true), Json("local_conflict"));
    EXPECT_TRUE(stage(0, {definition()}, true).is_null());
    EXPECT_EQ(position(), test::json("{'token':'token','offset':1}"));
    EXPECT_EQ(state(), Json("study_download_required"));  // half a copy is none

    Json broken = review_state();
    broken.set("revision", 1.5);
    // A revision has to be a whole number. The refused page leaves the staged first record alone:
    // the next good page still joins on at 1, while one that starts at 0 again is a conflict.
    EXPECT_EQ(stage(1, {broken}, false), Json("local_validation"));
    EXPECT_EQ(stage(0, {review_state()}, false), Json("local_conflict"));
    EXPECT_TRUE(stage(1, {review_state()}, false).is_null());
    // With the last page the copy becomes the deck's state in one go: the progress is gone, the
    // staging table is empty and the deck is no longer pending.
    EXPECT_TRUE(position().is_null());
    EXPECT_EQ(state()["definition"]["checksum"], Json("c"));
    EXPECT_EQ(learner.learning(Json{{"type", "pending_decks"}}), Json::array());
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_learning_stage"), 0);
}

// Sent again, the one that the server has would count twice.
TEST_F(ImportTest, FindsRatingsOfWhichTheServerForgotTheReceipt) {
    stage(0, {definition()}, false);
    for (const char* operation : {"had", "lost"}) {
        // Both ratings were sent, and their receipts say only that the server no longer knows the
        // outcome. In the table they look the same, so nothing but the server's own records can
        // tell them apart.
        learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                    "request_hash,payload,receipt,frozen_envelope,sync_receipt,last_sync_problem) VALUES "
                    "(?,?,'review_event',?,'rate',1,'',json_object('deckId',?),'{}','{}',"
                    "'{\"status\":\"rejected\",\"code\":\"operation_window_expired\"}','snapshot_outcome_unknown')",
                    learner.where, operation, id("AR1"), test::deck);
    }
    // Ends a successful synchronisation and counts the rows without a receipt, that is, those that
    // will be sent again.
    const auto end_run = [&] {
        learner.ask("sync", Json{{"type", "record_run"}, {"succeeded", true}, {"retry_at", nullptr}});
        return learner.integer("SELECT count(*) FROM local_outbox WHERE sync_receipt IS NULL");
    };
    // After the first run nothing may be sent again. Instead the deck is pending once more,
    // although it has been read, since its records have to be fetched to decide.
    EXPECT_EQ(end_run(), 0);
    EXPECT_EQ(learner.learning(Json{{"type", "pending_decks"}}), Json::array({test::deck}));
    // The fresh records name "had" by its actionId and don't name "lost". So one row loses its
    // receipt at the end of the next run and goes out anew.
    stage(0, {definition(), record("review_event", id("AE1"), Json{{"actionId", "had"}})}, false);
    EXPECT_EQ(learner.learning(Json{{"type", "pending_decks"}}), Json::array());
    EXPECT_EQ(end_run(), 1);
}

TEST_F(ImportTest, TellsWhetherASynchronisationHasToComeFirst) {
    // Null means that learning can start right away. Otherwise the answer names what has to come
    // first: the download, the sending of edits, or a refusal that no synchronisation will cure. A
    // null deck asks about reviewing across decks.
    const auto awaited = [&](Json deck, bool review = false) {
        return learner.learning(Json{{"type", "awaited"}, {"deck", deck}, {"review", review}});
    };
    EXPECT_EQ(awaited(test::deck), Json("download"));
    EXPECT_EQ(awaited(Json()), Json("download"));
    stage(0, {definition()}, false);
    EXPECT_TRUE(awaited(test::deck).is_null());

    learner.add_card(id("AC2"));
    struct Work {
        const char *kind, *action;
        std::string entity, payload;
        bool studied;  // reviews wait for each of them
    };
    const std::string here = (Json{{"deckId", test::deck}}).dump();
    std::int64_t position = 7;
    // The second row is the exception: a card update whose payload doesn't report changed learning
    // holds up reviews of the deck but not studying it. The other three hold up both.
    for (const auto& [kind, action, entity, payload, studied] :
         {Work{"card", "create", id("AC2"), R"({"learningChanged":true})", true},
          Work{"card", "update", id("AC1"), "{}", false}, Work{"test_session", "result_route", id("AT1"), here, true},
          Work{"deck", "membership", test::deck, "{}", true}}) {
        SCOPED_TRACE(std::string(kind) + " " + action);
        // One row at a time, so that each answer below is due to the current case alone.
        learner.run("DELETE FROM local_outbox");
        learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                    "request_hash,payload,receipt) VALUES (?,'o',?,?,?,1,'',?,'{}')",
                    learner.where, kind, entity, action, payload);
        const Json edits = studied ? Json("edits") : Json();
        EXPECT_EQ(awaited(test::deck), edits);
        EXPECT_EQ(awaited(test::deck, true), Json("edits"));
        EXPECT_TRUE(awaited(Json()).is_null());  // what was reviewed before still can be
        // Each case is applied one revision later than the last, beginning with 8, while the
        // records were read at the revision before. Being applied isn't enough: the wait ends when
        // a page with at least that position has been staged.
        learner.run("UPDATE local_outbox SET sync_receipt=json_object('status','applied','revision',?)", ++position);
        EXPECT_EQ(awaited(test::deck), edits);
        stage(0, {definition()}, false, position);
        EXPECT_TRUE(awaited(test::deck, true).is_null());
    }

    // What waits for a refused deck comes as little as the deck.
    learner.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"rejected\"}'");
    EXPECT_EQ(awaited(test::deck), Json("refused"));
    learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
                "payload,receipt) VALUES (?,'p','card',?,'create',1,'','{\"learningChanged\":true}','{}')",
                learner.where, id("AC2"));
    // A new edit that may still succeed outweighs the refusal, and the answer is "edits" until the
    // edit is made to depend on the refused row.
    EXPECT_EQ(awaited(test::deck), Json("edits"));
    // The new row has the highest sequence and the refused one the lowest, so this makes the new
    // edit wait for the refused one.
    learner.run("INSERT INTO local_outbox_dependencies SELECT max(sequence),min(sequence) FROM local_outbox");
    EXPECT_EQ(awaited(test::deck), Json("refused"));
}

TEST_F(ImportTest, WaitsForDecksThatTheServersListWillName) {
    const auto awaited = [&](Json deck) { return learner.learning(Json{{"type", "awaited"}, {"deck", deck}}); };
    // Takes away what the constructor set up about the download and the catalog, leaving a deck
    // that exists in the local tables only.
    learner.run("DELETE FROM local_deck_downloads");
    learner.run("DELETE FROM local_library_catalog");
    EXPECT_TRUE(awaited(test::deck).is_null());  // only this device knows it
    // A server shadow proves that the server knows the deck, so its list will name it and the
    // download is worth waiting for.
    learner.run("INSERT INTO local_server_shadows VALUES (?,'deck',?,'{}')", learner.where, test::deck);
    EXPECT_EQ(awaited(test::deck), Json("download"));
    EXPECT_EQ(awaited(Json()), Json("download"));
    // Neither comes by itself.
    for (const std::string table : {"local_offline_exclusions", "local_download_access"}) {
        SCOPED_TRACE(table);
        learner.run("INSERT INTO " + table + "(scope,deck_id) VALUES (?,?)", learner.where, test::deck);
        EXPECT_TRUE(awaited(test::deck).is_null());
        learner.run("DELETE FROM " + table);
    }
}

TEST_F(ImportTest, ReadsOnlyDecksAnewThatWereTouched) {
    const std::string other = id("AD2"), selection = id("AD3");
    for (const std::string& deck : {other, selection}) {
        learner.add_deck(deck);
        learner.run("INSERT INTO local_library_catalog VALUES (?,?,'{\"type\":\"workspace\"}',1)", learner.where, deck);
        learner.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) "
                    "VALUES (?,?,'Колода','ready',1)",
                    learner.where, deck);
    }
    learner.run("INSERT INTO local_download_members VALUES (?,?,'deck',?,NULL)", learner.where, selection, test::deck);
    // Applies a synchronisation up to the given position and tells which decks are behind it, as a
    // sum of 1 for the deck, 10 for the other one and 100 for the selection. 101 is therefore the
    // deck and the selection, 111 all three, and 0 none.
    const auto pending = [&](int position, Json::Array changes = {}, bool extended_history = false) {
        const Json access{{"extendedHistory", extended_history}, {"latestId", nullptr}, {"latestCompletedAt", nullptr}};
        learner.ask("sync", Json{{"type", "apply"},
                                 {"cursor", "g1:1"},
                                 {"changes", std::move(changes)},
                                 {"learning_position", position},
                                 {"review_position", position},
                                 {"learning_history_access", access}});
        return learner.integer("SELECT sum(CASE deck_id WHEN ? THEN 1 WHEN ? THEN 10 ELSE 100 END)"
                               " FROM local_learning_coverage WHERE position<?",
                               test::deck, other, position);
    };
    // Queues a row that the server has already applied at the given revision. Kind and revision
    // form the operation id, so repeated calls don't collide.
    const auto answered = [&](const char* kind, int revision) {
        learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                    "request_hash,payload,receipt,sync_receipt) VALUES (?1,?2||?3,?2,'E','',1,'',"
                    "json_object('deckId',?4),'{}',json_object('status','applied','revision',?3))",
                    learner.where, kind, revision, test::deck);
    };
    // Sets the coverage of each downloaded deck to the position, as if their records had just been
    // read. It also undoes the outcome of the step before.
    const auto read_all = [&](int position) {
        learner.run("INSERT OR REPLACE INTO local_learning_coverage"
                    " SELECT scope,deck_id,'c',?,'Europe/Moscow',0 FROM local_deck_downloads",
                    position);
    };
    read_all(7);
    EXPECT_EQ(pending(7), 0);

    // From 7 to 9 both revisions are known to be this device's answers to the deck, so the other
    // deck can be moved on to 9 without being read.
    answered("study_run", 8);
    answered("review_event", 9);
    EXPECT_EQ(pending(9), 101);  // the deck, and the selection with its cards

    read_all(9);
    // Between 9 and 11 only 11 is known. Revision 10 could have touched anything, so no deck may
    // be skipped.
    answered("study_run", 11);
    EXPECT_EQ(pending(11), 111);  // nobody here knows of the tenth

    read_all(11);
    answered("study_run", 13);
    // Here 12 and 13 are both accounted for, and still all three are due: 12 renames the other
    // deck (10), and 13 is an answer to the deck that the selection also uses (101).
    const Json renamed =
        test::json("{'kind':'deck','id':'" + other + "','deckId':'" + other +
                   "','action':'upsert','revision':12,'projectionVersion':1,'data':{'lineId':'" + other +
                   "','title':'Иначе','description':null,'kind':'deck','folderId':null,'createdAt':1}}");
    EXPECT_EQ(pending(13, {renamed}), 111);

    read_all(13);
    answered("study_run", 14);
    // By revisions alone this would be 101, as 14 is the device's own answer. The switch to
    // extended history makes the older records of each deck incomplete.
    EXPECT_EQ(pending(14, {}, true), 111);  // the account may see the answers of older tests now
}

TEST_F(ImportTest, KeepsWorkThatTheServerHasNotSeenAndDropsTheRest) {
    stage(0, {definition()}, false);
    learner.study(test::route, id("AS1"));
    // The same page again, without the run in it. The run is still waiting in the queue, so its
    // absence means just that the server hasn't seen it.
    stage(0, {definition()}, false);
    EXPECT_FALSE(state()["state"].is_null());

    // Applied at 8: a page at position 7 was made before that and says nothing about the run, so
    // the run stays. A page at 8 includes that revision and still has no such run, and then the
    // local one goes.
    learner.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":8}'");
    stage(0, {definition()}, false, 7);
    EXPECT_FALSE(state()["state"].is_null());
    stage(0, {definition()}, false, 8);
    EXPECT_TRUE(state()["state"].is_null());
}

TEST_F(ImportTest, TakingADeckOffTheDeviceLeavesWhatIsYetToBeSent) {
    stage(0, {definition()}, false);
    learner.study(test::route, id("AS1"));
    // Marks the deck and its card as being here because of the download alone, so taking the deck
    // off the device removes them.
    learner.run("INSERT INTO local_download_only VALUES (?1,'deck',?2),(?1,'card',?3)", learner.where, test::deck,
                id("AC1"));
    const auto remove = [&] {
        learner.ask("downloads", Json{{"type", "set_offline"}, {"id", test::deck}, {"keep", false}});
        return learner.integer("SELECT count(*) FROM local_outbox WHERE entity_kind='study_run'");
    };
    // The deck's row is gone after this, but the queued run isn't, because it has no receipt yet.
    EXPECT_EQ(remove(), 1);
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_decks WHERE id=?", test::deck), 0);
    learner.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":8}'");
    learner.add_deck(test::deck);  // it came back meanwhile
    // The same removal now takes the queue row along, since the server has applied the run and
    // nothing would be lost.
    EXPECT_EQ(remove(), 0);
}

TEST_F(ImportTest, ADeletedCardOrWithdrawnAccessLeavesNoRunBehindThatCannotEnd) {
    stage(0, {definition()}, false);
    learner.study(test::route, id("AS1"));

    // Blocked access hides the learning: the state asks for a download and the entry is null. The
    // run itself isn't deleted, which shows once access is back and the records have been staged
    // again.
    learner.run("INSERT INTO local_sync_access VALUES (?,?,1,'blocked')", learner.where, test::deck);
    EXPECT_EQ(state(), Json("study_download_required"));
    EXPECT_TRUE(learner.learning(Json{{"type", "study_entry"}, {"deck", test::deck}}).is_null());
    learner.run("DELETE FROM local_sync_access");
    stage(0, {definition()}, false);
    EXPECT_EQ(state()["state"]["id"], Json(id("AS1")));  // the run goes on where it stopped

    // The tombstone alone clears the queue, with no command in between. The run has the deleted
    // card as its only item, so it could neither be finished nor sent.
    learner.run("INSERT INTO local_sync_card_tombstones VALUES (?,?)", learner.where, id("AC1"));
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox"), 0);
    stage(0, {definition()}, false);
    // Starting another run on the same route must work, which it couldn't if the old one were
    // still in the way.
    learner.study(test::route, id("AS2"));
}

TEST_F(ImportTest, RatesWhatTheServersRecordsName) {
    // Without records the answer is a code and not an empty queue, so that "nothing to review"
    // can't be mistaken for "not read yet".
    EXPECT_EQ(learner.review(test::json("{'type':'queue','query':{}}")), Json("review_download_required"));
    stage(0, {definition(), review_state()}, false);
    const Json queue = learner.review(test::json("{'type':'queue','query':{}}"));
    ASSERT_EQ(queue["items"].items()->size(), 1U);

    const std::string operation = library::new_operation_id();
    Json basis = learner.review(
        Json{{"type", "answer_basis"}, {"query", Json::object()}, {"id", id("AR1")}, {"operation", operation}});
    EXPECT_EQ(basis["deviceId"], Json("device"));
    // As the page sends it back: with the replayed state, and with 3 for 3.0.
    Json item = basis["item"];
    EXPECT_EQ(item["state"]["stability"], Json(3.0));
    item.set("state", test::json("{'version':4,'stability':3}"));
    basis.set("item", item);
    basis.set("reviewState", item["state"]);
    const Json commit{{"type", "commit"}, {"query", Json::object()},
                      {"id", id("AR1")},  {"operation", operation},
                      {"rating", "good"}, {"session", library::new_operation_id()},
                      {"basis", basis},   {"result", test::json("{'reviewedAt':'now','reviewState':{'version':5}}")}};
    EXPECT_EQ(learner.review(commit)["reviewState"]["version"], Json(5));
    EXPECT_EQ(learner.text("SELECT action FROM local_outbox"), "rate");

    // The staged page named algorithm 1. With another version the queue is refused, since a rating
    // would build on a state that this code can't continue, but statistics still answer.
    learner.run("UPDATE local_review_coverage SET algorithm=2");
    EXPECT_EQ(learner.review(test::json("{'type':'queue','query':{}}")), Json("review_algorithm_incompatible"));
    EXPECT_EQ(learner.review(test::json("{'type':'statistics'}"))["items"], Json::array());
}

TEST_F(ImportTest, StatisticsReplayOnlyWhatTheServerHasYetToCount) {
    Json state = review_state();
    Json data = state["data"];
    // Two repetitions in the state match the two events below, so the server's count can be taken
    // as complete for this item.
    data.set("state", test::json("{'version':4,'state':'review','reps':2,'dueAt':'2026-01-05T00:00:10.000Z'}"));
    state.set("data", data);
    const auto event = [](const std::string& event_id, const char* rating, const char* time) {
        return record("review_event", event_id,
                      Json{{"id", event_id},
                           {"recallItemId", id("AR1")},
                           {"reviewedAt", std::string("2026-01-02T00:00:") + time + ".000Z"},
                           {"rating", rating},
                           {"scheduledDaysBefore", 0},
                           {"scheduledDaysAfter", 3},
                           {"stateBefore", "new"},
                           {"stateAfter", "relearning"}});
    };
    EXPECT_TRUE(stage(0, {definition(), state, event(id("AE1"), "hard", "01"), event(id("AE2"), "easy", "00")}, false)
                    .is_null());
    const auto statistics = [&] { return learner.review(test::json("{'type':'statistics'}")); };
    // Times are seconds since 1970: 1767571210 is 2026-01-05T00:00:10Z. An answer is packed as
    // seconds times four plus the rating, with 1 for hard and 3 for easy, so hard at second 01
    // becomes 7069248005 and easy at second 00 becomes 7069248003.
    constexpr std::int64_t due = 1767571210, hard = 1767312001LL * 4 + 1, easy = 1767312000LL * 4 + 3;
    const Json known = Json::array({Json::array({id("AC1"), Json::array({Json::array({id("AR1"), due, 0, 1,  //
                                                                                      Json::array({hard, easy})})})})});
    // "known" holds what was taken over from the server's state, "items" what has to be replayed
    // from the history. The item appears in one of them and not in both.
    EXPECT_EQ(statistics()["known"], known);
    EXPECT_EQ(statistics()["items"], Json::array());
    // On a full disk the database has one connection, and nobody reads beside it.
    learner.run("PRAGMA locking_mode=EXCLUSIVE");
    learner.run("UPDATE local_workspaces SET revision=revision+1");
    EXPECT_EQ(statistics()["known"], known);

    learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
                "payload,receipt) VALUES (?,'O','review_event',?,'rate',1,'','{}','{}')",
                learner.where, id("AR1"));
    // The staged state has version 4. A rating without a receipt, or with one that leads to
    // version 5, is missing from it, and the item must be replayed. With version 4 the state
    // already includes the rating, and on a conflict the server didn't take it, so in both cases
    // the known figures hold.
    for (const auto& [receipt, counted] : {std::pair<const char*, bool>{nullptr, false},
                                           {"{\"review\":{\"state\":{\"version\":5}}}", false},
                                           {"{\"review\":{\"state\":{\"version\":4}}}", true},
                                           {"{\"status\":\"conflict\"}", true}}) {
        learner.run("UPDATE local_outbox SET sync_receipt=?",
                    receipt ? std::optional<std::string>(receipt) : std::nullopt);
        EXPECT_EQ(statistics()["known"], counted ? known : Json::array());
        EXPECT_EQ(statistics()["items"].items()->size(), counted ? 0U : 1U);
    }

    // Of two answers in one second, only the whole history tells the later one.
    learner.run("UPDATE local_learning_server_records SET entry=replace(entry,'00:00:01.000Z','00:00:00.000Z')");
    EXPECT_EQ(statistics()["known"], Json::array());
    EXPECT_EQ(statistics()["items"].items()->size(), 1U);
}

// A session begun before the device had an account goes on with the same items, as long as their cards are unchanged.
TEST_F(ImportTest, ContinuesACarriedOverReviewSession) {
    // The item as it was kept before there was an account: its id is the client key, and it has no
    // recallRevision. That makes it easy to tell from the server's item, which has the revision
    // "r".
    const Json candidate{{"id", test::recall_item(id("AC1"))},
                         {"_clientKey", test::recall_item(id("AC1"))},
                         {"deckId", test::deck},
                         {"sourceDeckId", test::deck},
                         {"cardId", id("AC1")},
                         {"prompt", "Вопрос"},
                         {"answer", "Ответ"},
                         {"context", test::json("{'kind':'card'}")},
                         {"history", Json::array()},
                         {"state", test::json("{'version':0}")}};
    // Both rows are stored under the key of an empty query, the one that the queue is asked for
    // below. With another key the session wouldn't be found.
    const std::string key = library::review::Query{}.key();
    learner.run("INSERT INTO local_review_sessions VALUES (?,?,'session')", learner.where, key);
    learner.run("INSERT INTO local_installation_review_sessions VALUES (?,?,?)", learner.where, key,
                Json::array({candidate}).dump());
    const auto queue = [&] { return learner.review(test::json("{'type':'queue','query':{}}"))["items"]; };
    stage(0, {definition(), review_state()}, false);
    // Nothing in the queue links the card to this device's earlier work yet, so the server's item
    // is used although a carried-over one is stored.
    const Json servers = queue();
    ASSERT_EQ(servers.items()->size(), 1U);
    EXPECT_EQ(servers.items()->front()["recallRevision"], Json("r"));

    // These two applied rows are the link: the card was created from here and its opening was
    // imported. They are the first rows of the outbox, so they get the sequences 1 and 2, which
    // the carried-over item then shows as _cardSequence and studySequence.
    for (const auto& [kind, action] : {std::pair("card", "create"), std::pair("study_open", "import")}) {
        learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                    "request_hash,payload,receipt,sync_receipt) "
                    "VALUES (?,?,?,?,?,1,'',?,'null','{\"status\":\"applied\"}')",
                    learner.where, kind, kind, id("AC1"), action,
                    Json{{"cardId", id("AC1")}, {"deckId", test::deck}}.dump());
    }
    const Json items = queue();
    ASSERT_EQ(items.items()->size(), 1U);
    EXPECT_EQ(items.items()->front()["_cardSequence"], Json(1));
    EXPECT_EQ(items.items()->front()["studySequence"], Json(2));
    // The question now differs from the stored candidate, so the old item is given up. The
    // server's takes its place, recognisable by its revision, with the prompt read from the card
    // as it is now.
    learner.run("UPDATE local_cards SET bundle=json_set(bundle,'$.recallItems[0].prompt','Другой вопрос')");
    const Json reworded = queue();
    ASSERT_EQ(reworded.items()->size(), 1U);
    EXPECT_EQ(reworded.items()->front()["recallRevision"], Json("r"));
    EXPECT_EQ(reworded.items()->front()["prompt"], Json("Другой вопрос"));
}

}  // namespace
