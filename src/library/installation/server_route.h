#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::installation_history {

struct RouteItem {
    std::string route;
    std::string item;
};

// Without an account a deck's default route goes by the ids of the deck and its cards. The server makes one of its own,
// and this is what it calls it. The same goes for the cards that a stored default route doesn't list.
class ServerRoute {
public:
    [[nodiscard]] static Result<ServerRoute> find(sql::Connection& connection, std::int64_t scope,
                                                  const std::string& deck);
    // None: the server hasn't told yet.
    [[nodiscard]] Result<std::optional<RouteItem>> item(const std::string& card) const;

private:
    ServerRoute(sql::Connection& connection, std::int64_t scope, std::string deck)
        : connection_(&connection), scope_(scope), deck_(std::move(deck)) {}

    sql::Connection* connection_;
    std::int64_t scope_;
    std::string deck_;
    std::optional<std::string> id_;
    std::map<std::string, std::string, std::less<>> items_;  // by card
};

}  // namespace library::installation_history
