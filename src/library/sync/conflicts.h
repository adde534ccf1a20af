#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Operations that the server refused or that met a newer version, with what can be done about each. Nothing is written.
namespace library::sync {

enum class Listed { All, WithoutCards };

// [{"operationId", "kind", "id", "localSequence", "base", "local", "server", "reason", "canKeepLocal", "canKeepServer",
// "canKeepBoth"}], in the order of the operations.
[[nodiscard]] Result<Json::Array> conflicts(sql::Connection& connection, std::int64_t scope,
                                            const std::optional<std::string>& card = {}, Listed listed = Listed::All);

// What a card's own window needs, or null.
[[nodiscard]] Result<Json> card_conflict(sql::Connection& connection, std::int64_t scope, const std::string& card,
                                         bool may_create);
// The cards that the user can open to settle them, each with the parts that differ.
[[nodiscard]] Result<Json> card_conflicts(sql::Connection& connection, std::int64_t scope);

// Everything that holds the exchange up: {"cards", "versions", "failures", "learningResultsOnDevice"}.
[[nodiscard]] Result<Json> sync_details(sql::Connection& connection, std::int64_t scope);

}  // namespace library::sync
