#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::downloads {

// What a learning program protects of one of its note cards; null for nothing, and for a card yet to be created.
// Forbidden when the program is not ready or the deck and card are not its notes.
Result<Json> notes_binding(sql::Connection& connection, std::int64_t scope, const std::string& participation_id,
                           const std::string& notes_deck, const std::optional<std::string>& card);

}  // namespace library::downloads
