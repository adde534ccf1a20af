#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "base/library_error.h"
#include "base/sqlite.h"
#include "files/staged_file.h"
#include "library/context.h"

namespace library {

namespace downloads {
class Promised;
}

// What a function of the library works on, for the time of one command. Each area takes it, or only the parts it needs.
struct Workspace {
    sql::Connection& connection;
    std::filesystem::path images;  // shared by all workspaces: see assets.h
    // A row of `local_workspaces`, which tells the tables' rows apart. 0 matches none: a library nobody wrote to reads
    // as empty.
    std::int64_t scope = 0;
    Context context;
    std::shared_ptr<downloads::Promised> promised = {};
    files::Flush image_flush = files::Flush::Now;  // Later: whoever commits flushes the images' folder before
};

// The scope of a workspace, whose row is created if there is none. For writers only.
[[nodiscard]] Result<std::int64_t> ensure_workspace(sql::Connection& connection, const std::string& user_id,
                                                    const std::string& workspace_id);

// Every write raises it by one; the interface compares it to notice changes. 0 without a row.
[[nodiscard]] Result<std::int64_t> workspace_revision(sql::Connection& connection, std::int64_t scope);
[[nodiscard]] Result<void> raise_workspace_revision(sql::Connection& connection, std::int64_t scope);

}  // namespace library
