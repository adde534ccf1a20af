#pragma once

#include <functional>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The card editor's unsaved text. `id` is the deck of a card being created, or the card being edited.
// None of these opens a transaction: saving a card drops its draft in its own.
namespace store {

[[nodiscard]] library::Result<void> save_draft(sql::Connection& connection, const std::string& user,
                                               const std::string& workspace, const std::string& id, bool creating,
                                               const Json& document);
[[nodiscard]] library::Result<Json> read_draft(sql::Connection& connection, const std::string& user,
                                               const std::string& workspace, const std::string& id, bool creating);
[[nodiscard]] library::Result<void> discard_draft(sql::Connection& connection, const std::string& user,
                                                  const std::string& workspace, const std::string& id, bool creating);
// Changes the unsaved text of a card, if there is any.
[[nodiscard]] library::Result<void> change_draft(sql::Connection& connection, const std::string& user,
                                                 const std::string& workspace, const std::string& card,
                                                 const std::function<void(Json& draft)>& change);

}  // namespace store
