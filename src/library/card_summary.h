#pragma once

#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "library/visibility.h"
#include "library/written_list.h"

// One card as lists in the interface know it, over `local_cards c JOIN local_decks d`. The texts are literals, so that
// they join at compile time.
#define CARD_SUMMARY                                                                                                   \
    "c.id,c.card_key,c.deck_id,d.title,d.line_id,c.title,c.created_at,c.local_revision,"                               \
    "(d.installer_digest IS NOT NULL OR " CARD_DOWNLOAD_ONLY "),"                                                      \
    "c.canonical_editor_revision,c.orientation,c.tags,c.recall_items_count,c.quizzes_count,"                           \
    "(SELECT count(*) FROM local_card_refs r WHERE r.scope=c.scope AND r.card_id=c.id)"

#define CARD_SOURCE " FROM local_cards c JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "

namespace library {

inline constexpr int card_summary_columns = 15;

// Writes the columns of CARD_SUMMARY, with which a row begins, as the text of an object; behind them may stand more.
// SQLite's own JSON functions would take most of the time of a long list.
[[nodiscard]] Result<std::string> written_card_summary(const sql::Statement& row,
                                                       std::initializer_list<std::string_view> more_keys = {});

// All cards of a library go to the interface as a table: the names of their members, and what they share with their
// deck, would be most of the text.
class CardTable {
public:
    // The cards `c` that a condition chooses.
    [[nodiscard]] Result<void> add(sql::Connection& connection, std::string_view condition,
                                   const std::vector<sql::Value>& values);
    // {"columns": names, "decks": {id: [title, line]}, "rows": a list for each card}
    Json json() &&;

private:
    std::string rows_;
    std::map<std::string, Json, std::less<>> decks_;
};

// Adds the cards of a statement.
template <typename... Values>
[[nodiscard]] Result<void> add_cards(WrittenList& list, std::initializer_list<std::string_view> more_keys,
                                     sql::Connection& connection, std::string_view sql, const Values&... values) {
    TRY_LET(auto row, connection.query(sql, values...));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(const std::string card, written_card_summary(row, more_keys));
        list.add(card);
    }
}

}  // namespace library
