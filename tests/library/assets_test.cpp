/*
 * Checks the directory of images: what is accepted, how a file is named, verified and repaired,
 * when it is flushed to disk, and which files a cleanup may remove. An image arrives as base64
 * text, goes through prepare and is stored under the fingerprint of its bytes, by which the
 * readers find and verify it. Cleanup compares the directory with the database, so those tests
 * fill both. The fsync defined here replaces the library's for the whole test program and records
 * its calls in last_flushed_image.
 */
#include "library/assets.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <fstream>

#include "base/base64.h"
#include "store/fingerprint.h"
#include "store/store.h"
#include "support/profile.h"

namespace assets = library::assets;

namespace {

// The inode of the regular file flushed last. fsync sees only a descriptor, and an inode stays the
// same when a file is renamed.
std::atomic<ino_t> last_flushed_image = 0;

// A PNG signature followed by plain text: prepare goes by the first bytes and doesn't decode the
// picture.
const std::string png = std::string("\x89PNG\r\n\x1a\n") + "pixels";

std::string refusal(const std::filesystem::path& directory, std::string_view type, std::string_view text) {
    const auto file = assets::prepare(directory, type, text);
    return file ? "" : std::string(file.error().presentation().message);
}

void write(const std::filesystem::path& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
}

}  // namespace

// The program's calls pass through here: what a power cut would take can't be seen otherwise.
extern "C" int fsync(int file) {
    struct stat status {};
    // Only regular files are noted. A flush of the directory after that of the image would
    // otherwise overwrite the number the test looks for.
    if (::fstat(file, &status) == 0 && S_ISREG(status.st_mode)) last_flushed_image = status.st_ino;
    // Goes straight to the kernel, since calling fsync here would call this very function again.
    return static_cast<int>(::syscall(SYS_fsync, file));
}

TEST(Assets, FlushesAnImageThatADownloadHasJustWritten) {
    const test::TemporaryDirectory directory;
    const auto file = test::must(assets::prepare(directory, "image/png", base64::encode(png), files::Flush::Later));
    struct stat status {};
    ASSERT_EQ(::stat((directory.path() / file.hash).c_str(), &status), 0);
    EXPECT_NE(last_flushed_image, status.st_ino);
    // The image is already there with the right contents, but perhaps only in the system's cache.
    // Asking for it without Later must flush it all the same.
    test::must(assets::prepare(directory, "image/png", base64::encode(png)));
    // The inode was read before the second call, so equality also shows that the existing file was
    // flushed and not replaced by a new one.
    EXPECT_EQ(last_flushed_image, status.st_ino);
}

TEST(Assets, StoresAnImageOnceAndRepairsIt) {
    const test::TemporaryDirectory directory;
    const auto file = test::must(assets::prepare(directory, "image/png", base64::encode(png)));
    EXPECT_EQ(file.hash, store::fingerprint(png));
    EXPECT_EQ(file.byte_count, png.size());
    EXPECT_EQ(assets::read(directory, file.hash, "image/png"), "data:image/png;base64," + base64::encode(png));

    const auto written = std::filesystem::last_write_time(directory.path() / file.hash);
    test::must(assets::prepare(directory, "image/png", base64::encode(png)));
    // An unchanged time shows that an intact image isn't written a second time.
    EXPECT_EQ(std::filesystem::last_write_time(directory.path() / file.hash), written);

    write(directory.path() / file.hash, "damaged");
    EXPECT_FALSE(assets::read(directory, file.hash, "image/png"));
    // "damaged" is 7 bytes long, so the size matches and only the comparison of contents can
    // refuse it.
    EXPECT_FALSE(assets::verified(directory, file.hash, 7));
    test::must(assets::prepare(directory, "image/png", base64::encode(png)));
    EXPECT_TRUE(assets::verified(directory, file.hash, png.size()));
    // Exactly one entry: the repair leaves no temporary file beside the image.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory), {}), 1);
}

TEST(Assets, AcceptsOnlyWhatItsTypePromises) {
    const test::TemporaryDirectory directory;
    // The text is joined as a C string, so callers fill the four size bytes with digits; zeros
    // would cut it short.
    const auto riff = [](const char* rest) { return base64::encode(std::string("RIFF") + rest); };
    const char* wrong = "Выберите изображение PNG, JPEG, GIF или WebP до 10 МБ.";
    // An empty message means the image is accepted. The longest text is one character over what
    // 10'485'760 bytes need in base64: 3'495'254 groups of four, or 13'981'016. Its length isn't a
    // multiple of four either, so the complaint about size shows that the length is checked before
    // decoding.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"image/jpeg", base64::encode("\xff\xd8\xff"), ""},
        {"image/gif", base64::encode("GIF89a"), ""},
        {"image/webp", riff("1234WEBP"), ""},
        {"image/webp", riff("1234WEB"), wrong},
        {"image/jpeg", base64::encode(png), wrong},
        {"IMAGE/PNG", base64::encode(png), wrong},
        {"image/svg+xml", base64::encode("<svg/>"), wrong},
        {"image/png", "iVBORw0KGgp=", "Повреждённое изображение."},  // a stray bit
        {"image/png", "iVBORw0KGgo", "Повреждённое изображение."},
        {"image/png", "iVBOR w0KGgo=", "Повреждённое изображение."},
        {"image/png", std::string(13'981'017, 'A'), "Размер изображения превышает 10 МБ."},
    };
    for (const auto& [type, text, message] : cases) EXPECT_EQ(refusal(directory, type, text), message) << type;

    std::string large = png + std::string(10'485'760 - png.size(), 'x');
    EXPECT_EQ(refusal(directory, "image/png", base64::encode(large)), "");
    // One byte more still fits into 13'981'016 characters of base64, so the check of the text lets
    // it through and the decoded size has to be checked too.
    EXPECT_EQ(refusal(directory, "image/png", base64::encode(large + "x")), wrong);
}

TEST(Assets, ReadsNothingOutsideItsDirectory) {
    const test::TemporaryDirectory directory;
    write(directory.path() / "secret", "x");
    const std::string hash = store::fingerprint("x");
    write(directory.path() / hash, "x");
    EXPECT_EQ(assets::verified_bytes(directory, hash), "x");
    std::string upper = hash;
    for (char& c : upper) c = static_cast<char>(std::toupper(c));
    // Only a full fingerprint in lower case counts as a name. The file "secret" does exist, so it
    // is refused for its name alone.
    for (const std::string& name : {std::string("secret"), std::string("../") + hash, upper, hash.substr(1)}) {
        EXPECT_FALSE(assets::verified_bytes(directory, name)) << name;
    }
}

TEST(Assets, RemovesOnlyWhatNobodyNeeds) {
    test::Profile profile;
    const std::filesystem::path directory = profile.directory.path() / "assets-v1";
    std::filesystem::create_directory(directory);
    // Stores the content under its own fingerprint, as prepare would, and returns that name.
    const auto file = [&](const char* content) {
        const std::string hash = store::fingerprint(content);
        write(directory / hash, content);
        return hash;
    };
    const std::string card = file("card");
    const std::string download = file("download");
    const std::string orphan = file("orphan");
    profile.run("INSERT INTO local_assets VALUES (?,'A',?,'image/png',4)", profile.scope, card);
    profile.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state) VALUES (?,'D','','queued')",
                profile.scope);
    // This image is known only to a download that hasn't finished. Cleanup has to look at this
    // table as well as local_assets.
    profile.run("INSERT INTO local_download_assets VALUES (?,'D',?,'{}')", profile.scope, download);
    // Three strangers in the directory: a leftover temporary file, which must go, and an unrelated
    // file and a folder that merely ends in .stage, which must stay.
    write(directory / "half.stage", "x");
    write(directory / "notes.txt", "x");
    std::filesystem::create_directory(directory / "folder.stage");

    // Asking for the removal of an image still in use succeeds and removes nothing.
    test::must(assets::remove_unreferenced(profile.connection(), directory, card));
    // The name points at the database beside the directory; it must be ignored and not followed.
    test::must(assets::remove_unreferenced(profile.connection(), directory, "../session.sqlite3"));
    test::must(assets::recover(profile.connection(), directory));
    const auto kept = [&](const std::string& name) { return std::filesystem::exists(directory / name); };
    EXPECT_TRUE(kept(card) && kept(download) && kept("notes.txt") && kept("folder.stage"));
    EXPECT_FALSE(kept(orphan) || kept("half.stage"));
    EXPECT_TRUE(std::filesystem::exists(profile.directory.path() / "session.sqlite3"));
}

TEST(Assets, AStartSetsImagesAsideForTheDatabaseThatMayComeBack) {
    test::Profile profile;
    const std::filesystem::path directory = profile.directory.path() / "assets-v1";
    std::filesystem::create_directory(directory);
    const std::string hash = store::fingerprint("card");
    write(directory / hash, "card");
    const auto age = [](const std::filesystem::path& path, int days) {
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::days(days));
    };
    const auto start = [&] { test::must(assets::recover(profile.connection(), directory, assets::Unused::SetAside)); };
    // The age of the image itself doesn't matter. It is 400 days old, yet the second start below
    // doesn't delete it, because the time counts from when it was set aside.
    age(directory / hash, 400);
    start();
    EXPECT_FALSE(std::filesystem::exists(directory / hash));
    start();
    profile.run("INSERT INTO local_assets VALUES (?,'A',?,'image/png',4)", profile.scope, hash);
    // A row names the image again, so this start brings it back from the unused folder under its
    // old name.
    start();
    EXPECT_EQ(assets::verified_bytes(directory, hash), "card");

    profile.run("DELETE FROM local_assets");
    start();
    // Set aside for 29 days it is kept, for 31 days it is deleted.
    age(directory / "unused" / hash, 29);
    start();
    EXPECT_TRUE(std::filesystem::exists(directory / "unused" / hash));
    age(directory / "unused" / hash, 31);
    start();
    EXPECT_FALSE(std::filesystem::exists(directory / "unused" / hash));
}

TEST(Assets, KeepsImagesWhenADamagedDatabaseCannotTellWhichAreUsed) {
    test::Profile profile;
    const auto directory = profile.directory.path() / "local-library-images";
    std::filesystem::create_directories(directory);
    const std::string hash = store::fingerprint("card");
    write(directory / hash, "card");
    profile.run("INSERT INTO local_assets VALUES (?,'A',?,'image/png',4)", profile.scope, hash);
    // The index by which images are found now is that of an empty table.
    profile.run("PRAGMA writable_schema=ON");
    // The index now points to the pages of another, empty one. The row is still in the table, but
    // a search through the index finds nothing, as if the image were unused.
    profile.run("UPDATE sqlite_schema SET rootpage=(SELECT rootpage FROM sqlite_schema WHERE name="
                "'sqlite_autoindex_local_card_assets_1') WHERE name='local_asset_hash'");
    // RESET also makes SQLite read the schema again; until then the connection would go on using
    // the old root page.
    profile.run("PRAGMA writable_schema=RESET");

    // Recovery has to succeed without trusting the empty answer of the index, and the image stays.
    test::must(assets::recover(profile.connection(), directory));
    EXPECT_TRUE(std::filesystem::exists(directory / hash));
}
