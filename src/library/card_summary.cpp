#include "library/card_summary.h"

namespace library {
namespace {

constexpr std::string_view summary_keys[card_summary_columns] = {
    "id",          "cardKey",   "deckId",           "deckTitle",    "lineId",
    "title",       "createdAt", "localRevision",    "downloadOnly", "editorRevision",
    "orientation", "tags",      "recallItemsCount", "quizzesCount", "selectionsCount",
};

Result<void> append_member(std::string& card, std::string_view key, const sql::Statement& row, int column) {
    card.append(column == 0 ? "{\"" : ",\"").append(key).append("\":");
    switch (sqlite3_column_type(row.handle(), column)) {
    case SQLITE_NULL: card += "null"; break;
    case SQLITE_INTEGER: card += std::to_string(sqlite3_column_int64(row.handle(), column)); break;
    case SQLITE_FLOAT: card += double_text(sqlite3_column_double(row.handle(), column)); break;
    default:
        TRY_LET(const std::string_view text, row.view(column));
        if (key == "tags") {
            card += text;  // is JSON already
        } else {
            append_json_string(card, text);
        }
    }
    return {};
}

}  // namespace

Result<std::string> written_card_summary(const sql::Statement& row, std::initializer_list<std::string_view> more_keys) {
    std::string card;
    card.reserve(1000);
    int column = 0;
    for (const std::string_view key : summary_keys) TRY(append_member(card, key, row, column++));
    for (const std::string_view key : more_keys) TRY(append_member(card, key, row, column++));
    card += '}';
    return card;
}

}  // namespace library
