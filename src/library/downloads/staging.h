#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// A download arrives as pages of one server snapshot. They are collected as they came until all are there.
namespace library::downloads {

// One page, if it is the next of the snapshot that the first page opened; else Conflict.
[[nodiscard]] Result<void> stage(sql::Connection& connection, std::int64_t scope, const std::string& root,
                                 std::int64_t after, const Json& page);

// Back to the start, for another snapshot.
[[nodiscard]] Result<void> reset_stage(sql::Transaction& transaction, std::int64_t scope, const std::string& root);

// Decks that the user doesn't want on this device.
[[nodiscard]] Result<std::set<std::string>> excluded_decks(sql::Connection& connection, std::int64_t scope);

}  // namespace library::downloads
