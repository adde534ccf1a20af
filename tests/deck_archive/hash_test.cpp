/*
 * Checks the canonical texts that card hashes are computed from, and the legacy hash, which works
 * on the JSON text itself. The two forms differ in numbers, key order, escapes and empty objects,
 * so each case gives both results for one input.
 */
#include "deck_archive/hash.h"

#include <gtest/gtest.h>

namespace deck_archive::hash {
namespace {

TEST(Hash, WritesBothCanonicalForms) {
    // Current writes 0.00001 as 1.0e-5 and 1e17 as 1.0e+17, where Previous still writes plain
    // digits. Current turns an object with the keys 0, 1 and so on without a gap into a list, and
    // an empty one into []. It sorts keys as text, "10" before "9"; Previous puts whole-number
    // keys first by value, but "07", "-1" and 4294967295 sort as text.
    const struct {
        const char* json;
        const char* current;
        const char* previous;
    } cases[] = {
        {"1.5", "1.5", "1.5"},
        {"-0", "-0", "0"},
        {"0.0", "0", "0"},
        {"1.0", "1", "1"},
        {"1e2", "100", "100"},
        {"0.0001", "0.0001", "0.0001"},
        {"0.00001", "1.0e-5", "0.00001"},
        {"0.000015", "1.5e-5", "0.000015"},
        {"1e-7", "1.0e-7", "1e-7"},
        {"-2.5e-8", "-2.5e-8", "-2.5e-8"},
        {"1e16", "10000000000000000", "10000000000000000"},
        {"1e17", "1.0e+17", "100000000000000000"},
        {"1.5e17", "1.5e+17", "150000000000000000"},
        {"1e21", "1.0e+21", "1e+21"},
        {"18446744073709551616", "1.8446744073709552e+19", "18446744073709552000"},
        {"5e-324", "5.0e-324", "5e-324"},
        {"123.456", "123.456", "123.456"},
        {"9007199254740993", "9007199254740993", "9007199254740993"},
        {"18446744073709551615", "18446744073709551615", "18446744073709551615"},
        {"{}", "[]", "{}"},
        {"[ ]", "[]", "[]"},
        {R"({"0": {"1": 1, "0": 0}})", "[[0,1]]", R"({"0":{"0":0,"1":1}})"},
        {R"({"0":1,"2":2})", R"({"0":1,"2":2})", R"({"0":1,"2":2})"},
        {R"({"9":1,"a":2,"10":3})", R"({"10":3,"9":1,"a":2})", R"({"9":1,"10":3,"a":2})"},
        {R"({"4294967295":1,"3":2,"07":3,"-1":4})", R"({"-1":4,"07":3,"3":2,"4294967295":1})",
         R"({"3":2,"-1":4,"07":3,"4294967295":1})"},
        {R"({"！":1,"😀":2,"й":3})", R"({"й":3,"！":1,"😀":2})", R"({"й":3,"😀":2,"！":1})"},
        {"\"a\u2028/\\u001b\"", "\"a\\u2028/\\u001b\"", "\"a\u2028/\\u001b\""},
    };
    for (const auto& [json, current, previous] : cases) {
        const auto value = Json::parse(json);
        ASSERT_TRUE(value) << json;
        EXPECT_EQ(canonical(*value, Form::Current), current) << json;
        EXPECT_EQ(canonical(*value, Form::Previous), previous) << json;
    }
}

TEST(Hash, LegacyIgnoresOnlySpaceBetweenTokens) {
    const std::string compact = R"({"a":"x \" y"})";
    EXPECT_EQ(bytes(""), "sha256:e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    // The escaped quote doesn't end the string, so the spaces around y are kept while those
    // between tokens go.
    EXPECT_EQ(legacy_payload("{\n  \"a\": \"x \\\" y\"\t}\r\n"), bytes(compact));
    EXPECT_NE(legacy_payload(R"({"a":"x \"  y"})"), bytes(compact));
}

}  // namespace
}  // namespace deck_archive::hash
