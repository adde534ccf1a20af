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

// Free bytes of the file system; none when it does not tell.
std::optional<std::uint64_t> available_bytes(const std::filesystem::path& directory);

// DownloadQuota or NoSpace when `need` more bytes of downloaded material do not fit.
[[nodiscard]] Result<void> check_capacity(const Workspace& workspace, std::uint64_t need);
[[nodiscard]] Result<void> check_capacity(std::uint64_t usage, std::uint64_t need, std::uint64_t quota,
                                          std::optional<std::uint64_t> available);

}  // namespace library::downloads
