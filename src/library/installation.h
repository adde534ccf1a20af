#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The library of the device itself, used without an account. It has no server, so what a server would add to the
// learner's material is made here.
namespace library::installation {

// Whether a scope is the installation profile's.
[[nodiscard]] Result<bool> owns_scope(sql::Connection& connection, std::int64_t scope);

// The route over all cards that every deck has, though none is stored: its id is the deck's, its items' ids are the
// cards'.
[[nodiscard]] Result<Json> default_route(sql::Connection& connection, std::int64_t scope, const std::string& deck);

// The structure of a stored route as it is learned. A default route ends with the deck's cards that it doesn't list,
// unsectioned, as the server would have it; their items' ids are the cards'.
[[nodiscard]] Result<Json> completed_route(sql::Connection& connection, std::int64_t scope, const std::string& deck,
                                           Json structure);

// Every route of a deck as it is learned, each with its "id" and "structure". One of them is the default route.
[[nodiscard]] Result<std::vector<Json>> deck_routes(sql::Connection& connection, std::int64_t scope,
                                                    const std::string& deck);

// Where to find the built-in introduction deck for a workspace that has no copy of its own.
struct OnboardingSource {
    std::int64_t scope = 0;
    std::string workspace_id;
};
[[nodiscard]] Result<std::optional<OnboardingSource>> onboarding_fallback(sql::Connection& connection,
                                                                          std::int64_t scope);

// What was made on the device before it had an account, and goes into the account at sign-in.
enum class TransferWork { Nothing, Materials, Tests };  // Tests: with or without other work
[[nodiscard]] Result<TransferWork> transfer_work(sql::Connection& connection, const std::string& installation_id);

// Moves that work into the account's workspace, ready to be sent. The built-in deck stays where it is. When this fails,
// or the commit does, the caller drops the transaction and everything is as before.
[[nodiscard]] Result<void> bind_materials(sql::Transaction& transaction, const std::string& installation_id,
                                          const std::string& user_id, const std::string& workspace_id);

}  // namespace library::installation
