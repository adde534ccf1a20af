/*
 * Runs a table of three-way merges: each row gives a base, a local and a server version as JSON
 * text, and the loop compares the merged data and the disputed fields with the expected ones.
 * Fields, card lists and nested sections all go through the same merge call.
 */
#include "library/sync/entity_merge.h"

#include <gtest/gtest.h>

#include "support/profile.h"

namespace {

using library::sync::entity_merge::merge;
using library::sync::entity_merge::Prefer;

TEST(EntityMerge, TakesEachFieldAndItemFromTheSideThatChangedIt) {
    struct Case {
        const char *name, *base, *local, *server, *merged;
        // Rows are filled by position, so a row that sets prefer must also spell out disputed.
        // Rows that leave both out expect no dispute.
        const char* disputed = "[]";
        Prefer prefer = Prefer::Neither;
    };
    // With title T changed to L locally and S on the server, Neither yields S and Local yields L,
    // yet both rows still report the dispute. In lists, a new card follows its neighbour: l stood
    // behind a, so server order b, a gives b, a, l.
    const Case cases[] = {
        {"different fields", "{'title':'T','folderId':null}", "{'title':'L','folderId':null}",
         "{'title':'T','folderId':'f'}", "{'title':'L','folderId':'f'}"},
        {"one field in two ways", "{'title':'T','folderId':null}", "{'title':'L','folderId':'l'}",
         "{'title':'S','folderId':null}", "{'title':'S','folderId':'l'}",
         "[{'field':'title','local':'L','server':'S'}]"},
        {"the user's choice keeps the rest", "{'title':'T','folderId':null}", "{'title':'L','folderId':null}",
         "{'title':'S','folderId':'f'}", "{'title':'L','folderId':'f'}", "[{'field':'title','local':'L','server':'S'}]",
         Prefer::Local},
        {"cards added on both sides", "{'cardIds':['a','b','c']}", "{'cardIds':['a','l','b','c']}",
         "{'cardIds':['b','c','s']}", "{'cardIds':['l','b','c','s']}"},
        {"a new order and a new card", "{'cardIds':['a','b']}", "{'cardIds':['a','l','b']}", "{'cardIds':['b','a']}",
         "{'cardIds':['b','a','l']}"},
        {"a new card behind one that was removed", "{'cardIds':['a','b','c']}", "{'cardIds':['a','c']}",
         "{'cardIds':['a','b','s','c']}", "{'cardIds':['a','s','c']}"},
        {"written out or left out", "{'title':'T'}", "{'title':'T','description':null}", "{'title':'S'}",
         "{'title':'S'}"},
        {"a removed section that got a step", "{'sections':[{'id':'1','items':[]}]}", "{'sections':[]}",
         "{'sections':[{'id':'1','items':[{'id':'s'}]}]}", "{'sections':[{'id':'1','items':[{'id':'s'}]}]}"},
        {"inside one section", "{'sections':[{'id':'1','title':'T','items':[{'id':'a'}]}]}",
         "{'sections':[{'id':'1','title':'L','items':[{'id':'a'},{'id':'l'}]}]}",
         "{'sections':[{'id':'1','title':'T','items':[{'id':'s'},{'id':'a'}]}]}",
         "{'sections':[{'id':'1','title':'L','items':[{'id':'s'},{'id':'a'},{'id':'l'}]}]}"},
    };
    for (const Case& each : cases) {
        // All rows share the same assertions, so the name tells which one failed.
        SCOPED_TRACE(each.name);
        const auto merged = merge(test::json(each.base), test::json(each.local), test::json(each.server), each.prefer);
        EXPECT_EQ(merged.data.dump(), test::json(each.merged).dump());
        // Checked for every row, so an unexpected dispute fails even when the merged data is
        // right.
        EXPECT_EQ(Json(merged.disputed).dump(), test::json(each.disputed).dump());
    }
}

}  // namespace
