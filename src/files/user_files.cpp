#include "files/user_files.h"

#include <fcntl.h>
#include <glib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "files/image_type.h"
#include "files/staged_file.h"

namespace files {

using library::LibraryError;

namespace {

constexpr const char* archive_extension = ".sorvela";
constexpr std::size_t max_archive = 104'857'600;
constexpr std::size_t max_images = 10, max_image = 5'000'000, max_all_images = 25'000'000;

library::Result<std::filesystem::path> resolved(const std::filesystem::path& path) {
    std::error_code error;
    auto answer = std::filesystem::canonical(path, error);
    if (error) return std::unexpected(LibraryError::file(error));
    return answer;
}

bool inside(const std::filesystem::path& path, const std::filesystem::path& directory) {
    return std::mismatch(directory.begin(), directory.end(), path.begin(), path.end()).first == directory.end();
}

// A regular file outside the data directory. O_NONBLOCK: a pipe put in its place must not hang us.
library::Result<Descriptor> open_external(const std::filesystem::path& path,
                                          const std::filesystem::path& data_directory) {
    std::error_code error;
    if (!std::filesystem::exists(path, error) && !error)
        return std::unexpected(LibraryError::invalid("Файл не найден. Возможно, он перемещён или удалён."));
    TRY_LET(const auto folder, resolved(path.has_parent_path() ? path.parent_path() : "."));
    TRY_LET(const auto data, resolved(data_directory));
    if (inside(folder, data)) return std::unexpected(LibraryError::FileAccess);
    Descriptor file = Descriptor::open(folder / path.filename(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    if (!file || fstat(file.number(), &status) != 0 || !S_ISREG(status.st_mode))
        return std::unexpected(LibraryError::FileAccess);
    return file;
}

// The whole file; one that is longer than the limit, or grows past it meanwhile, is refused with the message.
library::Result<std::string> read_whole(const Descriptor& file, std::size_t limit, const char* too_long) {
    struct stat status;
    if (fstat(file.number(), &status) != 0) return std::unexpected(LibraryError::file(errno));
    if (static_cast<std::size_t>(status.st_size) > limit) return std::unexpected(LibraryError::invalid(too_long));
    std::string bytes(static_cast<std::size_t>(status.st_size) + 1, '\0');
    std::size_t size = 0;
    for (;;) {
        if (size == bytes.size()) bytes.resize(std::min(bytes.size() * 2, limit + 1));
        const ssize_t count = read(file.number(), bytes.data() + size, bytes.size() - size);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::unexpected(LibraryError::file(errno));
        if (count == 0) break;
        size += static_cast<std::size_t>(count);
        if (size > limit) return std::unexpected(LibraryError::invalid(too_long));
    }
    bytes.resize(size);
    return bytes;
}

// Not by its name: pictures saved from the web often have the extension of another format, or none.
library::Result<std::string> type_of_image(const Descriptor& file) {
    std::string head(image_signature_size, '\0');
    const ssize_t count = pread(file.number(), head.data(), head.size(), 0);
    if (count < 0) return std::unexpected(LibraryError::file(errno));
    head.resize(static_cast<std::size_t>(count));
    const std::string_view type = image_type(head);
    // The editor takes no GIF, and a large one mustn't fail the pictures that were dropped with it.
    return std::string(type == "image/gif" ? "" : type);
}

std::string lossy_utf8(const std::string& bytes) {
    char* text = g_utf8_make_valid(bytes.data(), static_cast<gssize>(bytes.size()));
    std::string answer = text;
    g_free(text);
    return answer;
}

}  // namespace

library::Result<std::filesystem::path> external_destination(const std::filesystem::path& chosen,
                                                            const std::filesystem::path& data_directory) {
    if (!chosen.has_parent_path() || !chosen.has_filename() || chosen.filename() == ".." || chosen.filename() == ".")
        return std::unexpected(LibraryError::Storage);
    TRY_LET(const auto folder, resolved(chosen.parent_path()));
    TRY_LET(const auto data, resolved(data_directory));
    if (inside(folder, data))
        return std::unexpected(LibraryError::invalid("Выберите файл вне каталога данных приложения."));
    return folder / chosen.filename();
}

std::filesystem::path named_as_deck_archive(const std::filesystem::path& chosen) {
    if (chosen.extension() == archive_extension) return chosen;
    std::filesystem::path named = chosen;
    named += archive_extension;
    // The dialog has asked about replacing the file with the typed name, not this one.
    std::error_code error;
    for (int number = 2; std::filesystem::exists(std::filesystem::symlink_status(named, error)); ++number) {
        named = chosen;
        named += " (" + std::to_string(number) + ")" + archive_extension;
    }
    return named;
}

library::Result<DeckArchive> read_deck_archive(const std::filesystem::path& path,
                                               const std::filesystem::path& data_directory) {
    const std::string name = path.filename().string();
    if (name.empty() || !g_utf8_validate(name.data(), static_cast<gssize>(name.size()), nullptr))
        return std::unexpected(LibraryError::FileAccess);
    if (path.extension() != archive_extension)
        return std::unexpected(LibraryError::invalid("Выберите файл колоды .sorvela."));
    TRY_LET(const Descriptor file, open_external(path, data_directory));
    TRY_LET(std::string bytes, read_whole(file, max_archive, "Архив превышает допустимый размер."));
    return DeckArchive{name, std::move(bytes)};
}

library::Result<std::vector<Image>> read_images(const std::vector<std::filesystem::path>& paths,
                                                const std::filesystem::path& data_directory) {
    if (paths.size() > max_images)
        return std::unexpected(LibraryError::invalid("За один раз можно добавить до 10 изображений."));
    std::vector<Image> images;
    std::size_t total = 0;
    for (const auto& path : paths) {
        if (!path.has_filename()) return std::unexpected(LibraryError::FileAccess);
        TRY_LET(const Descriptor file, open_external(path, data_directory));
        TRY_LET(std::string type, type_of_image(file));
        Image image{lossy_utf8(path.filename().string()), std::move(type), ""};
        if (!image.mime.empty()) {
            TRY_LET(image.bytes, read_whole(file, max_image, "Размер изображения превышает 5 МБ."));
            total += image.bytes.size();
            if (total > max_all_images)
                return std::unexpected(LibraryError::invalid("Размер выбранных изображений превышает 25 МБ."));
        }
        images.push_back(std::move(image));
    }
    return images;
}

}  // namespace files
