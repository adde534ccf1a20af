#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The decks that the account sees on the server, as it last listed them, and which of them the user wants here.
namespace library::catalog {

// The whole list, and the ids of those that may be downloaded. New ones are queued for download. False: nothing is new.
[[nodiscard]] Result<Json> replace(sql::Connection& connection, std::int64_t scope, std::vector<Json> decks,
                                   const std::vector<std::string>& downloadable);
// The server refused these decks, at a position among its changes of access. True when that was news.
[[nodiscard]] Result<Json> deny(sql::Connection& connection, std::int64_t scope, const std::vector<std::string>& ids,
                                std::int64_t position);
[[nodiscard]] Result<void> set_offline(sql::Connection& connection, std::int64_t scope, const std::string& deck,
                                       bool keep);

// All decks that the server may be asked about.
[[nodiscard]] Result<Json> known(sql::Connection& connection, std::int64_t scope);

struct Inventory {
    std::vector<Json> excluded;  // not wanted on this device
    std::vector<Json> expected;  // to be downloaded
    std::vector<Json> pending;   // with drafts or edits that the server has yet to hear of
    std::vector<Json> own;
    std::vector<Json> visible;  // on the server
};
[[nodiscard]] Result<Inventory> inventory(sql::Connection& connection, std::int64_t scope);

}  // namespace library::catalog
