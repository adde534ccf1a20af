#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// What the interface asks the card search for. Without words it lists all cards, newest first.
struct SearchRequest {
    std::string query;
    std::optional<std::string> deck;
    std::optional<std::string> tag;  // in its normal form
    std::optional<std::string> exclude;
    std::optional<bool> picker;  // prefer matching titles
};

// Card summaries, best match first, in written form.
[[nodiscard]] Result<Json> search_cards(sql::Connection& connection, std::int64_t scope, const SearchRequest& request);

namespace search {

// Of the words stored in the index. Raise it when terms() changes: every workspace is then indexed anew.
inline constexpr int version = 1;

// The words of a text in the form in which they are stored and searched.
std::vector<std::string> terms(std::string_view text);
std::string prepare(std::string_view text);
std::string plain_html(std::string_view html);

// The full-text expression for a trimmed query: none when it holds no words.
Result<std::optional<std::string>> query(std::string_view text);

// Indexes one card. Part of every write of a card, inside its transaction.
[[nodiscard]] Result<void> update(sql::Connection& connection, std::int64_t rowid, const Json& bundle);

// Both open a transaction of their own.
[[nodiscard]] Result<void> rebuild(sql::Connection& connection, std::int64_t scope);
[[nodiscard]] Result<void> rebuild_if_needed(sql::Connection& connection, std::int64_t scope);

}  // namespace search
}  // namespace library
