#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "library/review.h"

// What the files of this folder share.
namespace library::review {

using Items = std::vector<Json>;

// Statistics take what they can get; a queue refuses to start on missing or outdated review data.
enum class Purpose { Queue, Statistics };

// Every item that the scheduler may present, or only the one with the given id.
[[nodiscard]] Result<Items> select(sql::Connection& connection, std::int64_t scope, const Query& query,
                                   const std::optional<std::string>& item, Purpose purpose);
// Adds the review history and the answers given on this device. A whole library's answers go to the interface as
// written text; only who looks into them needs them parsed.
enum class Form { Written, Parsed };
[[nodiscard]] Result<void> enrich(sql::Connection& connection, std::int64_t scope, Items& items, Form form);

[[nodiscard]] Result<std::optional<std::string>> session(sql::Connection& connection, std::int64_t scope,
                                                         const std::string& key);
// The receipt of an answer already recorded under this operation id.
[[nodiscard]] Result<std::optional<Json>> saved(sql::Connection& connection, std::int64_t scope, const Query& query,
                                                const std::string& operation);

[[nodiscard]] Result<Json> commit(sql::Connection& connection, std::int64_t scope, const Context& context,
                                  const Commit& answer);

// Stands in for the revision of a recall item whose card the server hasn't numbered yet.
std::string signed_recall_revision(const Json& item);

}  // namespace library::review
