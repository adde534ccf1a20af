/*
 * Builds a deck, one card with a quiz bundle and a route in a local database, then asks
 * library::installation::definition for the learning definition of the route and of the deck as a
 * whole. The first answer is compared byte by byte with a hand-written snapshot, and its checksums
 * are recomputed with store::fingerprint. The steps share one Learner, and the last one changes
 * the workspace's owner, so it has to stay at the end.
 */
#include "library/installation/definition.h"

#include <gtest/gtest.h>

#include "library/learning/learner.h"
#include "store/fingerprint.h"

namespace {

using test::id;

// The checksums travel to the server and are compared there: one other byte and no learning is accepted.
TEST(RouteDefinition, KeepsItsExactBytes) {
    test::Learner learner;
    learner.add_deck(test::deck);
    const Json bundle =
        test::json("{'deckId':'D','title':'Тема/1','quizzes':["
                   "{'id':'Q1','prompt':'é \\' \\n','items':[{'id':'A','text':'да','isCorrect':true},{'id':'B'}]},"
                   "{'id':'Q2','isActive':false}]}");
    // The bundle leaves out fields on purpose: B has neither text nor isCorrect, and the snapshot
    // must show them as null and false. Q2 is inactive and yields no question, which is why the
    // size below is 1.
    learner.run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) VALUES (?,?,?,'k','t',1,?)",
                learner.scope, id("AC1"), test::deck, bundle.dump());
    learner.add_route(test::json("{'title':'Маршрут','quizPolicy':'disabled','sections':[{'id':'S','items':[{'id':'I',"
                                 "'cardId':'missing'},{'id':'J','cardId':'" +
                                 id("AC1") + "'}]}]}"));

    const auto definition =
        test::must(library::installation::definition(learner.connection(), learner.scope, test::route));
    ASSERT_TRUE(definition);
    const Json& learning = definition->learning;
    const Json& question = learning["test"]["questions"].items()->front();
    // Keys stand in alphabetical order at each level, whatever order the bundle had. The section
    // has no title and gets the default one.
    const std::string snapshot =
        R"({"card_id":")" + id("AC1") +
        R"(","card_title":"Тема/1","context":null,"items":[)"
        R"({"explanation":null,"id":"A","is_correct":true,"text":"да"},{"explanation":null,"id":"B","is_correct":false,"text":null}],)"
        R"("prompt":"é \" \n","quiz_id":"Q1","route_section":{"id":"S","title":"Без секции"}})";
    EXPECT_EQ(question["snapshot"].dump(), snapshot);
    EXPECT_EQ(question["definitionChecksum"], Json(store::fingerprint(snapshot)));
    EXPECT_EQ(learning["test"]["questions"].items()->size(), 1U);

    EXPECT_EQ(learning["study"]["quizzes"], test::json("{'J':[]}"));  // the policy "disabled" is for studying only
    EXPECT_EQ(learning["study"]["route"]["items"].items()->front()["sortOrder"], Json(0));
    // The checksum covers the study part without the checksum itself, so it's taken out of a copy
    // before hashing.
    Json study = learning["study"];
    study.erase("checksum");
    EXPECT_EQ(learning["study"]["checksum"], Json(store::fingerprint(study.dump())));
    EXPECT_EQ(learning["diagnostic"]["canSkip"], Json(false));

    const auto whole_deck =
        test::must(library::installation::definition(learner.connection(), learner.scope, test::deck));
    EXPECT_EQ(whole_deck->learning["test"]["sections"].items()->front()["id"], Json("without-section"));
    EXPECT_EQ(whole_deck->learning["test"]["canSkip"], Json(true));
    // With another owner the call still succeeds, but the optional inside is empty: must() unwraps
    // the result, and EXPECT_FALSE looks at the optional.
    learner.run("UPDATE local_workspaces SET user_id='somebody'");
    EXPECT_FALSE(test::must(library::installation::definition(learner.connection(), learner.scope, test::route)));
}

}  // namespace
