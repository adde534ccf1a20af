/*
 * Stores images as files named by the hash of their bytes, reads them back, and deletes those that
 * the database no longer names. An image passes through `prepare`, which writes it before a row
 * exists; the caller then adds the row, and from then on the row keeps the file. Reading hashes
 * the bytes again, so damage shows up as a missing image. Both ways of deleting ask `referenced`
 * first, and `recover` also refuses to delete while the three tables fail their integrity check.
 * It must not run between a `prepare` and the commit of its row, because the new file would look
 * unused.
 */
#include "library/assets.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "base/base64.h"
#include "files/image_type.h"
#include "store/fingerprint.h"

namespace library::assets {

namespace {

constexpr std::size_t max_bytes = 10 * 1024 * 1024;
constexpr auto kept_aside = std::chrono::days(30);
// The length of padded base64 for `max_bytes`, with groups of three bytes rounded up: (10485760 +
// 2) / 3 * 4 = 13981016 characters.
constexpr std::size_t max_text = (max_bytes + 2) / 3 * 4;

Result<std::string> read_file(const std::filesystem::path& path) {
    const auto file = files::Descriptor::open(path, O_RDONLY);
    struct stat status {};
    if (!file || fstat(file.number(), &status) != 0) return std::unexpected(LibraryError::file(errno));
    // The size is taken once, before reading. A file that shrinks meanwhile ends the loop with a
    // zero count, and the final resize cuts off the unread zeros.
    std::string bytes(static_cast<std::size_t>(status.st_size), '\0');
    std::size_t filled = 0;
    while (filled < bytes.size()) {
        const ssize_t count = ::read(file.number(), bytes.data() + filled, bytes.size() - filled);
        // A signal may interrupt the read before it delivers anything; that is no failure, so the
        // same range is asked for again.
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::unexpected(LibraryError::file(errno));
        if (count == 0) break;
        filled += static_cast<std::size_t>(count);
    }
    bytes.resize(filled);
    return bytes;
}

// One bound value serves all three `?1` places. A hash counts as referenced when a single row in
// one of the tables has it, whichever workspace the row belongs to.
Result<bool> referenced(sql::Connection& connection, const std::string& hash) {
    TRY_LET(const auto found,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_assets WHERE bytes_hash=?1"
                                     " UNION ALL SELECT 1 FROM local_download_assets WHERE bytes_hash=?1"
                                     " UNION ALL SELECT 1 FROM local_thumbnails WHERE bytes_hash=?1)",
                                     hash));
    return found == 1;
}

// A damaged table has lost rows, or an index that finds them: every image would look unused.
bool references_readable(sql::Connection& connection) {
    for (const char* check :
         {"PRAGMA integrity_check('local_assets')", "PRAGMA integrity_check('local_download_assets')",
          "PRAGMA integrity_check('local_thumbnails')"}) {
        // A query that fails counts as damage too, so doubt leads to keeping the files.
        const auto answer = connection.first_text(check);
        if (!answer || *answer != "ok") return false;
    }
    return true;
}

// Images that were set aside: back among the others, gone for good, or left for another day.
Result<void> look_through(sql::Connection& connection, const std::filesystem::path& directory,
                          const std::filesystem::path& aside, std::optional<bool>& readable) {
    namespace fs = std::filesystem;
    std::error_code error;
    // Without an `unused` directory the iterator starts at its end with `error` set, and the
    // function succeeds with nothing done.
    for (fs::directory_iterator entry(aside, error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        std::error_code failure;
        // `symlink_status` does not follow links, so a link with a well-formed name is passed
        // over.
        if (!is_hash(name) || !fs::is_regular_file(entry->symlink_status(failure))) continue;
        TRY_LET(const bool wanted, referenced(connection, name));
        if (wanted) {
            // The file returns to the name that `read` and `verified` look for, so the row works
            // again with no change to the database.
            fs::rename(entry->path(), directory / name, failure);
        } else if (fs::file_time_type::clock::now() - entry->last_write_time(failure) > kept_aside && !failure) {
            // The integrity check is costly, so it waits for the first file due for deletion. The
            // answer stays in the caller's `readable` and serves the rest of the recovery.
            if (!readable) readable = references_readable(connection);
            if (*readable) fs::remove(entry->path(), failure);
        }
        if (failure) return std::unexpected(LibraryError::file(failure));
    }
    return {};
}

}  // namespace

bool is_hash(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

Result<File> prepare(const std::filesystem::path& directory, std::string_view mime_type, std::string_view base64_text,
                     files::Flush flush) {
    // Refuses oversized text before decoding spends memory on it.
    if (base64_text.size() > max_text) {
        return std::unexpected(LibraryError::invalid("Размер изображения превышает 10 МБ."));
    }
    const auto bytes = base64::decode(base64_text);
    if (!bytes) return std::unexpected(LibraryError::invalid("Повреждённое изображение."));
    // The declared type must equal the one found in the bytes. The size is checked again because
    // the text limit is slightly loose: 13981016 characters without padding decode to 10485762
    // bytes, two over the limit.
    if (mime_type.empty() || mime_type != files::image_type(*bytes) || bytes->size() > max_bytes) {
        return std::unexpected(LibraryError::invalid("Выберите изображение PNG, JPEG, GIF или WebP до 10 МБ."));
    }

    File file{store::fingerprint(*bytes), bytes->size()};
    const std::filesystem::path path = directory / file.hash;
    std::error_code ignored;
    // The same image may already be stored under this hash. Its bytes are compared instead of
    // trusting the name, so a damaged file is replaced and an intact one is reused.
    if (std::filesystem::is_regular_file(path, ignored)) {
        TRY_LET(const std::string stored, read_file(path));
        if (stored == *bytes) {
            // It may be a download's, which flushes its images only when it has them all.
            if (flush == files::Flush::Now) {
                // The contents are synced before the directory, so that both the bytes and the
                // name are on the disk when the caller records the hash.
                TRY(files::sync_file(path));
                TRY(files::sync_directory(directory));
            }
            return file;
        }  // else it is damaged and written anew
    }
    TRY_LET(auto staged, files::StagedFile::create(directory));
    TRY(staged.write(*bytes));
    // Reads the staged file back before it takes its final name, so a bad write never appears
    // under the hash.
    TRY_LET(const std::string written, read_file(staged.path()));
    if (written != *bytes) return std::unexpected(LibraryError::Storage);
    TRY(staged.commit(path, flush));
    return file;
}

std::optional<std::string> verified_bytes(const std::filesystem::path& directory, std::string_view hash) {
    // Checked before the path is built: 64 hexadecimal digits cannot hold a separator or dots that
    // lead out of the directory.
    if (!is_hash(hash)) return std::nullopt;
    auto bytes = read_file(directory / hash);
    // The comparison is case-sensitive, although `is_hash` takes both cases: a hash spelled in
    // another case than `fingerprint` uses reads as none.
    if (!bytes || store::fingerprint(*bytes) != hash) return std::nullopt;
    return std::move(*bytes);
}

bool verified(const std::filesystem::path& directory, std::string_view hash, std::uint64_t byte_count, Look look) {
    if (look == Look::AtSize) {
        std::error_code error;
        // On failure `file_size` returns the largest value of its type, not zero, so `error` has
        // to be checked as well.
        return is_hash(hash) && std::filesystem::file_size(directory / hash, error) == byte_count && !error;
    }
    const auto bytes = verified_bytes(directory, hash);
    return bytes && bytes->size() == byte_count;
}

std::optional<std::string> read(const std::filesystem::path& directory, std::string_view hash,
                                std::string_view mime_type) {
    const auto bytes = verified_bytes(directory, hash);
    if (!bytes) return std::nullopt;
    // The type goes into the URL as given; it is not derived from the bytes here.
    return "data:" + std::string(mime_type) + ";base64," + base64::encode(*bytes);
}

// Call it after the row is deleted: a remaining reference, even from another workspace, keeps the
// file and still counts as success. So does a file that is already gone.
Result<void> remove_unreferenced(sql::Connection& connection, const std::filesystem::path& directory,
                                 const std::string& hash) {
    TRY_LET(const bool kept, referenced(connection, hash));
    // A hash may come from outside: only a well-formed one names a file.
    if (kept || !is_hash(hash)) return {};
    std::error_code error;
    if (std::filesystem::is_regular_file(std::filesystem::symlink_status(directory / hash, error))) {
        std::filesystem::remove(directory / hash, error);
        if (error) return std::unexpected(LibraryError::file(error));
    }
    return {};
}

Result<void> recover(sql::Connection& connection, const std::filesystem::path& directory, Unused unused) {
    namespace fs = std::filesystem;
    const fs::path aside = directory / "unused";
    std::error_code error;
    std::optional<bool> readable;
    // Runs before the main pass, so images brought back are then seen there as referenced and
    // stay.
    if (unused == Unused::SetAside) TRY(look_through(connection, directory, aside, readable));
    fs::directory_iterator entry(directory, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        const bool interrupted = name.ends_with(".stage");
        // Other names are left alone, among them the `unused` directory itself.
        if (!interrupted && !is_hash(name)) continue;
        std::error_code unknown;
        if (!fs::is_regular_file(entry->symlink_status(unknown))) continue;
        TRY_LET(const bool kept, referenced(connection, name));
        if (kept) continue;
        if (!readable) readable = references_readable(connection);
        // Reached before this pass has deleted or moved anything, since the check comes at the
        // first unreferenced file. Recovery still succeeds, leaving the files for a later run.
        if (!*readable) return {};
        std::error_code failure;
        // An unfinished write is of no use to an older or newer database, so it is removed in both
        // modes.
        if (interrupted || unused == Unused::Remove) {
            fs::remove(entry->path(), failure);
        } else {
            fs::create_directory(aside, failure);
            // From now on: the file itself may be years old.
            if (!failure) fs::last_write_time(entry->path(), fs::file_time_type::clock::now(), failure);
            // Moved only after its time is reset. In the other order, a stop in between could
            // leave a years-old file in `unused`, and the next run would delete it as past its 30
            // days.
            if (!failure) fs::rename(entry->path(), aside / name, failure);
        }
        if (failure) return std::unexpected(LibraryError::file(failure));
    }
    // Here, unlike in `look_through`, a directory that cannot be opened or walked is an error.
    if (error) return std::unexpected(LibraryError::file(error));
    return {};
}

}  // namespace library::assets
