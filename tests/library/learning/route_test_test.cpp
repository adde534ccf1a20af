/*
 * Drives route tests from creation through answers to completion, and checks their result routes,
 * conflicts and statistics. The fixture holds a local profile with one deck and one card. Its
 * helpers build the JSON the interface would send and pass it to the library through the learner.
 * A start answer supplies the checksum and active id for creation(), and each later step() names
 * the revision the previous commit answered. A refused request comes back as a bare JSON string
 * with the error code, so one comparison checks a refusal.
 */
#include <gtest/gtest.h>

#include "library/learning/learner.h"

namespace {

using test::id;

const std::string first_test = id("AX1");
const std::string second_test = id("AX2");

class RouteTestTest : public testing::Test {
protected:
    // The card brings one quiz question, which is why a started route test counts exactly one.
    RouteTestTest() {
        learner.add_deck(test::deck);
        learner.add_card(id("AC1"));
    }
    // The deck's own default route, addressed by the deck's id.
    Json start(const std::string& kind) {
        return learner.learning(Json{{"type", "test_start"}, {"route", test::deck}, {"kind", kind}});
    }
    // Reads back the saved state of one test by its id, while start() finds the running test by
    // its kind.
    Json state(const std::string& test_id) { return learner.learning(Json{{"type", "test_state"}, {"id", test_id}}); }
    // A fresh operation id each time makes every call a new request, even when the change is the
    // same as before.
    Json commit(const Json& change) {
        return learner.learning(
            Json{{"type", "commit_test"}, {"operation", library::new_operation_id()}, {"change", change}});
    }
    static Json new_test(const std::string& test_id, const std::string& kind) {
        return Json{{"id", test_id},
                    {"routeId", test::deck},
                    {"kind", kind},
                    {"status", "active"},
                    {"startedAt", "2026-01-01T00:00:00Z"},
                    {"completedAt", nullptr},
                    {"attempts", Json::array()}};
    }
    // Build this from a start() answer of the same kind as the test, since the checksum and the
    // expected active id come from there. The work revision is 0 because the new test has no saved
    // state yet.
    static Json creation(const Json& started, const Json& test) {
        return Json{{"id", test["id"]},
                    {"action", "create"},
                    {"payload", Json{{"deckId", test::deck},
                                     {"routeId", test::deck},
                                     {"checksum", started["definition"]["checksum"]},
                                     {"expectedActiveId", started["activeId"]}}},
                    {"state", test},
                    {"workRevision", 0}};
    }
    // The whole test state is sent at each step, not a difference. The revision must be the one
    // the last accepted commit answered: 1 after creation, 2 after the first answer.
    static Json step(const std::string& action, std::int64_t revision, const Json& test) {
        return Json{{"id", test["id"]},
                    {"action", action},
                    {"payload", Json{{"deckId", test::deck}, {"routeId", test::deck}}},
                    {"state", test},
                    {"workRevision", revision}};
    }

    test::Learner learner;
};

TEST_F(RouteTestTest, ATestIsAnsweredCompletedAndGivesItsResultRoute) {
    const Json started = start("route_test");
    EXPECT_EQ(started["definition"]["questions"].items()->size(), 1U);
    EXPECT_TRUE(started["activeId"].is_null());
    Json test = new_test(first_test, "route_test");
    EXPECT_EQ(commit(creation(started, test))["revision"], Json(1));
    EXPECT_EQ(start("route_test")["activeId"], Json(first_test));
    // The running test is found per kind, so an active route test doesn't show up as a diagnostic.
    EXPECT_TRUE(start("diagnostic")["activeId"].is_null());

    // Reading the state after reopening shows that it comes from storage and equals what was
    // committed.
    learner.reopen();
    EXPECT_EQ(state(first_test)["state"], test);
    test.set("answered", 1);
    EXPECT_EQ(commit(step("answer", 1, test))["revision"], Json(2));
    EXPECT_EQ(commit(step("answer", 1, test)), Json("local_conflict"));  // a window that missed the answer
    test.set("status", "completed");
    test.set("completedAt", "2026-01-02T00:00:00Z");
    EXPECT_EQ(commit(step("complete", 2, test))["revision"], Json(3));

    test.set("resultRouteId", test::route);
    Json result = step("result_route", 3, test);
    // This replaces the payload of step() as a whole, so the deck and route ids are given again.
    // The id of the new route must match the resultRouteId set in the state above.
    result.set("payload", Json{{"deckId", test::deck},
                               {"routeId", test::deck},
                               {"resultRoute", test::json("{'id':'" + test::route +
                                                          "','structure':{'title':'Ошибки','quizPolicy':'optional',"
                                                          "'sections':[],'unsectionedItems':[{'id':'" +
                                                          id("AT1") + "','cardId':'" + id("AC1") + "'}]}}")}});
    EXPECT_EQ(commit(result)["revision"], Json(4));
    EXPECT_EQ(learner.text("SELECT json_extract(structure,'$.title') FROM local_routes WHERE id=?", test::route),
              "Ошибки");
    // The server makes the route out of the test's result; a second operation would make it twice.
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox WHERE entity_kind='route'"), 0);
}

TEST_F(RouteTestTest, StartingAnewAbandonsTheRunningTestOnce) {
    commit(creation(start("diagnostic"), new_test(first_test, "diagnostic")));
    // Taken after the first test was created, so its activeId names that test and both later
    // creations expect to replace it.
    const Json started = start("diagnostic");
    Json again = creation(started, new_test(second_test, "diagnostic"));
    EXPECT_EQ(commit(again), Json("local_conflict"));  // doesn't say which state of the running test it saw
    // The running test was only created and never changed, so its revision is 1.
    again.set("expectedActiveWorkRevision", 1);
    // The new test counts its own revisions from 1 and doesn't go on from the abandoned one.
    EXPECT_EQ(commit(again)["revision"], Json(1));
    EXPECT_EQ(state(first_test)["state"]["status"], Json("abandoned"));
    EXPECT_EQ(start("diagnostic")["activeId"], Json(second_test));

    // Built from the old start answer, which still names the first test as active although the
    // second has taken its place. The revision 1 would also fit the second test, so the outdated
    // id alone has to cause the conflict.
    Json third = creation(started, new_test(id("AX3"), "diagnostic"));
    third.set("expectedActiveWorkRevision", 1);
    EXPECT_EQ(commit(third), Json("local_conflict"));
}

TEST_F(RouteTestTest, OnlyAnAccountsPlanHidesEarlierResults) {
    for (const auto& [test_id, completed] :
         {std::pair(first_test, "2026-01-02T00:00:00Z"), std::pair(second_test, "2026-01-03T00:00:00Z")}) {
        // Each test is completed before the next begins, so the second creation finds nothing
        // running and needs no expectedActiveWorkRevision.
        Json test = new_test(test_id, "route_test");
        commit(creation(start("route_test"), test));
        test.set("status", "completed");
        test.set("completedAt", completed);
        EXPECT_EQ(commit(step("complete", 1, test))["revision"], Json(2));
    }
    Json statistics = learner.learning(Json{{"type", "statistics"}});
    EXPECT_EQ(statistics["pending"], Json(0));  // without an account there is nobody to send it to
    EXPECT_EQ(statistics["testWork"].items()->size(), 2U);
    EXPECT_EQ(state(first_test)["state"]["status"], Json("completed"));

    // The account must be set before the update, which copies its user and workspace ids into the
    // local workspace row.
    learner.who = learner.account();
    learner.run("UPDATE local_workspaces SET user_id=?,workspace_id=?", learner.who.user_id, learner.who.workspace_id);
    learner.run("INSERT INTO local_library_catalog VALUES (?,?,'{\"type\":\"workspace\"}',1)", learner.where,
                test::deck);
    learner.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) "
                "VALUES (?,?,'Колода','ready',1)",
                learner.where, test::deck);
    learner.run("INSERT INTO local_learning_coverage VALUES (?,?,'c',1,'Europe/Moscow',0)", learner.where, test::deck);
    EXPECT_EQ(state(first_test), Json("local_forbidden"));
    // Only the later of the two completed tests stays readable: the one of January 3, not that of
    // January 2.
    EXPECT_EQ(state(second_test)["state"]["status"], Json("completed"));
    statistics = learner.learning(Json{{"type", "statistics"}});
    EXPECT_EQ(statistics["testWork"].items()->size(), 1U);
    // The hidden test leaves testWork but keeps an entry marked as not allowed. The reference
    // points into statistics, so don't assign that again while it is in use.
    const Json& hidden = statistics["entries"].items()->front();
    EXPECT_EQ(hidden["id"], Json(first_test));
    EXPECT_EQ(hidden["data"]["allowed"], Json(false));
}

}  // namespace
