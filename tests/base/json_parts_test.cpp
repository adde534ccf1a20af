/*
 * Walks JSON texts with JsonParts and compares each key and value, joined by "=", with the raw
 * text expected.
 */
#include "base/json_parts.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(JsonParts, AreTakenAsTheyAreWritten) {
    // Values keep their inner spaces and escapes, and a bracket inside a string closes nothing. A
    // string cut short is still handed out, up to the end of the text.
    const struct {
        const char* whole;
        std::vector<std::string> parts;
    } cases[] = {
        {R"({"a":1,"b":"x","c":null})", {"a=1", R"(b="x")", "c=null"}},
        {R"( { "a" : [ 1 , {"b":"]}"} ] , "c" : -1.5e3 } )", {R"(a=[ 1 , {"b":"]}"} ])", "c=-1.5e3"}},
        {R"({"a":"\\","b":"\",\"c\":\\\"","d":{}})", {R"(a="\\")", R"(b="\",\"c\":\\\"")", "d={}"}},
        {R"([{"a":1},"b",[],true])", {R"(={"a":1})", R"(="b")", "=[]", "=true"}},
        {"{}", {}},
        {"[ ]", {}},
        {"7", {}},
        {"", {}},
        {R"({"a":"cut)", {R"(a="cut)"}},
    };
    for (const auto& [whole, expected] : cases) {
        std::vector<std::string> parts;
        // Elements of an array have an empty key, so their parts begin with "=".
        for (JsonParts part(whole); part.next();)
            parts.push_back(std::string(part.key()) + "=" + std::string(part.value()));
        EXPECT_EQ(parts, expected) << whole;
    }
}

}  // namespace
