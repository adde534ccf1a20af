#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What a downloaded program brought onto this device.
namespace library::downloads {

// The ids of the program's decks that can't be used here: not downloaded, or kept online only.
[[nodiscard]] Result<std::vector<Json>> program_unavailable_decks(sql::Connection& connection, std::int64_t scope,
                                                                  const std::string& id);
// The program's document with its decks, cards and routes. Missing when it isn't here to be used.
[[nodiscard]] Result<Json> program_materials(sql::Connection& connection, std::int64_t scope, const std::string& id);
// What the learning statistics need to know of every program: its folder, decks with their tags, and cycles.
[[nodiscard]] Result<std::vector<Json>> program_statistics(sql::Connection& connection, std::int64_t scope);

}  // namespace library::downloads
