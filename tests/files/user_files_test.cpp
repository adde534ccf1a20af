/*
 * Tests the rules for files the user picks: where an export may go, how it is named, and which
 * archives and dropped images are read. The fixture puts a data directory and a home directory
 * side by side under one temporary root, as most rules turn on whether a path leads into the data
 * directory. The tests use real files, links and a pipe.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "files/user_files.h"

namespace {

namespace fs = std::filesystem;
using library::LibraryError;

class Files : public testing::Test {
protected:
    Files() {
        fs::create_directories(data);
        fs::create_directories(home);
    }
    ~Files() override { fs::remove_all(root); }

    // Writes the beginning and fills up with x to the given size, which must not be less than the
    // beginning's length, or the unsigned difference wraps around. Returns the path so that calls
    // can stand inside other calls.
    fs::path write(const fs::path& path, std::size_t size, const std::string& beginning = "") const {
        std::ofstream(path, std::ios::binary) << beginning << std::string(size - beginning.size(), 'x');
        return path;
    }

    fs::path root = fs::temp_directory_path() / ("sorvela-files-" + std::to_string(getpid()));
    // Built from root, which therefore has to be declared first.
    fs::path data = root / "data", home = root / "home";
};

TEST_F(Files, NothingIsWrittenIntoTheDataDirectoryThroughALink) {
    fs::create_directory_symlink(data, home / "link");
    // The expected folder is made canonical as well, since the temporary directory may itself lie
    // behind a link.
    EXPECT_EQ(files::external_destination(home / "a.sorvela", data), fs::canonical(home) / "a.sorvela");
    EXPECT_EQ(files::external_destination(home / "link" / "a", data).error(),
              LibraryError::invalid("Выберите файл вне каталога данных приложения."));
    // A neighbour whose name begins alike is outside.
    fs::create_directories(root / "data2");
    EXPECT_TRUE(files::external_destination(root / "data2" / "a", data));
}

TEST_F(Files, ADeckArchiveIsNamedAsOneWithoutReplacingAnother) {
    // The ".5" is part of the name, not an extension to replace.
    EXPECT_EQ(files::named_as_deck_archive(home / "Урок 1.5"), home / "Урок 1.5.sorvela");
    const auto archive = write(home / "Химия.sorvela", 1);
    EXPECT_EQ(files::named_as_deck_archive(archive), archive);
    // "Химия.sorvela" exists by now, so the completed name gets a number; the path that already
    // had the extension was kept as it is.
    EXPECT_EQ(files::named_as_deck_archive(home / "Химия"), home / "Химия (2).sorvela");
}

TEST_F(Files, ReadsOnlyPlainDeckArchivesOfAllowedSize) {
    const auto archive = write(home / "Испанский.sorvela", 5);
    const auto read = files::read_deck_archive(archive, data);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->name, "Испанский.sorvela");
    EXPECT_EQ(read->bytes, "xxxxx");

    // Points to an archive that was just read without trouble, so the refusal is due to the link.
    fs::create_symlink(archive, home / "link.sorvela");
    // Opening a pipe for plain reading blocks until somebody writes, so a missing check would hang
    // the test.
    mkfifo((home / "pipe.sorvela").c_str(), 0600);
    write(home / "long.sorvela", 0);
    // One byte over 100 MiB, set as a length without writing the content.
    fs::resize_file(home / "long.sorvela", 104'857'601);
    // "\xff.sorvela" is never created, yet it gives another error than the missing "gone.sorvela":
    // a name that isn't valid UTF-8 is refused before the file is looked for.
    const std::pair<fs::path, LibraryError> refused[] = {
        {write(home / "a.SORVELA", 1), LibraryError::invalid("Выберите файл колоды .sorvela.")},
        {write(data / "a.sorvela", 1), LibraryError::FileAccess},
        {home / "link.sorvela", LibraryError::FileAccess},
        {home / "pipe.sorvela", LibraryError::FileAccess},
        {home / "\xff.sorvela", LibraryError::FileAccess},
        {home / "gone.sorvela", LibraryError::invalid("Файл не найден. Возможно, он перемещён или удалён.")},
        {home / "long.sorvela", LibraryError::invalid("Архив превышает допустимый размер.")},
    };
    for (const auto& [path, error] : refused) EXPECT_EQ(files::read_deck_archive(path, data).error(), error) << path;
}

// The first bytes decide, not the extension. An unsupported kind is no error: the image comes back
// with an empty type and no bytes, so the others dropped with it can still be used.
TEST_F(Files, ADroppedImageIsWhatItsBytesSay) {
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"photo.jpg", "RIFF....WEBP", "image/webp"},
        {"photo", "\x89PNG\r\n\x1a\n", "image/png"},
        {"moving.png", "GIF87a", ""},
        {"bitmap.png", "BM", ""},
        {"sound.webp", "RIFF....WAVE", ""},
        {"empty.jpg", "", ""},
    };
    for (const auto& [name, bytes, type] : cases) {
        const auto images = files::read_images({write(home / name, bytes.size(), bytes)}, data);
        ASSERT_TRUE(images) << name;
        EXPECT_EQ(images->front().mime, type) << name;
        EXPECT_EQ(images->front().bytes, *type ? bytes : "") << name;
    }
}

// Exactly 5,000,000 bytes are allowed. The GIF is larger but causes no error, because its kind
// already rules it out.
TEST_F(Files, ReadsDroppedImagesWithinTheLimits) {
    const auto largest = write(home / "b.JPG", 5'000'000, "\xff\xd8\xff");
    const auto images = files::read_images({largest, write(home / "c.gif", 6'000'000, "GIF89a")}, data);
    ASSERT_TRUE(images);
    EXPECT_EQ((*images)[0].mime, "image/jpeg");
    EXPECT_EQ((*images)[0].bytes.size(), 5'000'000u);
    EXPECT_EQ((*images)[1].mime + (*images)[1].bytes, "");

    const auto message = [&](std::vector<fs::path> paths) {
        return std::string(files::read_images(paths, data).error().presentation().message);
    };
    EXPECT_EQ(message({write(home / "d.jpg", 5'000'001, "\xff\xd8\xff")}), "Размер изображения превышает 5 МБ.");
    // Each image is within its own limit, but six make 30,000,000 bytes.
    EXPECT_EQ(message(std::vector(6, largest)), "Размер выбранных изображений превышает 25 МБ.");
    // Eleven would also exceed the total size, so this message shows that the number is checked
    // first.
    EXPECT_EQ(message(std::vector(11, largest)), "За один раз можно добавить до 10 изображений.");
    EXPECT_EQ(files::read_images({write(data / "e.png", 1)}, data).error(), LibraryError::FileAccess);
}

}  // namespace
