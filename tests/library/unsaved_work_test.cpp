/*
 * Checks the three-way merge of a card: from the last common state, the state edited here and the
 * server's state, merge_unsaved_work makes one bundle and reports the parts that both sides
 * touched. The cases run against one profile database, whose stored id mapping lets a question
 * edited here be found under the server's id.
 */
#include "library/unsaved_work.h"

#include <gtest/gtest.h>

#include "support/profile.h"

namespace {

using test::must;

// Takes the elements of a list without their brackets, joined by commas, so an empty string gives
// an empty list.
Json card(const std::string& nodes, const std::string& questions = "", const std::string& tags = "") {
    return test::json("{'id':'C','documentHash':null,'meta':{'tags':[" + tags + "]},'recallItems':[" + questions +
                      "],'document':{'nodes':[" + nodes + "]}}");
}

TEST(UnsavedWork, OverrulesOnlyWhatBothChanged) {
    struct Case {
        const char* name;
        library::UnsavedWork work;
        Json merged;
        // The expected report. Positions count from 1 in the list edited here: with b before a
        // here and nothing left on the server, the rewritten a is block 2, while the untouched b
        // stays removed.
        const char* parts;
    };
    const std::string a = "{'id':'a','type':'text','text':'1','x':0}";
    const std::string mine = "{'id':'a','type':'text','text':'mine','x':0}";
    const std::string b = "{'id':'b','type':'image'}";
    const std::string q = "{'id':'q','prompt':'?'}";
    const Case cases[] = {
        {"a text here, a question there", {card(a), card(mine), card(a, q)}, card(mine, q), "[]"},
        {"a question that the server has named meanwhile",
         {card(a, "{'id':'ours','clientKey':'key','prompt':'?'}"),
          card(a, "{'id':'ours','clientKey':'key','prompt':'!'}"), card(mine, q)},
         card(mine, "{'id':'q','prompt':'!'}"),
         "[]"},
        {"a block written here, and written and moved there",
         {card(a), card(mine), card("{'id':'a','type':'text','text':'theirs','x':5}")},
         card("{'id':'a','type':'text','text':'mine','x':5}"),
         "[{'kind':'block','position':1,'type':'text'}]"},
        {"a block written here, one added there",
         {card(a), card(mine), card(a + "," + b)},
         card(mine + "," + b),
         "[{'kind':'structure'}]"},
        {"a block written here, all removed there",
         {card(b + "," + a), card(b + "," + mine), card("")},
         card(mine),
         "[{'kind':'structure'},{'kind':'block','position':2,'type':'text'}]"},
        {"questions and tags added on both sides, a tag removed here",
         {card(a, "", "'old'"), card(a, "{'clientKey':'new'}", "'mine'"), card(a, q, "'old','theirs'")},
         card(a, "{'clientKey':'new'}," + q, "'mine','theirs'"),
         "[{'kind':'recallItems'},{'kind':'tags'}]"},
    };
    test::Profile profile;
    // Ties clientKey 'key' of card C to the server's id 'q'. In the second case the prompt '!'
    // written under 'ours' therefore lands on 'q' instead of becoming another question.
    must(profile.connection().run("INSERT INTO local_sync_id_mappings VALUES (?,'C','key','q')", profile.scope));
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        const Json answer = must(library::merge_unsaved_work(profile.connection(), profile.scope, one.work));
        EXPECT_EQ(answer["bundle"], one.merged);
        EXPECT_EQ(answer["parts"], test::json(one.parts));
    }
}

}  // namespace
