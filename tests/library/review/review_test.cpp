/*
 * Runs the review commands of one learner through a full round: a queue opens a session, an answer
 * basis records what was shown for one item, and a commit hands both back with a rating. A commit
 * either returns a receipt and adds a row to local_outbox, or returns "local_conflict" and adds
 * none. Order matters within a test, because the helpers share one database and one clock: cards
 * must be studied before the queue has items, and a basis must be taken before its commit. The
 * last two tests go beneath the commands, to how outbox rows become an item's answers and how an
 * item's text is hashed.
 */
#include <gtest/gtest.h>

#include "library/learning/learner.h"
#include "library/review/internal.h"
#include "store/fingerprint.h"

namespace {

using test::id;

const Json whole_deck{{"deckId", test::deck}};

// GoogleTest builds a new fixture for each test, so the learner starts with two cards in one deck
// that nobody has studied.
class ReviewTest : public testing::Test {
protected:
    ReviewTest() {
        learner.add_deck(test::deck);
        learner.add_card(id("AC1"));
        learner.add_card(id("AC2"));
    }
    // Calls with the default `remember` go on with the same session. Passing false is a way to ask
    // afterwards whether a session is still there.
    Json queue(const Json& query = whole_deck, bool remember = true) {
        return learner.review(Json{{"type", "queue"}, {"query", query}, {"remember", remember}});
    }
    Json basis(const std::string& item, const std::string& operation) {
        Json answer = learner.review(
            Json{{"type", "answer_basis"}, {"query", whole_deck}, {"id", item}, {"operation", operation}});
        // A commit wants the state at the top of the basis, while the answer holds it inside its
        // item. A refusal comes back as something other than an object and is passed on untouched.
        if (answer.is_object()) answer.set("reviewState", answer["item"]["state"]);
        return answer;
    }
    Json rate(const std::string& item, const std::string& operation, const Json& session, const Json& basis,
              const char* rating = "good") {
        // The result is the same for every rating, so the outcome of a commit depends on the
        // operation, session, basis and rating that a test varies.
        return learner.review(Json{{"type", "commit"},
                                   {"query", whole_deck},
                                   {"id", item},
                                   {"operation", operation},
                                   {"session", session},
                                   {"rating", rating},
                                   {"basis", basis},
                                   {"result", test::json("{'reviewedAt':'2026-01-01T00:00:00Z',"
                                                         "'reviewState':{'version':1,'state':'learning'}}")}});
    }
    std::int64_t ratings() {
        return learner.integer("SELECT count(*) FROM local_outbox WHERE entity_kind='review_event'");
    }

    test::Learner learner;
    const std::string item = test::recall_item(id("AC1"));
    const std::string other_item = test::recall_item(id("AC2"));
};

TEST_F(ReviewTest, ARatingGoesFromTheQueueToTheOutboxAndBack) {
    EXPECT_EQ(queue()["items"], Json::array());  // nothing was studied yet
    learner.study(test::deck, id("AS1"));
    const Json first = queue();
    ASSERT_EQ(first["items"].items()->size(), 2U);
    // The expected hash is spelled out as a compact JSON array of prompt, answer and context, so a
    // change in their order or spacing fails here.
    EXPECT_EQ(first["items"].items()->front()["recallRevision"],
              Json(store::fingerprint(R"(["Вопрос","Ответ",{"kind":"card"}])")));
    EXPECT_EQ(queue()["sessionId"], first["sessionId"]);

    const std::string operation = library::new_operation_id();
    const Json shown = basis(item, operation);
    const Json receipt = rate(item, operation, first["sessionId"], shown);
    EXPECT_EQ(receipt["rating"], Json("good"));
    const Json payload =
        test::must(Json::parse(learner.text("SELECT payload FROM local_outbox WHERE operation_id=?", operation)));
    // The sequence inside the payload must equal that of its own row. The basis promised it before
    // the row existed.
    EXPECT_EQ(payload["deviceSequence"], Json(learner.integer("SELECT max(sequence) FROM local_outbox")));
    EXPECT_EQ(payload["deviceId"], Json(learner.installation_id));
    EXPECT_FALSE(payload.contains("lease"));

    const Json statistics = learner.review(Json{{"type", "statistics"}});
    // Time and rating are packed into one integer: the time times four, plus 2 for "good". With an
    // actionUtc of 5 the value would be 22.
    const std::int64_t rated = *payload["actionUtc"].integer() * 4 + 2;
    // Cards hold pairs of an item and its packed ratings. An item without a rating keeps its place
    // with an empty list.
    EXPECT_EQ(statistics["cards"],
              Json::array({Json::array({id("AC1"), Json::array({Json::array({item, Json::array({rated})})})}),
                           Json::array({id("AC2"), Json::array({Json::array({other_item, Json::array()})})})}));

    // The saved receipt and the state of the queue are read after a reopen, so they have to come
    // from what was stored.
    learner.reopen();
    const Json next = queue();
    const Json& action = next["items"].items()->front()["actions"].items()->front();
    EXPECT_EQ(action["saved"], receipt);
    EXPECT_EQ(next["resumeMode"], Json("scheduled"));
    learner.review(Json{{"type", "finish"}, {"query", whole_deck}, {"session", first["sessionId"]}});
    EXPECT_TRUE(queue(whole_deck, false)["sessionId"].is_null());
}

TEST_F(ReviewTest, NothingRatesTwice) {
    learner.study(test::deck, id("AS1"));
    const Json session = queue()["sessionId"];
    const std::string operation = library::new_operation_id();
    const std::string late_operation = library::new_operation_id();
    const Json shown = basis(item, operation);
    const Json late = basis(item, late_operation);  // the same item in a second window
    const Json receipt = rate(item, operation, session, shown);
    // Taken after the one rating that counts. Neither the repeats nor the refusals below may move
    // it.
    const std::int64_t revision = learner.revision();

    // The same operation with the same rating is a repeat and gets the stored receipt. With
    // another rating, or under another operation whose basis is older than the saved answer, it
    // conflicts.
    EXPECT_EQ(rate(item, operation, session, shown), receipt);
    EXPECT_EQ(basis(item, operation)["saved"], receipt);
    EXPECT_EQ(rate(item, operation, session, shown, "again"), Json("local_conflict"));
    EXPECT_EQ(rate(item, late_operation, session, late), Json("local_conflict"));
    EXPECT_EQ(ratings(), 1);
    EXPECT_EQ(learner.revision(), revision);
}

TEST_F(ReviewTest, RefusesAnswersThatNoLongerFit) {
    learner.study(test::deck, id("AS1"));
    const Json session = queue()["sessionId"];
    const std::string operation = library::new_operation_id();
    const Json shown = basis(item, operation);
    // The damaged versions are copies, because `shown` itself has to stay good for the commit that
    // succeeds further down.
    Json without_state = shown;
    without_state.erase("reviewState");
    Json foreign = shown;
    foreign.set("deviceId", "another");

    EXPECT_EQ(rate(item, operation, session, without_state), Json("local_conflict"));
    EXPECT_EQ(rate(item, operation, session, foreign), Json("local_conflict"));
    // Ratings are matched by case, so "Good" isn't "good".
    EXPECT_EQ(rate(item, operation, session, shown, "Good"), Json("local_conflict"));
    EXPECT_EQ(rate(item, operation, Json(library::new_operation_id()), shown), Json("local_conflict"));
    // The clock is tried at both ends. Relative to the basis it stands at -1 here and is refused,
    // then at -1+62=61 and is refused, and last at 60, where the answer is still taken.
    learner.now -= 1;
    EXPECT_EQ(rate(item, operation, session, shown), Json("local_conflict"));
    learner.now += 62;
    EXPECT_EQ(rate(item, operation, session, shown), Json("local_conflict"));
    EXPECT_EQ(ratings(), 0);
    learner.now -= 1;
    // Every refusal above used this operation id, so a refusal doesn't use it up.
    EXPECT_EQ(rate(item, operation, session, shown)["id"], Json(operation));

    // An edit in between takes the sequence that the answer was promised.
    const std::string second = library::new_operation_id();
    const Json overtaken = basis(other_item, second);
    // The basis is asked for under a different operation id than the commit. It is accepted all
    // the same, which the count of 2 below confirms.
    rate(item, library::new_operation_id(), session, basis(item, library::new_operation_id()));
    EXPECT_EQ(rate(other_item, second, session, overtaken), Json("local_conflict"));
    EXPECT_EQ(ratings(), 2);
}

TEST_F(ReviewTest, ListsTheAnswersOfEachItemInTheirOrder) {
    // Writes outbox rows directly, which allows combinations of receipt and sync state that a
    // single review wouldn't leave. A null `sync` is stored as NULL.
    const auto answer = [&](const char* operation, const char* kind, const char* entity, const char* payload,
                            const char* receipt, const char* sync, int retired = 0) {
        learner.run(
            "INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
            "payload,receipt,sync_receipt,sync_retired) VALUES (?,?,?,?,'rate_checkpoint',1,'',?,?,?,?)",
            learner.scope, operation, kind, entity, payload, receipt, sync ? std::optional(sync) : std::nullopt,
            retired);
    };
    // The lease has a rating of its own, whose text holds a brace and an escaped quote. A search
    // that doesn't follow the JSON structure would take that rating or stop too early, instead of
    // finding "good".
    answer("first", "review_event", "A", R"({"actionUtc":5,"lease":{"rating":"}\""},"rating":"good"})",
           R"({"recallItemId":"A"})", R"({"status":"applied"})");
    // This row belongs to the item through the recallId in its payload, not through its entity id.
    // The reviewReceipt inside its sync receipt comes out as `review`.
    answer("checkpoint", "program_learning", "P", R"({"rating":"easy","recallId":"A"})", "null",
           R"({"program":{"reviewReceipt":{"fromUtc":7}},"status":"applied"})");
    answer("withdrawn", "review_event", "A", "{}", "null", nullptr, 1);
    // Here the receipt alone names the item, so the row is listed for a carried item and left out
    // for an ordinary one.
    answer("under the server's id", "review_event", "S", "{}", R"({"recallItemId":"A"})", nullptr);
    answer("last", "review_event", "A", "{}", "null", nullptr);

    const auto operations = [&](const char* item) {
        // The item is passed twice, and both copies must get the full list: the first may not use
        // up the answers.
        const Json list = test::must(library::review::enrich(learner.connection(), learner.scope, {item, item}));
        const Json enriched = test::must(Json::parse(list.dump()));
        EXPECT_EQ(enriched.items()->front(), enriched.items()->back());
        return enriched.items()->front();
    };
    const Json item = operations(R"({"answer":"","history":[],"id":"A"})");
    // Three of the five rows remain, in the order they were written. A field that a row lacks is
    // given as null rather than left out.
    EXPECT_EQ(
        item["actions"],
        test::json(
            "[{'actionUtc':5,'deviceId':null,'deviceSequence':null,'id':'first','rating':'good','recallRevision':null,"
            "'saved':{'recallItemId':'A'},'sessionId':null,'sync':{'status':'applied'}},"
            "{'actionUtc':null,'deviceId':null,'deviceSequence':null,'id':'checkpoint','rating':'easy','recallRevision'"
            ":null,"
            "'saved':null,'sessionId':null,'sync':{'review':{'fromUtc':7},'status':'applied'}},"
            "{'actionUtc':null,'deviceId':null,'deviceSequence':null,'id':'last','rating':null,'recallRevision':null,"
            "'saved':null,'sessionId':null,'sync':null}]"));
    // An item that was carried over from the installation's profile.
    const Json carried = operations(R"({"_cardSequence":1,"answer":"","history":[],"id":"A"})");
    // With a _cardSequence the row under "S" joins the other three, in its written place. The
    // retired row stays out.
    ASSERT_EQ(carried["actions"].items()->size(), 4U);
    EXPECT_EQ((*carried["actions"].items())[2]["id"], Json("under the server's id"));
}

TEST_F(ReviewTest, HashesARecallItemAsTheServerDoes) {
    const Json item = test::json("{'prompt':'a/b é 😀','answer':'\\n','context':{'kind':'node','nodeId':'N'}}");
    EXPECT_EQ(library::review::signed_recall_revision(item),
              store::fingerprint(R"(["a\/b \u00e9 \ud83d\ude00","\n","node","N"])"));
}

}  // namespace
