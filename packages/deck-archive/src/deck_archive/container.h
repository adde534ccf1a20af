#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "deck_archive/error.h"

// The ZIP file of a deck archive. It knows nothing of cards: here stand the limits that protect memory and disk.
namespace deck_archive::container {

inline constexpr std::uint64_t max_archive_bytes = 104'857'600;
inline constexpr std::uint64_t max_content_bytes = 157'286'400;
inline constexpr std::uint64_t max_asset_bytes = 5'242'880;
inline constexpr std::size_t max_entries = 2'000;

// Path to content; never holds a directory.
using Files = std::map<std::string, std::string, std::less<>>;

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

Result<Files> read(std::string_view archive);

// Writes into an open, empty file and gives it back, so that the caller can make it durable. After a failure the file
// is closed and holds a part of the archive: write into a staged file.
Result<File> write(const Files& files, File file);

// Whether a path stays inside the folder it is unpacked to, on every system.
bool valid_path(std::string_view path);

}  // namespace deck_archive::container
