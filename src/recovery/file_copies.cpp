/*
 * The file operations beneath copies and restores: hashing, copying, replacing and removing, each
 * flushed as far as its callers need. copy_assets builds on copy_durable, which creates the target
 * and lets copy_into fill and flush it. Failures of system calls go through failed(), which turns
 * errno into an Error. Flushing a file doesn't secure its name, so whoever creates files through
 * copy_durable flushes the folder afterwards, once for all of them.
 */
#include <fcntl.h>
#include <sodium.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "files/staged_file.h"
#include "recovery/internal.h"

namespace recovery {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t chunk = 65'536;

// Reads errno, so it must directly follow the call that failed.
std::unexpected<Error> failed() { return std::unexpected(Error::system()); }

// Both ways of copying move the descriptors' own offsets, so either can go on where the other
// stopped. When the kernel copies nothing, by refusal or at the end, read decides: 0 bytes are the
// end, otherwise one chunk is copied by hand and the kernel is asked again.
Result<void> copy_bytes(const files::Descriptor& source, const files::Descriptor& target) {
    std::string buffer(chunk, '\0');
    while (true) {
        // The kernel copies by itself where both files lie on a file system that can.
        const ssize_t moved = ::copy_file_range(source.number(), nullptr, target.number(), nullptr, 1 << 30, 0);
        if (moved > 0) continue;
        const ssize_t read = ::read(source.number(), buffer.data(), buffer.size());
        if (read == 0) return {};
        if (read < 0 && errno == EINTR) continue;
        if (read < 0 || !target.write_all({buffer.data(), static_cast<std::size_t>(read)})) return failed();
    }
}

// The form that hash returns, as images are named by their hash; capital letters don't match.
bool asset_name(std::string_view name) {
    return name.size() == 64 &&
           std::ranges::all_of(name, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

}  // namespace

Error Error::system() { return system(errno); }

Error Error::system(int number) {
    Error error(std::strerror(number));
    error.os_error = number;
    return error;
}

// Reads in chunks, so a large file needs no more memory than a small one.
Result<std::string> hash(const fs::path& file) {
    const files::Descriptor opened = files::Descriptor::open(file, O_RDONLY);
    if (!opened) return failed();
    crypto_hash_sha256_state state;
    crypto_hash_sha256_init(&state);
    std::string buffer(chunk, '\0');
    while (true) {
        const ssize_t read = ::read(opened.number(), buffer.data(), buffer.size());
        if (read < 0 && errno == EINTR) continue;
        if (read < 0) return failed();
        if (read == 0) break;
        crypto_hash_sha256_update(&state, reinterpret_cast<const unsigned char*>(buffer.data()),
                                  static_cast<unsigned long long>(read));
    }
    unsigned char digest[crypto_hash_sha256_BYTES];
    crypto_hash_sha256_final(&state, digest);
    // Two digits for each of the 32 bytes and the closing zero: 65 characters.
    char text[sizeof digest * 2 + 1];
    return std::string(sodium_bin2hex(text, sizeof text, digest, sizeof digest));
}

// The target must exist and be empty: it is neither created nor cut, so bytes beyond the source's
// length would stay.
Result<void> copy_into(const fs::path& source, const fs::path& target) {
    const files::Descriptor to = files::Descriptor::open(target, O_WRONLY);
    if (!to) return failed();
    const files::Descriptor from = files::Descriptor::open(source, O_RDONLY);
    if (!from) return failed();
    TRY(copy_bytes(from, to));
    if (::fsync(to.number()) != 0) return failed();
    return {};
}

Result<void> sync_file(const fs::path& path) {
    const files::Descriptor file = files::Descriptor::open(path, O_RDONLY);
    if (!file || ::fsync(file.number()) != 0) return failed();
    return {};
}

Result<void> copy_durable(const fs::path& source, const fs::path& target) {
    struct stat status;
    // lstat doesn't follow links, so a symbolic link is refused like a folder.
    if (::lstat(source.c_str(), &status) != 0) return failed();
    if (!S_ISREG(status.st_mode)) return std::unexpected("Expected regular file");
    {
        // O_EXCL makes an existing target an error: nothing is overwritten.
        const files::Descriptor created = files::Descriptor::open(target, O_WRONLY | O_CREAT | O_EXCL, 0666);
        if (!created) return failed();
    }
    return copy_into(source, target);
}

// The target folder must not exist yet. A missing source folder is no error: a profile without
// images gives an empty folder and an empty list. Files with other names are passed over.
Result<std::vector<std::string>> copy_assets(const fs::path& source_root, const fs::path& target_root, Assets which) {
    const fs::path source = source_root / "assets-v1";
    const fs::path target = target_root / "assets-v1";
    if (::mkdir(target.c_str(), 0777) != 0) return failed();

    std::vector<std::string> copied;
    std::error_code error;
    fs::directory_iterator entries(source, error);
    if (error && error != std::errc::no_such_file_or_directory) {
        return std::unexpected(Error::system(error.value()));
    }
    while (!error && entries != fs::directory_iterator()) {
        const fs::path path = entries->path();
        const std::string name = path.filename();
        const bool unfinished = which == Assets::AsTheyAre && name.ends_with(".stage");
        if (asset_name(name) || unfinished) {
            TRY(copy_durable(path, target / name));
            bool intact = true;
            if (which == Assets::Verified) {
                // The copy is hashed and not the source, so that an error made while copying shows
                // as well.
                TRY_LET(const std::string copied_hash, hash(target / name));
                intact = copied_hash == name;
            }
            // One damaged picture must not keep the profile from being copied, and so from opening.
            if (intact) {
                copied.push_back(name);
            } else if (::unlink((target / name).c_str()) != 0) {
                return failed();
            }
        }
        entries.increment(error);
        if (error) return std::unexpected(Error::system(error.value()));
    }
    // A folder lists its files in no fixed order.
    std::ranges::sort(copied);
    // Secures the new names, and the removal of damaged copies, in one flush.
    TRY(files::sync_directory(target));
    return copied;
}

Result<void> atomic_write(const fs::path& path, std::string_view bytes) {
    if (!path.has_parent_path()) return std::unexpected("Missing parent");
    // Staged in the target's own folder, because a rename can't cross file systems. Until the
    // commit, path keeps its former content.
    TRY_LET(auto staged, files::StagedFile::create(path.parent_path()));
    TRY(staged.write(bytes));
    TRY(staged.commit(path));
    return {};
}

Result<void> remove_if_present(const fs::path& path) {
    if (::unlink(path.c_str()) != 0) {
        // Already gone is success, so that an interrupted sequence can be repeated from its start.
        if (errno == ENOENT) return {};
        return failed();
    }
    if (!path.has_parent_path()) return std::unexpected("Missing parent");
    // Otherwise a removed marker could be back after a power cut.
    TRY(files::sync_directory(path.parent_path()));
    return {};
}

}  // namespace recovery
