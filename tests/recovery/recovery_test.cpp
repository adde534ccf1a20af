/*
 * Drives checkpoint, restore and the completion of a broken restore on a real profile folder,
 * while the process dies or the disk fills at a chosen point. For that it defines some C library
 * calls itself, so that those of the code under test land here first; two global counters decide
 * what happens to them. A test sets a counter right before the call it examines and TearDown turns
 * both off. The usual path is an old profile, a checkpoint, newer contents over it, a restore, and
 * a look at the row that note() finds.
 */
#include "recovery/recovery.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <map>
#include <sstream>

#include "store/migrations.h"

// The program's calls that change the disk pass through here, so that a test can end the process for real before any of
// them, or let the disk be full from a certain write on.
namespace {
// Negative means off. With 3, two hooked calls go through and the process dies at the start of the
// third, before that change is made.
int calls_until_kill = -1;
// Negative means off. With n, the first n - 1 writes succeed and the nth fails: 3 becomes 2, then
// 1, and at 0 the disk is full.
int writes_until_full = -1;

void before_disk_change() {
    if (calls_until_kill > 0 && --calls_until_kill == 0) ::kill(::getpid(), SIGKILL);
}
bool disk_full() {
    if (writes_until_full < 0) return false;
    // The count stops at 0 and isn't reset, so the disk stays full for later writes until a test
    // sets it to -1.
    if (writes_until_full > 0) --writes_until_full;
    if (writes_until_full > 0) return false;
    // A caller learns the reason for a -1 from errno, so it must look as the kernel would leave
    // it.
    errno = ENOSPC;
    return true;
}
template <typename Function>
Function real(const char* name) {
    // RTLD_NEXT finds the definition that comes after this program's own, the one in the C
    // library. Calling the function by its plain name would enter the wrapper again without end.
    return reinterpret_cast<Function>(::dlsym(RTLD_NEXT, name));
}
}  // namespace

extern "C" {
// Killing a process loses nothing that the kernel has, so the tests needn't wait for the disk.
int fsync(int) {
    before_disk_change();
    return 0;
}
int unlink(const char* path) noexcept {
    before_disk_change();
    return real<int (*)(const char*)>("unlink")(path);
}
int rename(const char* from, const char* to) noexcept {
    before_disk_change();
    return real<int (*)(const char*, const char*)>("rename")(from, to);
}
ssize_t copy_file_range(int from, off64_t* from_at, int to, off64_t* to_at, size_t length, unsigned flags) {
    before_disk_change();
    if (disk_full()) return -1;
    return real<ssize_t (*)(int, off64_t*, int, off64_t*, size_t, unsigned)>("copy_file_range")(from, from_at, to,
                                                                                                to_at, length, flags);
}
ssize_t write(int file, const void* bytes, size_t length) {
    if (disk_full()) return -1;
    return real<ssize_t (*)(int, const void*, size_t)>("write")(file, bytes, length);
}
}

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// The schema number equals the number of migrations, so a profile with this number needs none, and
// current - 1 is one step behind.
const int current = static_cast<int>(store::migrations().size());

std::string read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

void write_file(const fs::path& path, std::string_view text) { std::ofstream(path, std::ios::binary) << text; }

class RecoveryTest : public testing::Test {
protected:
    void SetUp() override {
        // The process id keeps test processes that run at the same time out of each other's
        // folders.
        data = fs::path(testing::TempDir()) / ("recovery-" + std::to_string(::getpid()));
        fs::remove_all(data);
        fs::create_directories(data / "assets-v1");
    }
    void TearDown() override {
        // An ASSERT can leave a test while a counter is still set, and the next test in this
        // process would then be killed or find the disk full.
        calls_until_kill = writes_until_full = -1;
        fs::remove_all(data);
    }

    // A profile in write-ahead mode whose newest row is still in the log.
    void write_profile(int schema, const std::string& note) {
        auto connection = sql::Connection::open(data / "session.sqlite3").value();
        ASSERT_TRUE(connection.script("PRAGMA journal_mode=WAL; CREATE TABLE IF NOT EXISTS notes(text);"
                                      "PRAGMA user_version=" +
                                      std::to_string(schema) + ";"));
        // The database may exist from an earlier call. Emptying the table leaves a single row, so
        // note() has one possible answer.
        ASSERT_TRUE(connection.run("DELETE FROM notes"));
        ASSERT_TRUE(connection.run("INSERT INTO notes VALUES (?)", note));
    }
    std::string note() {
        // Without SQLITE_OPEN_CREATE a missing database isn't made anew here. Opening it also lets
        // SQLite take up a log or roll back a journal that lies beside it.
        auto connection = sql::Connection::open(data / "session.sqlite3", SQLITE_OPEN_READWRITE).value();
        EXPECT_EQ(connection.first_text("PRAGMA integrity_check").value(), "ok");
        return connection.first_text("SELECT text FROM notes").value().value_or("");
    }
    std::string add_image(std::string_view bytes) {
        write_file(data / "new-image", bytes);
        // An image is stored under the hash of its bytes, which is taken from a file, so the bytes
        // first need a temporary name. Writing other bytes under the final name later is how the
        // tests damage an image.
        const std::string name = recovery::hash(data / "new-image").value();
        fs::rename(data / "new-image", data / "assets-v1" / name);
        return name;
    }
    fs::path latest() { return data / "migration-recovery-v1" / read(data / "migration-recovery-v1" / "latest"); }
    std::size_t copies() {
        // With an error code given, a folder that doesn't exist yields no entries instead of an
        // exception, so the count is 0. Folders with what a restore preserved count too.
        std::error_code error;
        std::size_t count = 0;
        for (const auto& entry : fs::directory_iterator(data / "migration-recovery-v1", error)) {
            count += entry.is_directory();
        }
        return count;
    }

    fs::path data;
};

TEST_F(RecoveryTest, CopiesOnlyProfilesOfAnOlderSchema) {
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));  // no profile yet
    write_profile(current, "current");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    EXPECT_FALSE(fs::exists(data / "migration-recovery-v1"));

    // The same database is reused and just its user_version moves: equal to current makes no
    // recovery folder, one above is refused, one below is copied.
    write_profile(current + 1, "newer");
    EXPECT_EQ(recovery::checkpoint_before_migration(data).error().message,
              "Схема профиля создана более новой версией приложения.");

    write_profile(current - 1, "older");
    const std::string image = add_image("picture");
    const std::string damaged = add_image("soon damaged");
    // The name is still the hash of the old bytes. This image and the unfinished .stage file must
    // be left out of the copy without making the checkpoint fail.
    write_file(data / "assets-v1" / damaged, "damaged");
    write_file(data / "assets-v1" / "half.stage", "half");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    EXPECT_TRUE(recovery::has_checkpoint(data));
    EXPECT_TRUE(recovery::awaiting_start(data));
    EXPECT_THAT(recovery::verify(latest())->assets, ElementsAre(image));
    // The copy has to be whole in its main file, including the row that was still in the log of
    // the live profile.
    EXPECT_FALSE(fs::exists(latest() / "session.sqlite3-wal"));

    ASSERT_TRUE(recovery::mark_started(data));
    // The second call finds nothing left to mark and must succeed all the same.
    ASSERT_TRUE(recovery::mark_started(data));
    EXPECT_FALSE(recovery::awaiting_start(data));
}

// An empty session.sqlite3 passes as a first start while nothing else is there. Once a profile
// with an image has been copied, the same empty file means loss: the checkpoint fails and restore
// brings the row back.
TEST_F(RecoveryTest, DoesNotTakeAnEmptiedDatabaseForANewOne) {
    std::ofstream(data / "session.sqlite3").flush();
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));  // a first start that was interrupted
    write_profile(current - 1, "older");
    add_image("picture");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    fs::resize_file(data / "session.sqlite3", 0);
    EXPECT_FALSE(recovery::checkpoint_before_migration(data));
    ASSERT_TRUE(recovery::restore(data));
    EXPECT_EQ(note(), "older");
}

// A folder without a database is a new profile until there are traces of an old one. Here the
// schema is current, so no checkpoint is made, and an image stays behind when the database is
// moved away.
TEST_F(RecoveryTest, AMissingDatabaseIsNoNewProfile) {
    const fs::path file = data / "session.sqlite3";
    EXPECT_FALSE(recovery::database_missing(data));
    write_profile(current, "live");
    const std::string image = add_image("picture");
    EXPECT_FALSE(recovery::database_missing(data));
    fs::rename(file, data / "moved");
    EXPECT_TRUE(recovery::database_missing(data));
    EXPECT_FALSE(recovery::checkpoint_before_migration(data));
    // Its first page is all that is left when the log of a young profile is gone.
    ASSERT_TRUE(sql::Connection::open(file).value().script("PRAGMA journal_mode=WAL"));
    // The file isn't empty but holds no table, so a check of its size alone would take it for a
    // living profile.
    ASSERT_GT(fs::file_size(file), 0);
    EXPECT_TRUE(recovery::database_missing(data));
    fs::rename(data / "moved", file);
    EXPECT_TRUE(recovery::checkpoint_before_migration(data));
}

// A copy that was put back is no write-ahead database yet: a kill while it becomes one leaves a journal to take back.
TEST_F(RecoveryTest, TakesBackWhatAKilledStartLeftHalfWritten) {
    // The test builds the files that a kill in the middle of a transaction leaves: a database with
    // 'half' in it and a journal with the pages from before.
    write_profile(current - 1, "whole");
    const fs::path file = data / "session.sqlite3";
    {
        auto connection = sql::Connection::open(file).value();
        // In write-ahead mode the change would go to the log. A rollback journal exists only in a
        // mode such as DELETE.
        ASSERT_TRUE(connection.script("PRAGMA journal_mode=DELETE; BEGIN; UPDATE notes SET text='half'"));
        // Puts the changed page into the database file while the transaction is open; otherwise it
        // could stay in memory and the copied file would still say 'whole'.
        ASSERT_EQ(sqlite3_db_cacheflush(connection.handle()), SQLITE_OK);
        // Both files must be copied before the block ends, because closing the connection rolls
        // back and removes the journal.
        fs::copy(file, data / "killed");
        fs::copy(data / "session.sqlite3-journal", data / "killed-journal");
    }
    fs::rename(data / "killed", file);
    // SQLite looks for the journal under the database's name with -journal added, so under its
    // temporary name it would go unnoticed.
    fs::rename(data / "killed-journal", data / "session.sqlite3-journal");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    EXPECT_EQ(note(), "whole");
}

TEST_F(RecoveryTest, RestoresTheCopyAndPreservesWhatWasThere) {
    write_profile(20, "before migration");
    const std::string image = add_image("picture");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    write_profile(current, "after migration");
    // Restore has to compare the bytes, not just see that a file of this name exists.
    write_file(data / "assets-v1" / image, "damaged since");

    ASSERT_TRUE(recovery::restore(data));
    EXPECT_EQ(note(), "before migration");
    EXPECT_EQ(read(data / "assets-v1" / image), "picture");
    EXPECT_FALSE(recovery::awaiting_start(data));
    EXPECT_FALSE(fs::exists(data / "migration-recovery-v1" / "restore-pending"));

    for (const auto& entry : fs::directory_iterator(data / "migration-recovery-v1")) {
        if (!entry.path().filename().string().starts_with("preserved-")) continue;
        // note() reads the database in its usual place, so the preserved one is put there to show
        // that the newer row wasn't lost.
        fs::copy(entry.path() / "session.sqlite3", data / "session.sqlite3", fs::copy_options::overwrite_existing);
        EXPECT_EQ(note(), "after migration");
    }
}

TEST_F(RecoveryTest, RefusesACopyItCannotTrustBeforeTouchingAnything) {
    // Nothing was ever copied, which is reported as a missing file rather than as a damaged copy.
    EXPECT_EQ(recovery::restore(data).error().os_error, ENOENT);
    write_profile(20, "old");
    const std::string image = add_image("picture");
    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    write_profile(current, "live");
    const fs::path copy = latest();
    const std::string name = copy.filename();

    // Runs a restore that must fail and checks that it had no effect. A restore that had begun
    // would have added a preserved- folder, making two; the live row must be there as well.
    const auto refused_with = [&](const std::string& message) {
        const auto result = recovery::restore(data);
        EXPECT_EQ(result ? "restored" : result.error().message, message);
        EXPECT_EQ(copies(), 1U);  // nothing was preserved, so nothing was begun
        EXPECT_EQ(note(), "live");
    };
    write_file(copy / "assets-v1" / image, "changed");
    refused_with("Unverified checkpoint asset");
    // Put right again, so that the next refusals can have no cause but the identifier.
    write_file(copy / "assets-v1" / image, "picture");

    // A line end after the name, a path that climbs out of the folder, and a folder of another
    // kind: substr(7) cuts off "before-", so "before-X" becomes "preserved-X".
    for (const std::string& text :
         {name + "\n", "before-" + std::string("../../../../../../../../../../etc/x"), "preserved-" + name.substr(7)}) {
        write_file(data / "migration-recovery-v1" / "latest", text);
        refused_with("Invalid checkpoint identifier");
    }
    write_file(data / "migration-recovery-v1" / "latest", name);

    // A copy that a newer program took before its own migration.
    {
        // The block closes the connection, so the new version number is in the file before it is
        // hashed below.
        auto connection = sql::Connection::open(copy / "session.sqlite3").value();
        ASSERT_TRUE(connection.script("PRAGMA user_version=" + std::to_string(current + 1)));
    }
    recovery::Manifest manifest = recovery::Manifest::parse(read(copy / "manifest.json")).value();
    // Schema and hash are brought into line with the altered database. Otherwise the copy could be
    // refused for not matching its manifest, and the version check would go untested.
    manifest.schema = current + 1;
    manifest.database_hash = recovery::hash(copy / "session.sqlite3").value();
    write_file(copy / "manifest.json", manifest.text());
    refused_with("Копия создана более новой версией приложения.");
    EXPECT_FALSE(fs::exists(data / "migration-recovery-v1" / "restore-pending"));
}

// kill -9 before every single change of the disk: the next start must find either the profile as it was or, once the
// restore is decided, complete it.
TEST_F(RecoveryTest, SurvivesBeingKilledAtEveryStepOfARestore) {
    int steps = 0;
    std::map<std::string, int> outcomes;
    // Round 1 dies before the first change, round 2 before the second, and so on. The loop has no
    // bound of its own: it ends when a restore makes fewer changes than step and so lives to its
    // end.
    for (int step = 1;; ++step) {
        // Called by hand because each round needs a fresh folder; the last one may have finished
        // its restore.
        SetUp();
        write_profile(20, "copy");
        const std::string image = add_image("picture");
        ASSERT_TRUE(recovery::checkpoint_before_migration(data));
        write_profile(current, "live");
        write_file(data / "assets-v1" / image, "damaged");

        const pid_t child = ::fork();
        if (child == 0) {
            // After the fork this sets the child's counter alone; the parent's stays off, so it
            // can repair and inspect. _exit keeps the child from running the rest of the tests or
            // their cleanup.
            calls_until_kill = step;
            ::_exit(recovery::restore(data) ? 0 : 1);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        // A child that was killed ended by a signal and doesn't count as exited.
        if (WIFEXITED(status)) {
            ASSERT_EQ(WEXITSTATUS(status), 0);
            break;
        }
        // Must be read before the next call, which completes the restore and clears the marker.
        const bool decided = fs::exists(data / "migration-recovery-v1" / "restore-pending");
        ASSERT_TRUE(recovery::finish_pending_restore(data)) << "step " << step;
        const std::string found = note();
        // Without the marker both rows are possible: a kill before the decision leaves "live", one
        // after the marker's removal leaves "copy". Only the marker fixes the answer.
        if (decided) {
            EXPECT_EQ(found, "copy") << "step " << step;
        }
        // Database and image must belong together; a restored row beside the damaged image would
        // be half a restore.
        EXPECT_EQ(read(data / "assets-v1" / image), found == "copy" ? "picture" : "damaged") << "step " << step;
        ++outcomes[found];
        ++steps;
    }
    // Guards against a loop that proves nothing, for instance if the hooks were no longer reached
    // and the first child simply exited.
    EXPECT_GT(steps, 20);
    EXPECT_EQ(outcomes.size(), 2U);  // "live" before the decision, "copy" after it
}

TEST_F(RecoveryTest, AFullDiskLeavesAWholeProfile) {
    write_profile(20, "copy");
    add_image("picture");
    // The very first write fails, so the checkpoint must fail and leave no folder of a half-made
    // copy.
    writes_until_full = 1;
    EXPECT_FALSE(recovery::checkpoint_before_migration(data));
    writes_until_full = -1;
    EXPECT_EQ(copies(), 0U);
    EXPECT_EQ(note(), "copy");

    ASSERT_TRUE(recovery::checkpoint_before_migration(data));
    write_profile(current, "live");
    // Each round lets one more write through: room 1 allows none, room 2 one. The first restore
    // that succeeds ends the test.
    for (int room = 1; room < 40; ++room) {
        writes_until_full = room;
        const bool restored = recovery::restore(data).has_value();
        // The checks below write to the disk too and need room again.
        writes_until_full = -1;
        if (restored) return;
        // Either untouched, or finished as soon as there is room again.
        const bool decided = fs::exists(data / "migration-recovery-v1" / "restore-pending");
        // Even with the marker set, a restore that ran out of room hasn't replaced the live
        // database yet.
        EXPECT_EQ(note(), "live") << room;
        if (decided) {
            ASSERT_TRUE(recovery::finish_pending_restore(data));
            EXPECT_EQ(note(), "copy") << room;
            // Finishing put the old copy in place, so the next round needs the live row back.
            write_profile(current, "live");
        }
    }
    FAIL() << "never had room enough";
}

}  // namespace
