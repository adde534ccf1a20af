/*
 * Checks the merge of a card that was changed on the device and on the server since a common base.
 * changed() builds all three versions from one record, so a case names just its differences, and
 * the loop puts each case through both merge() and conflict_parts(). The two are checked apart
 * because they can differ: a title may be settled by preference and still be reported, and a merge
 * may fail without a part to name.
 */
#include "library/sync/card_merge.h"

#include <gtest/gtest.h>

#include "support/profile.h"

namespace {

using library::sync::card_merge::conflict_parts;
using library::sync::card_merge::merge;
using library::sync::card_merge::Prefer;

// A record with two texts; each case changes parts of it by their place.
Json changed(std::initializer_list<std::pair<const char*, const char*>> changes) {
    // Starts from a full record each time, so versions share nothing and a change to one can't
    // reach another.
    Json record =
        test::json("{'assetRefs':[{'handle':'h','bytesHash':'1'}],'bundle':{'title':'T','assignment':'A','quizzes':[],"
                   "'meta':{'tags':['t']},'assets':[{'id':'h'}],'documentHash':'old',"
                   "'document':{'card':{'fill':'white'},'nodes':[{'id':'a','type':'text','text':'1'},"
                   "{'id':'b','type':'list','text':'2'}]}}}");
    // Follows a dotted path one key at a time and calls itself for the rest, which is why it is a
    // std::function and not a plain lambda.
    const std::function<void(Json&, std::string_view, const Json&)> put = [&](Json& owner, std::string_view path,
                                                                              const Json& value) {
        const std::size_t dot = path.find('.');
        const std::string_view key = path.substr(0, dot);
        if (Json::Array* items = owner.items()) {
            // The index is read from one character, so paths reach places 0 to 9 of an array.
            const std::size_t index = key[0] - '0';
            // An index equal to the size adds a place: "nodes.2" on the two nodes makes a third. A
            // larger index would be out of range.
            if (index == items->size()) items->emplace_back();
            if (dot == std::string_view::npos) {
                (*items)[index] = value;
            } else {
                put((*items)[index], path.substr(dot + 1), value);
            }
        } else if (dot == std::string_view::npos) {
            owner.set(key, value);
        } else {
            // A member of an object is copied, changed and set again; without the last step the
            // change would stay in the copy.
            Json inner = owner[key];
            put(inner, path.substr(dot + 1), value);
            owner.set(key, std::move(inner));
        }
    };
    // Changes apply in the order given, so one may build on a place that an earlier one added.
    for (const auto& [path, value] : changes) put(record, path, test::json(value));
    return record;
}

// Joins with the literal after it: NODE "1.text" is "bundle.document.nodes.1.text", the text of
// the second block.
#define NODE "bundle.document.nodes."

TEST(CardMerge, KeepsWhatDoesNotOverlap) {
    // An empty `merged` means that the whole merge is refused, not that the card is empty.
    // `prefer` comes last so that most cases can leave it out.
    struct Case {
        const char* name;
        Json local, server;
        std::optional<Json> merged;
        const char* parts;  // what the user is told of a conflict
        Prefer prefer = Prefer::Neither;
    };
    // A merged document loses its documentHash, as the old hash no longer fits the new nodes,
    // while a change of title alone keeps it. Blocks are told by position from one, so node 1 is
    // position 2. Preference settles a title but not quizzes, and 1 and 1.0 are different values.
    // The replaced image is refused with no part named, because its hash lies in assetRefs and
    // conflict_parts() sees only the bundles.
    const Case cases[] = {
        {"only here", changed({{"bundle.title", "'L'"}}), changed({}), changed({{"bundle.title", "'L'"}}), "[]"},
        {"the same on both sides", changed({{"bundle.title", "'X'"}}), changed({{"bundle.title", "'X'"}}),
         changed({{"bundle.title", "'X'"}}), "[]"},
        {"different fields", changed({{"bundle.title", "'L'"}}), changed({{"bundle.meta.tags", "['s']"}}),
         changed({{"bundle.title", "'L'"}, {"bundle.meta.tags", "['s']"}}), "[]"},
        {"one field in two ways",
         changed({{"bundle.title", "'L'"}}),
         changed({{"bundle.title", "'S'"}}),
         {},
         "[{'kind':'title'}]"},
        {"a title by time", changed({{"bundle.title", "'L'"}}), changed({{"bundle.title", "'S'"}}),
         changed({{"bundle.title", "'L'"}}), "[{'kind':'title'}]", Prefer::Local},
        {"quizzes never by time",
         changed({{"bundle.quizzes", "[1]"}}),
         changed({{"bundle.quizzes", "[2]"}}),
         {},
         "[{'kind':'quizzes'}]",
         Prefer::Local},
        {"1 and 1.0",
         changed({{"bundle.quizzes", "[1]"}}),
         changed({{"bundle.quizzes", "[1.0]"}}),
         {},
         "[{'kind':'quizzes'}]"},
        {"different blocks", changed({{NODE "0.text", "'L'"}}), changed({{NODE "1.text", "'S'"}}),
         changed({{NODE "0.text", "'L'"}, {NODE "1.text", "'S'"}, {"bundle.documentHash", "null"}}), "[]"},
        {"one block in two ways",
         changed({{NODE "1.text", "'L'"}}),
         changed({{NODE "1.text", "'S'"}}),
         {},
         "[{'kind':'block','position':2,'type':'list'}]"},
        {"a block edited and one added",
         changed({{NODE "0.text", "'L'"}}),
         changed({{NODE "2", "{'id':'c'}"}}),
         {},
         "[{'kind':'structure'}]"},
        {"a block and the background", changed({{NODE "0.text", "'L'"}}),
         changed({{"bundle.document.card.fill", "'red'"}}),
         changed({{NODE "0.text", "'L'"}, {"bundle.document.card.fill", "'red'"}, {"bundle.documentHash", "null"}}),
         "[]"},
        {"an image added here, a title there",
         changed({{NODE "2", "{'id':'c'}"},
                  {"assetRefs.1", "{'handle':'i','bytesHash':'2'}"},
                  {"bundle.assets.1", "{'id':'i'}"}}),
         changed({{"bundle.title", "'S'"}}),
         changed({{NODE "2", "{'id':'c'}"},
                  {"assetRefs.1", "{'handle':'i','bytesHash':'2'}"},
                  {"bundle.assets.1", "{'id':'i'}"},
                  {"bundle.title", "'S'"},
                  {"bundle.documentHash", "null"}}),
         "[]"},
        {"an image replaced here, a block changed there",
         changed({{NODE "0.text", "'L'"}, {"assetRefs.0.bytesHash", "'2'"}}),
         changed({{NODE "1.text", "'S'"}}),
         {},
         "[]"},
        {"a field taken out here", changed({{"bundle.assignment", "null"}}), changed({{"bundle.title", "'S'"}}),
         changed({{"bundle.assignment", "null"}, {"bundle.title", "'S'"}}), "[]"},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        const Json base = changed({});
        // Both sides are wrapped in Json, so a refused merge and an expected absence compare like
        // any other values.
        EXPECT_EQ(Json(merge(base, one.local, one.server, one.prefer)), Json(one.merged));
        EXPECT_EQ(conflict_parts(base["bundle"], one.local["bundle"], one.server["bundle"]), test::json(one.parts));
    }
}

}  // namespace
