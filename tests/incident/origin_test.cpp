/*
 * Checks what a report says about the system and schema it came from, and that the current
 * operation is a nested value which each operation restores on its way out, even by an exception.
 */
#include "incident/origin.h"

#include <gtest/gtest.h>

#include "incident/operation.h"

namespace {

TEST(IncidentOrigin, ReadsTheSystemVersion) {
    // The first VERSION_ID line decides, even when its value is unusable: "sid" followed by 8
    // gives nothing. Double quotes and a trailing carriage return are dropped; single quotes,
    // inner spaces and 25 digits are refused.
    const std::pair<const char*, const char*> cases[] = {
        {"NAME=x\nVERSION_ID=\"12\"\nA=1", "12"},     {"VERSION_ID=24.04\r\n", "24.04"},
        {"VERSION_ID=7\nVERSION_ID=8\n", "7"},        {"VERSION_ID='12'", ""},
        {"VERSION_ID=sid\nVERSION_ID=8", ""},         {"VERSION_ID=1 2", ""},
        {"VERSION_ID=1234567890123456789012345", ""}, {"NAME=x", ""},
    };
    for (const auto& [text, version] : cases) EXPECT_EQ(incident::os_version(text).value_or(""), version) << text;
}

TEST(IncidentOrigin, LeavesOutWhatIsNotKnown) {
    EXPECT_FALSE(incident::origin(std::nullopt).json().contains("schemaVersion"));
    EXPECT_EQ(incident::origin(23).json()["schemaVersion"], 23);
    EXPECT_TRUE(incident::origin_script(23).ends_with("\"schemaVersion\":23};"));
}

TEST(IncidentOperation, PutsTheEarlierStageBackEvenAfterAFault) {
    const auto stage = [] {
        return incident::current_operation ? incident::current_operation->operation : std::string("none");
    };
    incident::operation("outer", "a", [&] {
        EXPECT_THROW(incident::operation("inner", "b", []() -> int { throw 1; }), int);
        EXPECT_EQ(stage(), "outer");
    });
    EXPECT_EQ(stage(), "none");
}

}  // namespace
