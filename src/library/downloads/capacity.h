#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/workspace.h"

// What downloaded material occupies on the device, and whether more fits.
namespace library::downloads {

// Bytes of the scope's downloaded images and thumbnails; a file that several roots share counts once.
[[nodiscard]] Result<std::uint64_t> usage(sql::Connection& connection, const std::filesystem::path& images,
                                          std::int64_t scope);

// The most that usage() can be: what the rows promise. The files take no more, since some aren't here and others are
// shared. A download asks for each of its images, so the sum is kept for as long as the database stays as it is.
class Promised {
public:
    [[nodiscard]] Result<std::uint64_t> bytes(sql::Connection& connection, std::int64_t scope);
    // All changes since there were `before` of them only stored one small image.
    void add(const sql::Connection& connection, std::int64_t before, std::uint64_t bytes);

private:
    std::int64_t scope_ = 0;
    std::int64_t changes_ = -1;  // the database's when the sum was right; -1: never
    std::uint64_t bytes_ = 0;
};

// Free bytes of the file system; none when it does not tell.
std::optional<std::uint64_t> available_bytes(const std::filesystem::path& directory);

// DownloadQuota or NoSpace when `need` more bytes of downloaded material do not fit.
[[nodiscard]] Result<void> check_capacity(const Workspace& workspace, std::uint64_t need);
[[nodiscard]] Result<void> check_capacity(std::uint64_t usage, std::uint64_t need, std::uint64_t quota,
                                          std::optional<std::uint64_t> available);

}  // namespace library::downloads
