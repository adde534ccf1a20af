#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/library_error.h"
#include "base/sqlite.h"
#include "files/staged_file.h"

// Image files, shared by all workspaces: each is named by the SHA-256 of its bytes, and kept while a row of
// `local_assets`, `local_download_assets` or `local_thumbnails` names that hash.
namespace library::assets {

struct File {
    std::string hash;
    std::uint64_t byte_count = 0;
};

// The name of a file: a SHA-256 in hexadecimal.
bool is_hash(std::string_view text);

// Checks an image and makes sure that its file is on the disk for good. The caller then records the reference in its
// own transaction: if that fails, the next recovery removes the file.
[[nodiscard]] Result<File> prepare(const std::filesystem::path& directory, std::string_view mime_type,
                                   std::string_view base64_text, files::Flush flush = files::Flush::Now);

// A missing or damaged file reads as none.
std::optional<std::string> verified_bytes(const std::filesystem::path& directory, std::string_view hash);
// How well a file is looked at. Its size shows at once whether it is there and whole; only reading it, whether it is
// damaged, and of many files that takes seconds.
enum class Look { AtSize, AtBytes };
bool verified(const std::filesystem::path& directory, std::string_view hash, std::uint64_t byte_count,
              Look look = Look::AtBytes);
// As a data URL.
std::optional<std::string> read(const std::filesystem::path& directory, std::string_view hash,
                                std::string_view mime_type);

[[nodiscard]] Result<void> remove_unreferenced(sql::Connection& connection, const std::filesystem::path& directory,
                                               const std::string& hash);
enum class Unused {
    Remove,
    // For the start: the database may be an older one than the images, and the right one may come back within days.
    SetAside,
};
// Clears away every unreferenced file and what interrupted writes left behind. With SetAside, images that a row names
// again are brought back, and only those that nobody has missed for 30 days are removed.
[[nodiscard]] Result<void> recover(sql::Connection& connection, const std::filesystem::path& directory,
                                   Unused unused = Unused::Remove);

}  // namespace library::assets
