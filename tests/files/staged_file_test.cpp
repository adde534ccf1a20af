/*
 * Tests that a file written through a staged file appears under its target name only on commit,
 * and that an abandoned one disappears.
 */
#include "files/staged_file.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

namespace fs = std::filesystem;

std::string content(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(StagedFile, ReplacesItsTargetWholeOrLeavesNoTrace) {
    const fs::path directory = fs::path(testing::TempDir()) / "staged-file";
    // Clears what an interrupted earlier run may have left, since entries are counted below.
    fs::remove_all(directory);
    fs::create_directory(directory);
    const fs::path target = directory / "report.json";
    std::ofstream(target) << "old";
    {
        // Goes out of scope without a commit, so the target must keep its old content.
        auto given_up = files::StagedFile::create(directory);
        ASSERT_TRUE(given_up && given_up->write("half"));
        EXPECT_EQ(content(target), "old");
    }
    {
        auto staged = files::StagedFile::create(directory);
        ASSERT_TRUE(staged && staged->write("new") && staged->commit(target));
    }
    EXPECT_EQ(content(target), "new");
    // Only the target is left: neither the abandoned nor the committed attempt leaves a second
    // file.
    EXPECT_EQ(std::distance(fs::directory_iterator(directory), {}), 1);
    // The rights are those of the staged file, for the owner alone, whatever the replaced file
    // had.
    EXPECT_EQ(fs::status(target).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    EXPECT_EQ(files::StagedFile::create(directory / "missing").error(), library::LibraryError::Storage);
}

TEST(StagedFile, ManagesWithoutFlushingADirectory) {
    EXPECT_TRUE(files::sync_directory("/proc"));  // answers EINVAL, like some network shares
}

}  // namespace
