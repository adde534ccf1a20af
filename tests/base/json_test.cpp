/*
 * Checks how Json reads, compares and writes values. Most checks go through parse and dump, since
 * stored hashes depend on the exact text that comes out. The rest cover refused input, equality
 * between kinds of numbers, and JsonRecord, which unlike Json keeps members in the order they were
 * added.
 */
#include "base/json.h"

#include <gtest/gtest.h>

namespace {

TEST(Json, WritesBackExactlyWhatHashesRelyOn) {
    // Whole numbers stay integers up to 18446744073709551615; one more turns into a floating-point
    // number. A fraction or exponent makes a number floating, so 1e2 comes back as 100.0. Keys are
    // sorted, and the last of two equal keys wins.
    const struct {
        const char* input;
        const char* output;
    } cases[] = {
        {"1", "1"},
        {"1.0", "1.0"},
        {"-0", "-0.0"},
        {"0", "0"},
        {"9223372036854775807", "9223372036854775807"},
        {"-9223372036854775808", "-9223372036854775808"},
        {"18446744073709551615", "18446744073709551615"},
        {"18446744073709551616", "1.8446744073709552e19"},
        {"1e2", "100.0"},
        {"0.1", "0.1"},
        {"0.0001", "0.0001"},
        {"0.00001", "0.00001"},
        {"0.000001", "1e-6"},
        {"1234567890123456.0", "1234567890123456.0"},
        {"1e16", "1e16"},
        {"1.5e-7", "1.5e-7"},
        {"5e-324", "5e-324"},
        {"123.456", "123.456"},
        {R"({"b":1,"a":2,"b":3})", R"({"a":2,"b":3})"},
        {R"( [ true , null , "\u0001\/\u00e9\ud83d\ude00\"" ] )", "[true,null,\"\\u0001/é😀\\\"\"]"},
        {R"({"Я":1,"z":2,"":3})", R"({"":3,"z":2,"Я":1})"},
    };
    for (const auto& [input, output] : cases) {
        const auto value = Json::parse(input);
        ASSERT_TRUE(value) << input << ": " << value.error().message;
        EXPECT_EQ(value->dump(), output) << input;
    }
}

TEST(Json, RefusesWhatIsNotJson) {
    // The brackets match, so this text is refused for its depth alone.
    const std::string deep(200, '[');
    for (const std::string& text : {std::string(), std::string("{"), std::string("01"), std::string("1 2"),
                                    std::string("\"\xff\""), std::string("1e999"), std::string("\"\\ud800\""),
                                    std::string("nul"), deep + std::string(200, ']'), std::string("[1,]")}) {
        EXPECT_FALSE(Json::parse(text)) << text;
    }
    EXPECT_FALSE(Json::parse(R"({"a":1,"a":1})", Json::RepeatedKeys::Refuse));
    // Keys count as repeated within one object, not across neighbours.
    EXPECT_TRUE(Json::parse(R"([{"a":1},{"a":1}])", Json::RepeatedKeys::Refuse));
}

TEST(Json, TellsNumbersApartUnlessAskedByValue) {
    // An integer and a floating-point number differ even when equal in value, while signed and
    // unsigned do not. same_value drops the first distinction, also inside nested values, but
    // still keeps text apart from numbers.
    EXPECT_NE(Json(1), Json(1.0));
    EXPECT_EQ(Json(1), Json(1UL));
    EXPECT_TRUE(same_value(*Json::parse(R"({"a":[3.0]})"), *Json::parse(R"({"a":[3]})")));
    EXPECT_FALSE(same_value(Json("3"), Json(3)));
}

TEST(Json, EscapesWhereverItIsNeeded) {
    for (const char special : {'"', '\\', '\n', '\x1f'}) {
        // Up to 19 characters go first, so an escaper that scans several bytes at a time meets the
        // special one at every offset of a 16-byte block.
        for (std::size_t before = 0; before < 20; ++before) {
            const std::string text = std::string(before, '~') + special + "яя #![]\x7f 12345";
            const auto read = Json::parse(Json(text).dump());
            ASSERT_TRUE(read) << before;
            EXPECT_EQ(*read, Json(text));
        }
    }
}

TEST(Json, RecordsKeepTheirOrder) { EXPECT_EQ(JsonRecord().add("z", 1).add("a", "x").text(), R"({"z":1,"a":"x"})"); }

}  // namespace
