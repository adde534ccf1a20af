#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/sync/command.h"
#include "library/workspace.h"

namespace library::sync {

// Settles one conflict as the user chose, if it is still the one that they looked at.
[[nodiscard]] Result<void> resolve(const Workspace& workspace, const Resolve& request);

// One choice for one listed conflict (see conflicts.h). With "both", `copy_id` becomes the local version's card.
[[nodiscard]] Result<void> settle(sql::Transaction& transaction, std::int64_t scope, const Json& item,
                                  std::string_view choice, const std::optional<std::string>& copy_id = {});

// Puts a card's payload into a deck as a new card, and answers the sequence of its creation.
[[nodiscard]] Result<std::int64_t> copy_card(sql::Transaction& transaction, std::int64_t scope,
                                             const std::string& copy_id, const std::string& deck, const Json& local,
                                             std::string_view title);

}  // namespace library::sync
