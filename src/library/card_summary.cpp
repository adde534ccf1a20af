/*
 * Turns SQLite rows straight into JSON text, without building a JSON value for each card. One path
 * writes a card as an object with named members; the other gathers many cards as bare lists of
 * values, with the column names and the deck titles kept once beside them. Both share one routine
 * for writing a value, and both depend on the key lists standing in the same order as the selected
 * columns.
 */
#include "library/card_summary.h"

#include <array>

namespace library {
namespace {

// Position is the only link between a name and its value: entry n names column n of CARD_SUMMARY,
// so both must change together.
constexpr std::string_view summary_keys[card_summary_columns] = {
    "id",          "cardKey",   "deckId",           "deckTitle",    "lineId",
    "title",       "createdAt", "localRevision",    "downloadOnly", "editorRevision",
    "orientation", "tags",      "recallItemsCount", "quizzesCount", "selectionsCount",
};

// The same rule holds for the table's own SELECT, whose columns 0 to 13 these names describe;
// deckTitle and lineId are absent because they travel with the deck.
constexpr std::array<std::string_view, 14> table_keys = {
    "id",           "cardKey",        "deckId",      "title", "createdAt",        "localRevision",
    "downloadOnly", "editorRevision", "orientation", "tags",  "recallItemsCount", "quizzesCount",
    "sortOrder",    "archiveMatchId",
};

Result<void> append_value(std::string& card, std::string_view key, const sql::Statement& row, int column) {
    // The type of the stored value decides the form, so SQL conditions, which SQLite gives as
    // integers, come out as 0 or 1 and not as true or false.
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

Result<void> append_member(std::string& card, std::string_view key, const sql::Statement& row, int column) {
    // Column 0 opens the object, so it must be written first; the closing brace is left to
    // written_card_summary.
    card.append(column == 0 ? "{\"" : ",\"").append(key).append("\":");
    return append_value(card, key, row, column);
}

}  // namespace

Result<void> CardTable::add(sql::Connection& connection, std::string_view condition,
                            const std::vector<sql::Value>& values) {
    // The index holds all that is asked of a card, in this order.
    static constexpr std::string_view columns =
        "SELECT c.id,c.card_key,c.deck_id,c.title,c.created_at,c.local_revision,"
        "(d.installer_digest IS NOT NULL OR " CARD_DOWNLOAD_ONLY "),"
        "c.canonical_editor_revision,c.orientation,c.tags,c.recall_items_count,c.quizzes_count,"
        // Only an account has the next two.
        "CASE WHEN EXISTS(SELECT 1 FROM local_server_shadows) THEN"
        " (SELECT json_extract(s.canonical_json,'$.data.sortOrder') FROM local_server_shadows s"
        " WHERE s.scope=c.scope AND s.entity_kind='card' AND s.entity_id=c.id) END,"
        // A copy made from an archive is matched with the card the server already has, until either is edited.
        "CASE WHEN EXISTS(SELECT 1 FROM local_archive_learning_maps) THEN"
        " (SELECT card.value FROM local_archive_learning_maps a"
        " JOIN json_each(a.bindings,'$.cards') card ON card.key=c.id"
        " JOIN json_each(a.bindings,'$.linkCardRevisions') evidence ON evidence.key=c.id"
        " JOIN local_cards target ON target.scope=c.scope AND target.id=card.value"
        " WHERE a.scope=c.scope AND a.deck_id=c.deck_id"
        " AND c.local_revision=json_extract(evidence.value,'$[0]')"
        " AND target.local_revision=json_extract(evidence.value,'$[1]')) END,"
        "d.title,d.line_id"
        " FROM local_decks d CROSS JOIN local_cards c INDEXED BY local_card_list ON d.scope=c.scope AND d.id=c.deck_id "
        "WHERE ";
    // The deck's title and line follow the 14 table columns, so a column added before them moves
    // both numbers.
    constexpr int deck = 2, deck_title = 14, deck_line = 15;
    // The condition is pasted in as SQL text and its values are bound. In SQLite, CROSS JOIN keeps
    // decks as the outer loop, and INDEXED BY makes the query fail if that index can't be used.
    TRY_LET(auto row, connection.query(std::string(columns).append(condition).append(" ORDER BY d.id,c.id"), values));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        // The text lasts across calls, so a second add goes on with a comma after the rows of the
        // first.
        rows_ += rows_.empty() ? "[" : ",[";
        for (int column = 0; column < deck_title; ++column) {
            if (column > 0) rows_ += ',';
            TRY(append_value(rows_, table_keys[column], row, column));
        }
        rows_ += ']';
        TRY_LET(const std::string_view id, row.view(deck));
        if (decks_.contains(id)) continue;
        TRY_LET(std::string title, row.text(deck_title));
        TRY_LET(std::string line, row.text(deck_line));
        decks_.emplace(id, Json::array({std::move(title), std::move(line)}));
    }
}

Json CardTable::json() && {
    Json columns = Json::array();
    for (const std::string_view key : table_keys) columns.push_back(key);
    Json decks = Json::object();
    for (auto& [id, names] : decks_) decks.set(id, std::move(names));
    // The gathered text goes in as it stands; with no cards it is [].
    return Json{
        {"columns", std::move(columns)}, {"decks", std::move(decks)}, {"rows", Json::verbatim("[" + rows_ + "]")}};
}

Result<std::string> written_card_summary(const sql::Statement& row, std::initializer_list<std::string_view> more_keys) {
    std::string card;
    card.reserve(1000);
    int column = 0;
    // The counter runs on through both loops, so the first extra key names column 15.
    for (const std::string_view key : summary_keys) TRY(append_member(card, key, row, column++));
    for (const std::string_view key : more_keys) TRY(append_member(card, key, row, column++));
    card += '}';
    return card;
}

}  // namespace library
