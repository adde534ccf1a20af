/*
 * Fills a device's own scope with decks, cards, runs, ratings and tests, moves them into an
 * account's scope with bind_materials, and reads the tables to see what went along, what stayed
 * and what was queued for sending. Edits, studies and ratings go through the library's commands,
 * while test sessions and a few odd rows are written straight into the tables. Device::hand_over
 * sets account_scope, which is 0 until then, so enqueue_all and queued make sense only after it.
 * Built-in cards run through the cases as the material that stays behind.
 */
#include <gtest/gtest.h>

#include "library/edit.h"
#include "library/editor.h"
#include "library/installation.h"
#include "library/installation_history.h"
#include "library/learning/learner.h"
#include "library/onboarding.h"

namespace {

using library::installation::TransferWork;
using test::Editor;
using test::id;
using test::must;

const std::string selection = id("D0S");
const std::string first_card = id("AC1");
const std::string second_card = id("AC2");

// A device used without an account, through the same commands as the application's.
struct Device : test::Learner {
    void edit(Json change) { must(library::edit(workspace(), library::new_operation_id(), std::move(change))); }
    library::Workspace workspace() { return must(library.workspace(connection(), context())); }
    // The recall item is put into the bundle after Editor has built the change, because rate needs
    // a question to answer. Its id is derived from the card's id, so rate can find it again
    // without a lookup, and its client key is "key-" and the card's id, which the hand-over test
    // expects in the queued rating.
    void make_card(const std::string& card, const std::string& image) {
        Json change =
            Editor::upload(Editor::card(card, test::deck, 0, "Ёлка", {"image"}), "image", image, test::png_base64('A'));
        Json bundle = change["bundle"];
        bundle.set("recallItems", Json::array({Json{{"id", test::recall_item(card)},
                                                    {"clientKey", "key-" + card},
                                                    {"prompt", "Вопрос"},
                                                    {"answer", "Ответ"},
                                                    {"context", Json{{"kind", "card"}}}}}));
        change.set("bundle", std::move(bundle));
        edit(std::move(change));
    }
    // Follows the order that a rating needs: the queue is asked first with "remember" and gives
    // the session id, then the basis of the answer is read, and the commit sends both back. The
    // basis and the commit carry the same operation id, which is also the id that the answer has
    // to return.
    void rate(const std::string& card) {
        const Json query{{"deckId", test::deck}};
        const std::string item = test::recall_item(card);
        const std::string operation = library::new_operation_id();
        const Json queue = review(Json{{"type", "queue"}, {"query", query}, {"remember", true}});
        Json basis = review(Json{{"type", "answer_basis"}, {"query", query}, {"id", item}, {"operation", operation}});
        // The commit expects the state on which the answer was built, and here nothing was
        // replayed on top, so the item's own state serves.
        basis.set("reviewState", basis["item"]["state"]);
        const Json answer = review(Json{{"type", "commit"},
                                        {"query", query},
                                        {"id", item},
                                        {"operation", operation},
                                        {"session", queue["sessionId"]},
                                        {"rating", "good"},
                                        {"basis", basis},
                                        {"result", test::json("{'reviewedAt':'2026-01-01T00:00:00Z',"
                                                              "'reviewState':{'version':1,'state':'learning'}}")}});
        // review may return an error code as plain JSON instead of failing, and without this check
        // a test would go on with no rating in the queue.
        if (answer["id"] != Json(operation)) throw std::runtime_error("not rated: " + answer.dump());
    }
    // Writes the session and the queued row that belongs to it, since a session that is yet to be
    // sent consists of both. The single attempt names first_card whatever the deck is, so a
    // session on the built-in deck differs from the other one by its deck only.
    void add_test(const std::string& test_id, const std::string& deck_id) {
        run("INSERT INTO local_learning_test_work VALUES (?,?,?,?,'route_test',1,NULL,?)", scope, test_id, deck_id,
            deck_id,
            Json{{"startedAt", "2026-01-03"},
                 {"attempts", Json::array({Json{{"definition", Json{{"card", Json{{"id", first_card}}}}}}})}}
                .dump());
        run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,payload,"
            "receipt) VALUES (?,?,'test_session',?,'create',1,'','{}','{}')",
            scope, library::new_operation_id(), test_id);
    }

    TransferWork work() { return must(library::installation::transfer_work(connection(), installation_id)); }
    // The move may change rows but has to leave the schema as it was: the SQL of tables, indexes
    // and triggers is joined in order of name and compared before and after. The account's scope
    // is read after the commit, because its workspace row needn't exist earlier.
    void hand_over() {
        const auto schema = "SELECT group_concat(sql) FROM (SELECT sql FROM sqlite_schema ORDER BY name)";
        const std::string before = text(schema);
        auto transaction = must(sql::Transaction::begin_immediate(connection()));
        must(library::installation::bind_materials(transaction, installation_id, "user", "workspace"));
        must(transaction.commit());
        EXPECT_EQ(text(schema), before);
        account_scope = integer("SELECT id FROM local_workspaces WHERE user_id='user'");
    }
    void enqueue_all() {
        auto transaction = must(sql::Transaction::begin_immediate(connection()));
        must(library::installation_history::enqueue_runs(transaction, account_scope));
        must(library::installation_history::enqueue_tests(transaction, account_scope));
        must(transaction.commit());
    }
    // "kind action" of all that is queued for the account, each with what it waits for.
    std::string queued(const std::string& kind) {
        return text(
            "SELECT group_concat(line,'; ') FROM (SELECT o.action||coalesce(' '||(o.sync_receipt->>'$.code'),'')"
            "||coalesce(' after '||(SELECT group_concat(what,',') FROM (SELECT p.entity_kind what FROM "
            "local_outbox_dependencies d JOIN local_outbox p ON p.sequence=d.depends_on WHERE "
            "d.sequence=o.sequence ORDER BY what)),'') line "
            "FROM local_outbox o WHERE o.scope=? AND o.entity_kind=? ORDER BY o.sequence)",
            account_scope, kind);
    }

    std::int64_t account_scope = 0;
};

TEST(HandOver, TakesAllWorkAlongAndLeavesTheBuiltInDeck) {
    Device device;
    must(library::onboarding::install(device.workspace()));
    // Any built-in card will do, and min(id) picks the same one on each run. The counts below are
    // taken before the device has material of its own, so they can be compared after the move.
    const std::string built_in_card =
        device.text("SELECT min(id) FROM local_cards WHERE deck_id=?", library::installer_deck_id);
    const std::int64_t built_in_cards = device.integer("SELECT count(*) FROM local_cards");
    const std::int64_t built_in_assets = device.integer("SELECT count(*) FROM local_assets");
    ASSERT_GT(built_in_cards, 0);
    EXPECT_EQ(device.work(), TransferWork::Nothing);

    device.edit(Editor::folder(id("F01")));
    device.edit(Editor::deck(test::deck, "create", id("F01")));
    device.make_card(first_card, id("AS1"));
    device.make_card(second_card, id("AS2"));
    // The built-in card stands between the two own ones and the order is not that of creation, so
    // a lost position or a re-sorted list would show. The second selection has nothing but the
    // built-in card and has to survive as an empty one.
    device.edit(Editor::selection(selection, "create", {second_card, built_in_card, first_card}));
    device.edit(Editor::selection(id("D0T"), "create", {built_in_card}));
    device.study(test::deck, id("AR1"));
    device.rate(first_card);
    EXPECT_EQ(device.work(), TransferWork::Materials);
    device.add_test(id("AT1"), test::deck);
    device.add_test(id("AT2"), library::installer_deck_id);
    // Tests outrank materials in the answer: the decks and cards are still there, yet the result
    // changes as soon as test sessions exist.
    EXPECT_EQ(device.work(), TransferWork::Tests);
    // Sessions of a route that is gone, and of a program's queue.
    device.run("INSERT INTO local_review_sessions VALUES (?,?,'old')", device.scope,
               Json::array({nullptr, id("GNE"), nullptr, false}).dump());
    device.run("INSERT INTO local_review_sessions VALUES (?,'[null,null,null,false,1,2]','other')", device.scope);
    for (const char* draft :
         {"editor-draft:edit:1", "material-archive:1", "material-archive:01M49THV00HM52H949E3WZE96Y"}) {
        device.run("INSERT OR REPLACE INTO profile_work VALUES (?,?,?,'{}')", library::installation_user,
                   device.installation_id, draft);
    }
    const std::string rating = device.text("SELECT operation_id FROM local_outbox WHERE entity_kind='review_event'");
    // The rowids are kept to prove that the cards are moved in place. Rows copied and deleted
    // would get new rowids, and whatever refers to a card by rowid would no longer find it.
    const std::string found_by = device.text("SELECT group_concat(rowid) FROM local_cards WHERE deck_id=?", test::deck);

    device.hand_over();
    const std::int64_t account = device.account_scope;
    const auto count = [&](const char* table, std::int64_t scope) {
        return device.integer(std::string("SELECT count(*) FROM ") + table + " WHERE scope=?", scope);
    };
    EXPECT_EQ(device.work(), TransferWork::Nothing);
    EXPECT_EQ(device.text("SELECT group_concat(\"table\") FROM pragma_foreign_key_check"), "");
    EXPECT_EQ(count("local_folders", account), 1);
    // Three decks: the ordinary one and both selections, the empty one included.
    EXPECT_EQ(count("local_decks", account), 3);
    EXPECT_EQ(count("local_cards", account), 2);
    EXPECT_EQ(count("local_assets", account), 2);
    EXPECT_EQ(count("local_card_assets", account), 2);
    EXPECT_EQ(count("local_cards", device.scope), built_in_cards);
    EXPECT_EQ(count("local_assets", device.scope), built_in_assets);
    EXPECT_EQ(count("local_outbox", device.scope), 0);
    EXPECT_EQ(device.text("SELECT group_concat(rowid) FROM local_cards WHERE deck_id=?", test::deck), found_by);
    EXPECT_EQ(device.integer("SELECT count(*) FROM profile_work WHERE user_id='user'"), 2);

    // The selections, here and in the queue, lack only the built-in card.
    EXPECT_EQ(device.text("SELECT group_concat(card_id) FROM (SELECT card_id FROM local_card_refs WHERE scope=? "
                          "AND deck_id=? ORDER BY position)",
                          account, selection),
              second_card + "," + first_card);
    // The payloads in the queue are cut as well as the tables, or the server would be sent a card
    // it doesn't have. The two lists are joined without a separator, hence the "[]" of the second
    // selection right behind the first.
    EXPECT_EQ(device.text("SELECT group_concat(payload->'$.cardIds','') FROM local_outbox WHERE entity_kind='deck' "
                          "AND payload->>'$.deckKind'='selection'"),
              Json::array({second_card, first_card}).dump() + "[]");

    // The learning: two openings on the default route, one rating of a question that the server will know.
    EXPECT_EQ(device.queued("study_open"), "import after card; import after card");
    EXPECT_EQ(device.queued("review_event"), "import after study_open");
    EXPECT_EQ(device.text("SELECT operation_id FROM local_outbox WHERE entity_kind='review_event'"), rating);
    // The question is named by its card and client key, the pair that the device and the server
    // both know, and not by the local id of the recall item.
    EXPECT_EQ(device.text("SELECT payload->>'$._question' FROM local_outbox WHERE entity_kind='review_event'"),
              (Json{{"cardId", first_card}, {"clientKey", "key-" + first_card}}).dump());
    EXPECT_EQ(device.text("SELECT group_concat(json_array_length(candidates)) FROM local_installation_review_sessions"),
              "2");
    // Called twice on purpose: the second call must find the run and the test already queued and
    // add nothing, or the texts below would hold each line twice.
    device.enqueue_all();
    device.enqueue_all();
    EXPECT_EQ(device.queued("study_run"), "import after card,card,deck");
    EXPECT_EQ(device.queued("test_session"), "import after card,deck");  // nobody is tested on the built-in deck there

    // Signed out, the device is used on: only the new work follows at the next sign-in.
    device.edit(Editor::selection(id("D0V"), "create", {built_in_card}));
    device.hand_over();
    // Three decks from the first hand-over and the new selection make four, while the folder isn't
    // moved or copied a second time.
    EXPECT_EQ(count("local_decks", account), 4);
    EXPECT_EQ(count("local_folders", account), 1);
}

// The account's selections lack the built-in cards, and the server would refuse what speaks of them as a whole.
TEST(HandOver, KeepsWhatWasLearnedBesideBuiltInCards) {
    Device device;
    must(library::onboarding::install(device.workspace()));
    const std::string built_in =
        device.text("SELECT min(id) FROM local_cards WHERE deck_id=?", library::installer_deck_id);
    device.edit(Editor::deck(test::deck));
    device.make_card(first_card, id("AS1"));
    device.make_card(second_card, id("AS2"));
    device.edit(Editor::selection(selection, "create", {first_card, built_in, second_card}));
    device.edit(Editor::selection(id("D0T"), "create", {built_in}));
    device.study(selection, id("AR1"));
    device.study(id("D0T"), id("AR2"));
    // Has no WHERE and so puts both runs on the built-in card in the middle of an attempt, the
    // situation in which a run loses the ground it stands on.
    device.run("UPDATE local_learning_study_work SET run=json_set(run,'$.currentItemId',?,'$.currentAttemptId','a')",
               built_in);
    // Positions count from 1, as size() is read before the element is added: first_card gets 1,
    // the built-in card 2 and second_card 3.
    Json attempts = Json::array();
    for (const std::string& card : {first_card, built_in, second_card}) {
        attempts.push_back(
            Json{{"position", attempts.items()->size() + 1}, {"definition", Json{{"card", Json{{"id", card}}}}}});
    }
    device.run("INSERT INTO local_learning_test_work VALUES (?,?,?,?,'route_test',1,NULL,?)", device.scope, id("AT1"),
               selection, selection,
               Json{{"currentPosition", 2},
                    {"attempts", attempts},
                    {"sections", Json::array({Json{{"cardIds", Json::array({first_card, built_in})}}})}}
                   .dump());
    device.hand_over();

    // Lists one field of each step in a JSON list within a history row. With "attempts" and
    // "position", for instance, it reads $.position of each element of $.attempts and joins them
    // with commas.
    const auto steps = [&](const char* table, const char* column, const char* list, const char* card) {
        return device.text(std::string("SELECT group_concat(json_extract(step.value,'$.") + card + "')) FROM " + table +
                           ",json_each(" + column + ",'$." + list + "') step");
    };
    const std::string own = first_card + "," + second_card;
    EXPECT_EQ(steps("local_installation_study_history", "run", "items", "cardId"), own);
    EXPECT_EQ(steps("local_installation_study_history", "run", "route.items", "cardId"), own);
    EXPECT_EQ(steps("local_installation_test_history", "test", "attempts", "definition.card.id"), own);
    // Dropping the built-in card closes the gap: second_card moves from position 3 to 2. The
    // current position stays 2 and thereby points at second_card now, which is why it is still "2"
    // further down.
    EXPECT_EQ(steps("local_installation_test_history", "test", "attempts", "position"), "1,2");
    // Who stood on the built-in card goes on beside it.
    EXPECT_EQ(device.text("SELECT json_array(run->>'$.currentItemId',run->>'$.currentAttemptId') "
                          "FROM local_installation_study_history"),
              (Json::array({first_card, nullptr})).dump());
    EXPECT_EQ(device.text("SELECT (test->>'$.currentPosition')||(test->>'$.sections[0].cardIds') "
                          "FROM local_installation_test_history"),
              "2" + Json::array({first_card}).dump());
}

// What the server couldn't tell apart is closed at once, so that the rest can be sent.
TEST(HandOver, ClosesLearningThatTheServerCantKnow) {
    Device device;
    device.edit(Editor::deck(test::deck));
    device.make_card(first_card, id("AS1"));
    device.make_card(second_card, id("AS2"));
    device.study(test::deck, id("AR1"));
    device.rate(first_card);
    device.rate(second_card);
    // The card is removed after it was studied and rated, so its opening and rating remain without
    // a card that the server could match them to. They get a receipt with a code at once, while
    // those of second_card wait as usual.
    device.edit(Editor::removal("card", first_card));
    device.hand_over();
    EXPECT_EQ(device.queued("study_open"), "import local_learning_mapping_missing; import after card");
    EXPECT_EQ(device.queued("review_event"), "import local_learning_mapping_missing; import after study_open");

    // It is told once, and nothing waits for it.
    auto transaction = must(sql::Transaction::begin_immediate(device.connection()));
    // The first call reports 1 and the second 0, so it can be repeated without telling the user
    // again. The count below runs on the same connection and therefore sees what the open
    // transaction has changed.
    EXPECT_EQ(must(library::installation_history::settle_refused(transaction, device.account_scope)), 1);
    EXPECT_EQ(must(library::installation_history::settle_refused(transaction, device.account_scope)), 0);
    EXPECT_EQ(device.integer("SELECT count(*) FROM local_outbox WHERE sync_receipt IS NOT NULL AND sync_retired=0"), 0);
}

// Both runs are on the same deck, and the second starts while the first is still open. Only AR2
// may end up in the queue.
TEST(HandOver, SendsNoUnfinishedRunThatGaveWayToAnother) {
    Device device;
    device.edit(Editor::deck(test::deck));
    device.make_card(first_card, id("AS1"));
    device.study(test::deck, id("AR1"));
    device.study(test::deck, id("AR2"));
    device.hand_over();
    device.enqueue_all();
    EXPECT_EQ(device.text("SELECT group_concat(entity_id) FROM local_outbox WHERE entity_kind='study_run'"), id("AR2"));
}

TEST(HandOver, ChangesNothingWhenTheAccountAlreadyHasAnId) {
    Device device;
    device.edit(Editor::deck(test::deck));
    device.make_card(first_card, id("AS1"));
    device.run("INSERT INTO local_workspaces(user_id,workspace_id) VALUES ('user','workspace')");
    // Puts a deck with the same id into the account's scope beforehand, so that the move would
    // meet a row it must not overwrite.
    device.run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) SELECT id,?,'L','Чужая','deck',1 "
               "FROM local_workspaces WHERE user_id='user'",
               test::deck);
    {
        // The block ends the transaction without a commit before the tables are looked at. The two
        // refusals differ: the first comes from the id that is taken, the second from naming the
        // installation itself as the account to move to.
        auto transaction = must(sql::Transaction::begin_immediate(device.connection()));
        EXPECT_FALSE(library::installation::bind_materials(transaction, device.installation_id, "user", "workspace"));
        EXPECT_EQ(library::installation::bind_materials(transaction, device.installation_id, library::installation_user,
                                                        device.installation_id)
                      .error(),
                  library::LibraryError::Forbidden);
    }
    EXPECT_EQ(device.integer("SELECT count(*) FROM local_cards WHERE scope=?", device.scope), 1);
    EXPECT_EQ(device.work(), TransferWork::Materials);
}

}  // namespace
