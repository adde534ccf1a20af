#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Takes the server's records in: each becomes its entity's shadow, and the library's tables follow it unless local work
// on the entity is on its way.
namespace library::sync {

enum class Source {
    Page,          // what changed since the cursor
    FullSnapshot,  // everything there is
    Download,      // a deck that is being downloaded
    Program,       // the material of a program that is being downloaded
};

// With a cursor the records are the workspace's own from now on, and the next pull goes on from it.
[[nodiscard]] Result<void> apply_projection(sql::Transaction& transaction, std::int64_t scope,
                                            const std::optional<std::string>& cursor, const std::vector<Json>& changes,
                                            Source source);

// Cards may arrive, or come back with their deck, after the selections that list them. A selection just changed here
// waits for its own new record: the one at hand still lists what was taken out.
[[nodiscard]] Result<void> complete_selections(sql::Transaction& transaction, std::int64_t scope);

// Downloads that hold the entity are to be checked against the server again.
[[nodiscard]] Result<void> invalidate_downloads(sql::Transaction& transaction, std::int64_t scope,
                                                std::string_view kind, std::string_view id, std::string_view deck);

}  // namespace library::sync
