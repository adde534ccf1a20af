#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>
#include <utility>

#include "base/library_error.h"

// Files that must survive a crash: bytes are flushed before a name points at them, and a directory is flushed after
// it gained or lost an entry.
namespace files {

// An open file, closed at the end of its scope.
class Descriptor {
public:
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&&) = delete;
    ~Descriptor();

    // `flags` and `mode` as for open(2); errno tells why there is none.
    static Descriptor open(const std::filesystem::path& path, int flags, unsigned mode = 0);
    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }
    // False with errno set.
    bool write_all(std::string_view bytes) const;

private:
    int number_;
};

[[nodiscard]] library::Result<void> sync_file(const std::filesystem::path& file);
[[nodiscard]] library::Result<void> sync_directory(const std::filesystem::path& directory);
// Flushes everything on the directory's file system. For many files it is far quicker than one by one.
[[nodiscard]] library::Result<void> sync_all(const std::filesystem::path& directory);

enum class Flush {
    Now,
    Later,  // sync_all() must follow before anything relies on the file
};

// A new file beside its target that replaces it whole or not at all. Given up without a commit, it is removed.
class StagedFile {
public:
    // Creates it readable by its owner only. Where the file system can, it has no name before the commit: a process
    // killed on the way leaves nothing in the user's folder.
    [[nodiscard]] static library::Result<StagedFile> create(const std::filesystem::path& directory);
    StagedFile(StagedFile&& other) noexcept
        : unnamed_(std::move(other.unnamed_)), path_(std::exchange(other.path_, {})) {}
    StagedFile& operator=(StagedFile&&) = delete;
    ~StagedFile();

    // For opening it; it is no file of its folder yet.
    const std::filesystem::path& path() const { return path_; }
    [[nodiscard]] library::Result<void> write(std::string_view bytes) const;
    [[nodiscard]] library::Result<void> commit(const std::filesystem::path& target, Flush flush = Flush::Now);

private:
    StagedFile(Descriptor unnamed, std::filesystem::path path) : unnamed_(std::move(unnamed)), path_(std::move(path)) {}
    Descriptor unnamed_;  // none: the file has a hidden name
    std::filesystem::path path_;
};

}  // namespace files
