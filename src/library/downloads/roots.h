#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/assets.h"

// When a downloaded program may be shown and used, over `local_deck_downloads d`. A root that waits for decks the
// user took back stays usable meanwhile.
#define USABLE_PROGRAM_ROOT                                                                                            \
    "d.root_kind='program' AND d.thumbnails_complete=1"                                                                \
    " AND NOT EXISTS(SELECT 1 FROM local_download_access a WHERE a.scope=d.scope AND a.deck_id=d.deck_id)"             \
    " AND (d.state='ready' OR (d.state IN ('queued','failed','no_space','quota')"                                      \
    " AND EXISTS(SELECT 1 FROM local_program_materials p WHERE p.scope=d.scope AND p.participation_id=d.deck_id"       \
    " AND json_array_length(p.snapshot,'$.localRestoreDeckIds')>0)))"

namespace library::downloads {

// The programs of the library screen: downloaded ones with their material, others with their summary.
[[nodiscard]] Result<std::vector<Json>> library_programs(sql::Connection& connection, std::int64_t scope);

// The images of a download root that are not on this device, but for those that the server can't deliver.
[[nodiscard]] Result<std::vector<Json>> missing_images(sql::Connection& connection, const std::filesystem::path& images,
                                                       std::int64_t scope, const std::string& root,
                                                       assets::Look look = assets::Look::AtBytes);
// Sends downloads with missing or damaged images to repair.
[[nodiscard]] Result<void> check_files(sql::Connection& connection, const std::filesystem::path& images,
                                       assets::Look look);
// The hashes of all images that this check looks at.
[[nodiscard]] Result<std::vector<std::string>> checked_files(sql::Connection& connection);

}  // namespace library::downloads
