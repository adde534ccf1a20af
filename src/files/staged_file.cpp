#include "files/staged_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/identifier.h"

namespace files {
namespace {

std::unexpected<library::LibraryError> failed() { return std::unexpected(library::LibraryError::file(errno)); }

std::filesystem::path hidden_name(const std::filesystem::path& directory) {
    return directory / (".sorvela-" + library::new_operation_id() + ".stage");
}

}  // namespace

Descriptor::~Descriptor() {
    if (number_ >= 0) ::close(number_);
}

Descriptor Descriptor::open(const std::filesystem::path& path, int flags, unsigned mode) {
    int number = -1;
    do {
        number = ::open(path.c_str(), flags | O_CLOEXEC, mode);
    } while (number < 0 && errno == EINTR);
    return Descriptor(number);
}

bool Descriptor::write_all(std::string_view bytes) const {
    while (!bytes.empty()) {
        const ssize_t written = ::write(number_, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

library::Result<void> sync_file(const std::filesystem::path& file) {
    const Descriptor opened = Descriptor::open(file, O_RDONLY);
    if (!opened || ::fsync(opened.number()) != 0) return failed();
    return {};
}

library::Result<void> sync_directory(const std::filesystem::path& directory) {
    const Descriptor opened = Descriptor::open(directory, O_RDONLY | O_DIRECTORY);
    // Some network file systems can't flush a directory, and have no need to: the file is in its place all the same.
    if (!opened || (::fsync(opened.number()) != 0 && errno != EINVAL)) return failed();
    return {};
}

library::Result<void> sync_all(const std::filesystem::path& directory) {
    const Descriptor opened = Descriptor::open(directory, O_RDONLY | O_DIRECTORY);
    if (!opened || ::syncfs(opened.number()) != 0) return failed();
    return {};
}

library::Result<StagedFile> StagedFile::create(const std::filesystem::path& directory) {
    Descriptor unnamed = Descriptor::open(directory, O_WRONLY | O_TMPFILE, 0600);
    if (unnamed) {
        std::filesystem::path path = "/proc/self/fd/" + std::to_string(unnamed.number());
        if (::access(path.c_str(), W_OK) == 0) return StagedFile(std::move(unnamed), std::move(path));
    }
    std::filesystem::path path = hidden_name(directory);
    const Descriptor created = Descriptor::open(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (!created) return failed();
    return StagedFile(Descriptor(-1), std::move(path));
}

StagedFile::~StagedFile() {
    if (!path_.empty() && !unnamed_) ::unlink(path_.c_str());
}

library::Result<void> StagedFile::write(std::string_view bytes) const {
    const Descriptor file = Descriptor::open(path_, O_WRONLY | O_TRUNC);
    if (!file || !file.write_all(bytes)) return failed();
    return {};
}

library::Result<void> StagedFile::commit(const std::filesystem::path& target, Flush flush) {
    if (!target.has_parent_path()) return std::unexpected(library::LibraryError::Storage);
    if (flush == Flush::Now) TRY(sync_file(path_));
    if (unnamed_) {
        std::filesystem::path name = hidden_name(target.parent_path());
        if (::linkat(AT_FDCWD, path_.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0) return failed();
        path_ = std::move(name);
        const Descriptor done = std::move(unnamed_);
    }
    if (::rename(path_.c_str(), target.c_str()) != 0) return failed();
    path_.clear();
    return flush == Flush::Now ? sync_directory(target.parent_path()) : library::Result<void>{};
}

}  // namespace files
