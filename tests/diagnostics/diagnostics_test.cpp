/*
 * Tests the filter for words that may enter diagnostics, and the log file: the form of a line, the
 * change to a new file when the log is full, and what happens when writing fails.
 */
#include "diagnostics/diagnostics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

namespace {

namespace fs = std::filesystem;

// Gives an empty string for a file that can't be opened.
std::string read(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Small letters and underscores pass, up to 64 characters; 65 are too many.
TEST(Diagnostics, CodePassesOnlyFixedWords) {
    EXPECT_EQ(diagnostics::code("local_conflict"), "local_conflict");
    EXPECT_TRUE(diagnostics::code(std::string(64, 'a')));
    for (const std::string text : {"", "Local", "a-b", "a.b", "ы"}) EXPECT_FALSE(diagnostics::code(text)) << text;
    EXPECT_FALSE(diagnostics::code(std::string(65, 'a')));
}

TEST(Diagnostics, WritesLinesAndMovesAFullLogAside) {
    const auto folder = fs::temp_directory_path() / ("sorvela-log-" + std::to_string(getpid()));
    fs::create_directory(folder);
    diagnostics::Diagnostics log(folder);
    log.record("desktop_start", Json{{"version", "0.3.10"}}, Json{{"status", "ok"}});
    // The last dot of the pattern stands for the line break that ends each record.
    EXPECT_THAT(read(folder / "desktop.log"),
                testing::MatchesRegex(R"(\{"context":\{"version":"0.3.10"\},"event":"desktop_start",)"
                                      R"("result":\{"status":"ok"\},"time_ms":[0-9]+\}.)"));

    // One byte short of 1,048,576, so "a" is still appended and takes the file over the limit.
    // Only the next record, "b", moves it to desktop.log.1 and begins a new log.
    fs::resize_file(folder / "desktop.log", 1'048'575);
    log.record("a", Json::object(), Json::object());
    EXPECT_GT(fs::file_size(folder / "desktop.log"), 1'048'576u);
    log.record("b", Json::object(), Json::object());
    EXPECT_GT(fs::file_size(folder / "desktop.log.1"), 1'048'576u);
    EXPECT_THAT(read(folder / "desktop.log"), testing::StartsWith(R"({"context":{},"event":"b")"));

    // With its folder gone the log can't be written; record() then reports to stderr and returns.
    fs::remove_all(folder);
    testing::internal::CaptureStderr();
    log.record("c", Json::object(), Json::object());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Не удалось записать диагностику: NotFound\n");
}

}  // namespace
