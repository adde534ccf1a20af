/*
 * Feeds JSON texts to the decoders of review and learning commands and compares either the index
 * of the chosen request or the exact error text. A command may come as an object with "type" or as
 * an array that starts with it, and the table holds samples of both forms, so a change of wording
 * or of the order of variants shows up here.
 */
#include <gtest/gtest.h>

#include "library/learning.h"

namespace {

// Gives "#" and the variant's index on success, and the decoder's message otherwise. The index is
// the position in the request's std::variant, so inserting an alternative shifts the numbers after
// it.
std::string outcome(const char* family, const std::string& text) {
    const Json value = Json::parse(text).value();
    if (std::string_view(family) == "review") {
        const auto command = library::review::Command::decode(value);
        return command ? "#" + std::to_string(command->request.index()) : command.error();
    }
    const auto command = library::learning::Command::decode(value);
    return command ? "#" + std::to_string(command->request.index()) : command.error();
}

TEST(LearningCommand, ReadsRequestsAndNamesWhatIsWrong) {
    const std::string page =
        R"({"version":1,"deckId":"d","snapshotToken":"t","cursor":"c","position":1,"timezone":"UTC",
        "extendedTestHistory":false,"reviewVersions":null,"offset":0,"hasMore":false,"changes":[]})";
    std::string large_version = page;
    // Eleven is the length of "version":1 with its quotes. 256 is the first number that no longer
    // fits into a u8.
    large_version.replace(large_version.find("\"version\":1"), 11, "\"version\":256");
    const struct {
        const char* family;
        std::string input;
        std::string expected;
    } cases[] = {
        {"learning", R"({"type":"statistics","extra":1})", "#12"},
        {"learning", R"({"type":3,"id":"x","after":0,"page":)" + page + "}", "#3"},
        {"learning", R"({"type":"stage","id":"x","after":0,"page":)" + large_version + "}",
         "invalid value: integer `256`, expected u8"},
        {"learning", R"({"type":14})", "invalid value: integer `14`, expected variant index 0 <= i < 14"},
        {"learning", R"({"type":"commit_study","operation":"o","change":null})", "#11"},
        {"learning", R"({"type":"commit_study","operation":"o"})", "missing field `change`"},
        {"learning", R"(["test_start","route","diagnostic"])", "#5"},
        {"learning", R"(["test_start","route"])",
         "invalid length 1, expected struct variant Command::TestStart with 2 elements"},
        {"learning", R"(["study_entry","deck",1])", "invalid length 2, expected 1 element in sequence"},
        {"learning", "[]", "missing field `type`"},
        {"review", R"({"type":"queue","query":{"deckId":null}})", "#0"},
        {"review", R"(["queue",[null,null,null,null]])", "#0"},
        {"review", R"({"type":"queue","query":{},"remember":null})", "invalid type: null, expected a boolean"},
        {"review", R"({"type":"queue","query":{"deckId":5}})", "invalid type: integer `5`, expected a string"},
        {"review", R"({"type":"commit","query":{},"id":"i","operation":"o","basis":null,"result":null})",
         "missing field `session`"},
        {"review", R"({"type":"Queue"})",
         "unknown variant `Queue`, expected one of `queue`, `statistics`, `answer_basis`, `commit`, `finish`"},
    };
    for (const auto& [family, input, expected] : cases) EXPECT_EQ(outcome(family, input), expected) << input;
}

}  // namespace
