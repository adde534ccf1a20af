#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/library_error.h"

// Files that the user chose, opened with the application or dropped onto it.
namespace files {

// Where to write a chosen file: its folder made canonical, which must lie outside the data directory.
[[nodiscard]] library::Result<std::filesystem::path> external_destination(const std::filesystem::path& chosen,
                                                                          const std::filesystem::path& data_directory);

// Only a file with the right extension opens again, and whoever types a name leaves it out.
[[nodiscard]] std::filesystem::path named_as_deck_archive(const std::filesystem::path& chosen);

struct DeckArchive {
    std::string name;
    std::string bytes;
};
[[nodiscard]] library::Result<DeckArchive> read_deck_archive(const std::filesystem::path& path,
                                                             const std::filesystem::path& data_directory);

struct Image {
    std::string name;
    std::string mime;  // empty, as are the bytes, for a file that is no image of a supported type
    std::string bytes;
};
[[nodiscard]] library::Result<std::vector<Image>> read_images(const std::vector<std::filesystem::path>& paths,
                                                              const std::filesystem::path& data_directory);

}  // namespace files
