#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::downloads {

// The default route {"id", "deckId", "structure"} that came with a deck's download; null when there is none to use.
[[nodiscard]] Result<Json> downloaded_route(sql::Connection& connection, std::int64_t scope, const std::string& deck);

}  // namespace library::downloads
