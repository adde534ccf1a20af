/*
 * Sends small JSON requests through Command::decode and fixes what comes back: the decoded
 * request, the wording of a refusal, or the diagnostic meant for the log. The first two tests
 * cover the outer command and the request nested in a program command; the last one covers what
 * diagnostic() lets through. Nothing is executed, so no library or store is opened.
 */
#include "library/command.h"

#include <gtest/gtest.h>

#include "support/shelf.h"

using library::Command;

namespace {

// An accepted command gives an empty string, so "" as the expected message in a table means that
// decoding succeeded.
std::string refusal(const std::string& text) {
    const auto command = Command::decode(test::json(text));
    return command ? "" : command.error();
}

}  // namespace

TEST(Command, ReadsItsPayloadByNameAndByPlace) {
    const auto search = [](const char* text) {
        return std::get<library::SearchRequest>(test::must(Command::decode(test::json(text))).request);
    };
    // In an object the fields are found by name: the unknown `more` is passed over and a null deck
    // leaves the optional empty.
    const auto named = search("{'type': 'search', 'query': '', 'deck': null, 'picker': true, 'more': [1]}");
    EXPECT_EQ(named.query, "");
    EXPECT_FALSE(named.deck);
    EXPECT_EQ(named.picker, true);
    // In an array the place decides: after the type, the third of the five fields is the tag. The
    // trailing nulls are needed, since a shorter array is refused below.
    EXPECT_EQ(search("['search', 'q', null, 't', null, null]").tag, "t");

    // The lengths in these messages leave out the type itself: ['card'] counts as 0 and ['card',
    // 'a', 'b'] as 2.
    const std::pair<const char*, const char*> refused[] = {
        {"{'type': 'card'}", "missing field `id`"},
        {"{'type': 'card', 'id': 5}", "invalid type: integer `5`, expected a string"},
        {"{'type': 'save_draft'}", "missing field `id`"},
        {"{'type': 'mutate', 'operation': 7}", "invalid type: integer `7`, expected a string"},
        {"{'type': 'search', 'query': '', 'exclude': []}", "invalid type: sequence, expected a string"},
        {"['card']", "invalid length 0, expected struct variant Command::Card with 1 element"},
        {"['card', 'a', 'b']", "invalid length 2, expected 1 element in sequence"},
        {"['search', 'q']", "invalid length 1, expected struct variant Command::Search with 5 elements"},
        {"{'id': 'x'}", "missing field `type`"},
    };
    for (const auto& [text, message] : refused) EXPECT_EQ(refusal(text), message) << text;
    // Variant names are case-sensitive. The comparison stops after two names, so a variant added
    // further on doesn't break it.
    EXPECT_TRUE(
        refusal("{'type': 'Card'}").starts_with("unknown variant `Card`, expected one of `sync`, `downloads`, "));
}

TEST(Command, ReadsRequestsOfPrograms) {
    const auto program = [](const std::string& request) {
        return refusal("{'type': 'program', 'request': " + request + "}");
    };
    // The inner type may be a name or an index from 0 to 5. `read` accepts an `operation` of the
    // wrong type because it doesn't look at it, and the inner request has no array form, unlike
    // the outer command.
    const std::pair<const char*, const char*> requests[] = {
        {"{'type': 2, 'id': 'p', 'operation': 'o', 'change': null}", ""},
        {"{'type': 'read', 'id': 'p', 'operation': 5}", ""},
        {"{'type': 'save_final_state', 'id': 'p', 'baseline': 1, 'result': 2}", "missing field `previous`"},
        {"{'type': 'read', 'id': null}", "invalid type: unit value, expected a string"},
        {"{'type': 6}", "invalid value: integer `6`, expected variant index 0 <= i < 6"},
        {"{'type': -1}", "invalid type: integer `-1`, expected variant identifier"},
        {"['read', 'p']", "invalid type: sequence, expected internally tagged enum Command"},
    };
    for (const auto& [text, message] : requests) EXPECT_EQ(program(text), message) << text;
}

TEST(Command, LeavesNothingOfTheUserInTheLog) {
    const std::string id = test::ulid("A");
    const auto line = [](const std::string& text) {
        const auto diagnostic = test::must(Command::decode(test::json(text))).diagnostic();
        return diagnostic ? std::string(diagnostic->label) + diagnostic->details.dump() : "";
    };
    // An id in ULID form may be logged as it is, and `after` appears as the offset.
    EXPECT_EQ(line("{'type':'downloads','request':{'type':'stage','id':'" + id + "','after':120,'page':null}}"),
              "download_stage{\"material_id\":\"" + id + "\",\"offset\":120}");
    // Free text in place of an id or a state becomes null, but its key stays.
    EXPECT_EQ(line("{'type':'downloads','request':{'type':'transition','id':'Мой курс','state':'No space'}}"),
              R"(download_transition{"material_id":null,"state":null})");
    // The operation id comes out in lower case with hyphens, whichever way it was written. Ids
    // that the change lacks are logged as null.
    EXPECT_EQ(line("{'type':'program','request':{'type':'commit','id':'" + id +
                   "','operation':'A0000000000040008000000000000001','change':{'action':'Мой шаг'}}}"),
              "program_commit{\"action\":null,\"cycle_id\":null,\"item_id\":null,\"outbox_operation_id\":"
              "\"a0000000-0000-4000-8000-000000000001\",\"program_id\":\"" +
                  id + "\",\"run_id\":null}");
    EXPECT_EQ(line("{'type':'snapshot'}"), "");
}
