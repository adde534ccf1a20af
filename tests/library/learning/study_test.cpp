/*
 * Follows runs of a route through creation, opening and completion, and checks repeated requests,
 * outdated windows, deleted cards and the statistics. Each test reads a snapshot with state(),
 * builds a run from its definition and sends it back through change() and commit(). The snapshot
 * carries the revisions and checksum that the library compares, so an accepted commit makes
 * earlier snapshots outdated. Tests therefore either read the state anew before the next change or
 * keep an old snapshot on purpose to provoke a conflict.
 */
#include <gtest/gtest.h>

#include "library/learning/learner.h"

namespace {

using test::id;

const std::string first_run = id("AR1");
const std::string second_run = id("AR2");

// Three items: one in a section and two outside. The fixture adds cards AC1 and AC2 but no ACX, so
// the third item points to a card that isn't there.
Json structure() {
    return test::json("{'title':'Маршрут','quizPolicy':'optional','sections':[{'id':'" + id("AS1") +
                      "','items':[{'id':'" + id("AT1") + "','cardId':'" + id("AC1") +
                      "'}]}],'unsectionedItems':[{'id':'" + id("AT2") + "','cardId':'" + id("AC2") + "'},{'id':'" +
                      id("AT3") + "','cardId':'" + id("ACX") + "'}]}");
}

class StudyTest : public testing::Test {
protected:
    StudyTest() {
        learner.add_deck(test::deck);
        learner.add_card(id("AC1"));
        learner.add_card(id("AC2"));
        learner.add_route(structure());
    }

    Json state() { return learner.learning(Json{{"type", "study_state"}, {"route", test::route}}); }
    // The caller gives the operation id, so that a test can send the same operation twice.
    Json commit(const std::string& operation, const Json& change) {
        return learner.learning(Json{{"type", "commit_study"}, {"operation", operation}, {"change", change}});
    }
    // What a window that sees `seen` sends to create a run or, with `run`, to change it.
    Json change(const Json& seen, const std::string& action, const Json& run) {
        // A completed run counts as no active run, so the expected id is null both before the
        // first run and after one has ended. The conditional makes a temporary value, which the
        // const reference keeps alive until the function returns.
        const Json& active =
            seen["state"].is_null() || !seen["state"]["completedAt"].is_null() ? Json() : seen["state"]["id"];
        return Json{{"id", run["id"]},
                    {"action", action},
                    {"payload", Json{{"deckId", test::deck},
                                     {"routeId", test::route},
                                     {"checksum", seen["definition"]["checksum"]},
                                     {"expectedActiveId", active}}},
                    {"state", run},
                    {"workRevision", seen["workRevision"]},
                    {"serverRevision", seen["serverRevision"]}};
    }

    test::Learner learner;
};

TEST_F(StudyTest, ARunLivesFromItsStartThroughARestartToItsEnd) {
    const Json before = state();
    EXPECT_EQ(before["definition"]["route"]["items"].items()->size(), 2U);  // a card that is gone has no item
    Json run = learner.new_run(first_run, before["definition"]);
    EXPECT_EQ(commit(library::new_operation_id(), change(before, "create", run))["revision"], Json(1));
    // The deck leads to the route while its run is open; once the run is completed, the same
    // question gives null.
    EXPECT_EQ(learner.learning(Json{{"type", "study_entry"}, {"deck", test::deck}}), Json(test::route));

    learner.reopen();
    const Json resumed = state();
    EXPECT_EQ(resumed["state"], run);
    run.set("step", 1);
    // The resumed snapshot is still at revision 1 and fits once. The completion below needs a
    // fresh state(), because this commit moves the revision to 2.
    EXPECT_EQ(commit(library::new_operation_id(), change(resumed, "open", run))["revision"], Json(2));
    run.set("completedAt", "2026-01-02T00:00:00Z");
    EXPECT_EQ(commit(library::new_operation_id(), change(state(), "complete", run))["revision"], Json(3));

    EXPECT_TRUE(learner.learning(Json{{"type", "study_entry"}, {"deck", test::deck}}).is_null());
    // The snapshot is fresh here, so the refusal comes from the run having ended, not from an old
    // revision.
    EXPECT_EQ(commit(library::new_operation_id(), change(state(), "open", run)), Json("local_conflict"));
    // Each operation waits for the one before it.
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox_dependencies"), 2);
}

TEST_F(StudyTest, ARepeatedRequestOrAnOldWindowChangesNothing) {
    const Json seen = state();
    const Json run = learner.new_run(first_run, seen["definition"]);
    const std::string operation = library::new_operation_id();
    const Json answer = commit(operation, change(seen, "create", run));
    const std::int64_t revision = learner.revision();

    // The same operation with the same change gets the first answer again, without a second outbox
    // entry. With another action under the same id it is a conflict.
    EXPECT_EQ(commit(operation, change(seen, "create", run)), answer);
    EXPECT_EQ(commit(operation, change(seen, "open", run)), Json("local_conflict"));
    // The second window still shows the route as it was before the run.
    EXPECT_EQ(
        commit(library::new_operation_id(), change(seen, "create", learner.new_run(second_run, seen["definition"]))),
        Json("local_conflict"));
    EXPECT_EQ(learner.revision(), revision);
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox"), 1);

    // No change at all is a conflict, while an object that lacks the required fields fails
    // validation.
    for (const auto& [broken, code] :
         {std::pair(Json(), "local_conflict"), std::pair(Json{{"workRevision", 1}}, "local_validation")}) {
        EXPECT_EQ(commit(library::new_operation_id(), broken), Json(code));
    }
    // This change was accepted above under a proper id, so the malformed operation id makes the
    // difference.
    EXPECT_EQ(commit("no-uuid", change(seen, "create", run)), Json("local_validation"));
}

TEST_F(StudyTest, ARunOutlivesItsCardAndCanStillEnd) {
    Json run = learner.new_run(first_run, state()["definition"]);
    commit(library::new_operation_id(), change(state(), "create", run));
    learner.run("DELETE FROM local_cards WHERE id=?", id("AC1"));

    const Json seen = state();
    // The definition drops the item of the deleted card, but the run still holds both items it was
    // created with and is accepted like that.
    EXPECT_EQ(seen["definition"]["route"]["items"].items()->size(), 1U);
    run.set("completedAt", "2026-01-02T00:00:00Z");
    EXPECT_EQ(commit(library::new_operation_id(), change(seen, "complete", run))["revision"], Json(2));
    const Json next = learner.new_run(second_run, state()["definition"]);
    // The revision goes on across the runs of a route: 1 for the creation, 2 for the end and 3 for
    // the next run.
    EXPECT_EQ(commit(library::new_operation_id(), change(state(), "create", next))["revision"], Json(3));
}

TEST_F(StudyTest, ARouteStudiedTwiceCountsOnceInTheStatistics) {
    learner.study(test::route, first_run);
    learner.study(test::route, second_run);
    // Moves the first run one day back and ends it, so that the two runs have different opening
    // times. The replacement changes each matching date in the stored run, including the openedAt
    // of its items.
    learner.run("UPDATE local_learning_study_work SET run=json_set(replace(run,'2026-01-01','2025-12-31'),"
                "'$.completedAt','2025-12-31T00:00:00Z') WHERE id=?",
                first_run);
    const auto item = [](const char* card, const char* opened) { return "['" + id(card) + "'," + opened + "]"; };
    // The two times are midnight UTC on 2025-12-31 and on 2026-01-01, 86400 seconds apart, one
    // from each run. The number before them stays 1 although the card was opened in both runs.
    const char* twice = "1,[1767139200,1767225600]";
    const char* never = "0,[]";
    // The screen leaves out the card that is gone. Nobody has begun the deck's default route.
    EXPECT_EQ(learner.learning(Json{{"type", "statistics"}})["routes"],
              test::json("[[0,[" + item("AC1", twice) + "," + item("AC2", twice) + "," + item("ACX", never) +
                         "]],[0,[" + item("AC1", never) + "," + item("AC2", never) + "]]]"));

    // As in an imported deck, to which a card was added.
    learner.run("UPDATE local_routes SET structure=json_object('isDefault',json('true'),'unsectionedItems',"
                "json_array(json_object('id','step','cardId',?)))",
                id("AC2"));
    // The stored default route takes the place of the generated one, so a single route is left.
    // Its own item AC2 comes first, and AC1, which the structure doesn't name, is added after it.
    EXPECT_EQ(learner.learning(Json{{"type", "statistics"}})["routes"],
              test::json("[[0,[" + item("AC2", never) + "," + item("AC1", never) + "]]]"));
}

}  // namespace
