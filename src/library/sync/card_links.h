#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync::card_links {

// Readies the links of a card that is about to be sent, in its payload. False: it has to wait for another card.
[[nodiscard]] Result<bool> prepare(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence,
                                   const std::string& card, Json& payload, bool workspace_card_links);

}  // namespace library::sync::card_links
