#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The report that the learner saves for support: figures about the storage, no content and no identifiers.
namespace diagnostics {

[[nodiscard]] library::Result<Json> storage_info(sql::Connection& connection, const std::string& user,
                                                 const std::string& workspace);
[[nodiscard]] library::Result<void> save_report(const std::filesystem::path& target, Json storage);

}  // namespace diagnostics
