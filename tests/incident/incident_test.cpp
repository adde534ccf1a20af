/*
 * Checks how incident reports are built, validated, sized, stored and recovered. Reports pass as
 * JSON through Input::try_from, which is fed shared samples, reports that Input itself builds, and
 * hand-made variants. The stage set by incident::operation reaches a report through its context,
 * and one test follows it through an exception. The storage tests work on files in a temporary
 * directory: a crash mark is written first and then consumed by take_crash, while drafts are
 * written one file each and listed together by recovery_drafts.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include <fstream>

#include "base/identifier.h"
#include "incident/operation.h"
#include "incident/report.h"
#include "incident/storage.h"
#include "support/profile.h"

namespace {

namespace fs = std::filesystem;
using incident::Input;
using incident::Kind;

Json read(const fs::path& path) {
    std::ifstream file(path);
    return test::must(Json::parse(std::string(std::istreambuf_iterator<char>(file), {})));
}

// The interface's tests read the same samples: what one half builds the other must accept.
TEST(IncidentReport, AcceptsOnlyWhatItsSchemaKnows) {
    const Json samples = read(SORVELA_SOURCE_DIR "/tests/incident/reports.json");
    for (const Json& sample : *samples["cases"].items()) {
        Json report = samples["base"];
        // Each case starts from a fresh copy of the base and replaces whole top-level values, so
        // one case can't leak into the next.
        for (const auto& [key, value] : *sample["change"].members()) report.set(key, value);
        EXPECT_EQ(Input::try_from(report).has_value(), sample["valid"] == Json(true)) << sample["name"].text();
    }
    const Json base = samples["base"];
    EXPECT_FALSE(Input::try_from(Json::array()));
    // Dereferenced unchecked: the base sample itself has to be valid, or the rest of the test has
    // nothing to stand on.
    const Input report = *Input::try_from(base);
    const auto repeated = [](std::string_view text, int times) {
        std::string result;
        while (times-- > 0) result += text;
        return result;
    };
    // The comment is limited by characters, not bytes: 1000 emoji of four bytes each pass with
    // 4000 bytes, while 1001 Cyrillic letters are refused with only 2002.
    EXPECT_TRUE(report.with_comment(repeated("😀", 1000)));
    EXPECT_EQ(report.with_comment(repeated("я", 1001)).error(),
              "Размер отчёта превышает 8 КиБ. Сократите комментарий.");
    // Clearing a comment has to give back exactly the base report, with no trace that there ever
    // was one.
    EXPECT_EQ(report.with_comment("a")->with_comment("")->json(), base);
    // Few enough characters, too many bytes: each takes six.
    Json eventful = base;
    const Json event = test::json(
        "{'operation':'archive_import','screen':'content.catalog.collection.introduction',"
        "'phase':'read_local','result':'cancelled','code':'storage_unavailable','ageMs':1,'durationMs':2147483647}");
    eventful.set("events", Json::Array(12, event));
    EXPECT_FALSE(Input::try_from(eventful)->with_comment(std::string(1000, '\1')));
    EXPECT_TRUE(Input::try_from(eventful)->with_comment(std::string(1000, 'a')));
}

TEST(IncidentReport, TellsInWhichStageItsThreadWas) {
    // A report made from nothing but its kind must already satisfy the schema that try_from
    // checks.
    for (const Kind kind : {Kind::ProfileOpen, Kind::WebviewTerminated, Kind::NativePanic}) {
        EXPECT_TRUE(Input::try_from(Input(kind).json())) << Input(kind).json().dump();
    }
    EXPECT_EQ(Input(Kind::NativePanic).json()["context"], (Json{{"code", "native_panic"}}));
    const Json expected{{"code", "native_panic"}, {"operation", "card_save"}, {"phase", "apply"}};
    // The report is built inside the callback, while the stage is still current.
    incident::operation("card_save", "apply", [&] { EXPECT_EQ(Input(Kind::NativePanic).json()["context"], expected); });

    // An exception of a library is first seen at the border of the command, after the stage was put back.
    EXPECT_THROW(incident::operation("card_save", "apply", [] { throw std::bad_alloc(); }), std::bad_alloc);
    // The stage is no longer current here, so the report must get it from what the failed
    // operation left behind.
    EXPECT_EQ(Input(Kind::NativePanic).json()["context"], expected);
    // The first report used up the remembered stage. This second one holds only its code, so an
    // old failure isn't pinned on a later, unrelated report.
    EXPECT_EQ(Input(Kind::NativePanic).json()["context"].members()->size(), 1U);

    EXPECT_EQ(Input(Kind::ProfileOpen).with_code("no_space").json()["context"]["code"], Json("no_space"));
    // An unknown code isn't passed on; the report keeps the default code of its kind.
    EXPECT_EQ(Input(Kind::ProfileOpen).with_code("invented").json()["context"]["code"], Json("profile_open_failed"));
}

TEST(IncidentStorage, ASignalLeavesItsMark) {
    const test::TemporaryDirectory data;
    // The signal has to end a real process, so a child takes it. If the signal didn't end the
    // child, _exit(0) would, without running the exit handlers copied from the test process, and
    // the status check below would fail.
    const pid_t child = ::fork();
    if (child == 0) {
        incident::watch_signals(data, 23);
        ::raise(SIGSEGV);
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Leaving a mark must not swallow the signal: the parent still sees a death by SIGSEGV.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGSEGV);
    const auto crash = incident::take_crash(data);
    ASSERT_TRUE(crash);
    // The schema version was handed over before the crash and has to come back out of the mark.
    EXPECT_EQ(crash->json()["schemaVersion"], Json(23));
}

TEST(IncidentStorage, TakesACrashOnceAndKeepsDraftsForAWeek) {
    const test::TemporaryDirectory data;
    const auto age = [](const fs::path& path, int days) {
        fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::days(days));
    };
    EXPECT_FALSE(incident::take_crash(data));
    incident::mark_crash(data, 23);
    const auto crash = incident::take_crash(data);
    ASSERT_TRUE(crash);
    EXPECT_EQ(crash->json()["schemaVersion"], Json(23));
    // Taking a crash consumes its mark, so the same crash isn't reported at the next start.
    EXPECT_FALSE(incident::take_crash(data));
    incident::mark_crash(data, std::nullopt);
    // Seven full days are already too old, counted by the file's modification time.
    age(data.path() / "confirmed-crash-v2.json", 7);
    EXPECT_FALSE(incident::take_crash(data));
    std::ofstream(data.path() / "confirmed-crash-v2.json") << "{";
    EXPECT_FALSE(incident::take_crash(data));
    // The expired mark and the unreadable one are deleted, not merely passed over.
    EXPECT_TRUE(fs::is_empty(data));

    const auto keep = [&](const Input& report) {
        const fs::path path = incident::draft_path(data, report);
        fs::create_directories(path.parent_path());
        EXPECT_TRUE(incident::write_json_with_timestamp(path, report));
        return path;
    };
    const auto at = [](const char* time) {
        Json value = Input(Kind::ProfileOpen).json();
        value.set("occurredAt", time);
        return *Input::try_from(value);
    };
    const Input older = at("2026-01-01T00:00:00.000Z");
    const Input newer = at("2026-01-02T00:00:00.000Z");
    keep(older);
    keep(newer);
    const fs::path expired = keep(at("2026-01-03T00:00:00.000Z"));
    // Age goes by the file and not by the report: this draft has the latest occurredAt of all and
    // still expires.
    age(expired, 7);
    // The same report under a second file name must be listed only once.
    fs::copy(incident::draft_path(data, older), expired.parent_path() / (library::new_operation_id() + ".json"));
    // An older draft format: no version or platform, a null context, and a comment that must not
    // survive recovery. It shares its id with the older draft and is listed nonetheless.
    Json legacy = older.json();
    for (const char* key : {"version", "platform"}) legacy.erase(key);
    legacy.set("context", nullptr);
    legacy.set("comment", "личное");
    std::ofstream(data.path() / "incident-draft-v1.json") << legacy.dump();

    const auto drafts = incident::recovery_drafts(data);
    // Five files give three drafts: the newer, the older and the legacy one, in that order. The
    // expired draft and the copy drop out.
    ASSERT_EQ(drafts.size(), 3U);
    EXPECT_EQ(drafts[0].report.id(), newer.id());
    EXPECT_EQ(drafts[1].report.id(), older.id());
    EXPECT_TRUE(drafts[2].legacy());
    EXPECT_FALSE(drafts[2].report.json().contains("comment"));
    EXPECT_FALSE(fs::exists(expired));
}

}  // namespace
