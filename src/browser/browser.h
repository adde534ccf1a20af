#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/json.h"

// The web site, shown in the user's own browser.
namespace browser {

// Which page, with what the page needs: a deck id, a program's slug or what to buy.
struct Page {
    std::string page;
    std::optional<Json> selection;
    std::optional<std::string> deck;
    std::optional<std::string> slug;
};
std::expected<std::string, std::string> address(const Page& page);  // or the message for the user

// Starts the default browser; http and https addresses only. False when there is none.
bool open(const std::string& address);

}  // namespace browser
