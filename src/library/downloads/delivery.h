#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "library/downloads/command.h"
#include "library/workspace.h"

// From a complete snapshot to material that can be used: its images, its activation, the server's confirmation.
namespace library::downloads {

// The images to fetch, if they fit.
[[nodiscard]] Result<Json> missing_assets(const Workspace& workspace, const std::string& root);
// One of them. It must be what the snapshot announced.
[[nodiscard]] Result<void> write_asset(const Workspace& workspace, const WriteAsset& request);

// Conflict when the snapshot isn't complete or is no longer what the interface asked the server about.
[[nodiscard]] Result<void> activate(const Workspace& workspace, const Activate& request);
// The server says that the material is current: from now on it shows.
[[nodiscard]] Result<void> record_verification(const Workspace& workspace, const RecordVerification& request);
[[nodiscard]] Result<void> complete_cached_thumbnails(const Workspace& workspace, const std::string& root);

// Where synchronisation stands; none before the first.
[[nodiscard]] Result<std::optional<std::string>> sync_boundary(sql::Connection& connection, std::int64_t scope);

}  // namespace library::downloads
