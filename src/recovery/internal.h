#pragma once

#include "recovery/recovery.h"

// What taking a copy and putting it back share.
namespace recovery {

inline std::filesystem::path marker(const std::filesystem::path& data, std::string_view name) {
    return data / "migration-recovery-v1" / name;
}

// The copy that a marker ("latest" or "restore-pending") names.
[[nodiscard]] Result<std::filesystem::path> lookup(const std::filesystem::path& data, std::string_view marker_name);
[[nodiscard]] Result<std::filesystem::path> snapshot_directory(const std::filesystem::path& data,
                                                               std::string_view prefix);

enum class Assets {
    Verified,   // intact images only: a damaged one is as good as absent for every reader
    AsTheyAre,  // also damaged images and unfinished writes
};
// Answers the sorted names of the copied files.
[[nodiscard]] Result<std::vector<std::string>> copy_assets(const std::filesystem::path& source_root,
                                                           const std::filesystem::path& target_root, Assets which);
[[nodiscard]] Result<void> copy_durable(const std::filesystem::path& source, const std::filesystem::path& target);
// Copies into an existing file and flushes it.
[[nodiscard]] Result<void> copy_into(const std::filesystem::path& source, const std::filesystem::path& target);
[[nodiscard]] Result<void> sync_file(const std::filesystem::path& path);
[[nodiscard]] Result<void> atomic_write(const std::filesystem::path& path, std::string_view bytes);
[[nodiscard]] Result<void> remove_if_present(const std::filesystem::path& path);

}  // namespace recovery
