/*
 * Finds the questions that may be reviewed now and writes each as an item's text. `reviewed_decks`
 * picks the decks with usable review data, `reviewed_cards` loads their cards into a map, and
 * `deck_records` matches the server's review states against that map, leaving out those that no
 * longer fit the card. `is_released` then decides whether a question may be shown yet, and
 * `Record::item` writes it out. The records are views into the `Pages` that travel with them in
 * `Records`, so a record must not outlive the `Records` it came from.
 */
#include <algorithm>
#include <array>
#include <tuple>
#include <unordered_map>

#include "base/json_parts.h"
#include "library/learning/internal.h"
#include "library/review/internal.h"
#include "library/sync/records.h"
#include "library/visibility.h"

// What an account reviews. A library has tens of thousands of records, and the database would take longer to put them
// together than to find them.
namespace library::review {
namespace {

// Since when a card's questions may be reviewed that the server hasn't released yet: its opening in study here.
Result<std::optional<std::int64_t>> opened_here(sql::Connection& connection, std::int64_t scope,
                                                std::string_view card) {
    // An opening is found by matching the time noted in the run's item with the time in the
    // operation that reported it. Operations without a status from the server count as well as
    // applied ones, others don't. An applied one is preferred, and among equals the newest.
    static const std::string statement =
        "SELECT o.sequence FROM local_learning_study_work w,json_each(w.run,'$.items') opened "
        "JOIN local_outbox o ON o.scope=w.scope AND o.entity_kind='study_run' AND o.entity_id=w.id "
        "AND json_extract(o.payload,'$.at')=json_extract(opened.value,'$.openedAt') "
        "WHERE w.scope=?1 AND json_extract(opened.value,'$.cardId')=?2 AND w.deck_id IN (" +
        learning::learning_decks +
        ") AND o.sync_retired=0 AND coalesce(json_extract(o.sync_receipt,'$.status'),'') IN ('','applied') "
        "ORDER BY coalesce(json_extract(o.sync_receipt,'$.status'),'')='applied' DESC,o.sequence DESC LIMIT 1";
    TRY_LET(auto sequence, connection.first_integer(statement, scope, card));
    return sequence;
}

// The question with this id, as the card has it; empty when there is none.
std::string_view find_recall(std::string_view recalls, std::string_view id) {
    for (JsonParts recall(recalls); recall.next();) {
        const auto [server_id, own_id] = written_members(recall.value(), {"serverId", "id"});
        // A question that the server has numbered goes by that id, and its own id is then not
        // compared; without a server id its own one counts.
        if (unquoted(server_id == "null" ? own_id : server_id) == id) return recall.value();
    }
    return {};
}

// What a deck's records may name: its cards as they are here, unless the server has still to hear of them.
struct Card {
    // All of these are views into the `Pages` given to `reviewed_cards`, not into the database
    // row. The revision is kept as text, to be compared with the one written in a record.
    std::string_view revision, id, title, deck_title, recalls;
    std::int64_t position = 0;  // of the deck's records
};
using Cards = std::unordered_map<std::string, Card>;

std::string card_key(std::string_view deck, std::string_view card) {
    // The line break keeps deck "ab" with card "c" apart from deck "a" with card "bc".
    return std::string(deck).append("\n").append(card);
}

// A deck's cards come from two places: its own download, or the finished download of a program
// that contains the deck. A program's download holds the cards of all its decks, so there a card
// must also belong to the deck or be referred to by it. The optional card and route narrow this
// down; a route's cards may stand in or outside its sections. Left out are cards without a
// revision from the server, inaccessible ones and those with unsettled changes made here. The deck
// title is that of the deck owning the card, which may be another than the one reviewed.
Result<Cards> reviewed_cards(sql::Connection& connection, std::int64_t scope, const std::string& decks,
                             const std::optional<std::string>& card, const std::optional<std::string>& route,
                             Pages& texts) {
    // CROSS keeps SQLite from beginning with the cards.
    TRY_LET(
        auto row,
        connection.query(
            "SELECT cov.deck_id,c.id,CAST(c.canonical_editor_revision AS TEXT),c.title,own.title,"
            "coalesce(c.recall_items,'[]'),cov.position "
            "FROM (SELECT m.deck_id,m.entity_id AS card FROM json_each(?2) deck CROSS JOIN local_download_members m "
            "ON m.scope=?1 AND m.deck_id=deck.value AND m.kind='card' "
            "UNION ALL SELECT d.entity_id,m.entity_id FROM json_each(?2) deck CROSS JOIN local_download_members d "
            "ON d.scope=?1 AND d.kind='deck' AND d.entity_id=deck.value "
            "JOIN local_deck_downloads p ON p.scope=d.scope AND p.deck_id=d.deck_id "
            "CROSS JOIN local_download_members m ON m.scope=d.scope AND m.deck_id=d.deck_id AND m.kind='card' "
            "WHERE json_extract(d.learning,'$.programDeck')=1 "
            "AND p.root_kind='program' AND p.state='ready' AND p.thumbnails_complete=1 "
            "AND (EXISTS(SELECT 1 FROM local_cards c "
            "WHERE c.scope=d.scope AND c.id=m.entity_id AND c.deck_id=d.entity_id) "
            "OR EXISTS(SELECT 1 FROM local_card_refs f "
            "WHERE f.scope=d.scope AND f.deck_id=d.entity_id AND f.card_id=m.entity_id))) member "
            "CROSS JOIN local_learning_read_coverage cov ON cov.scope=?1 AND cov.deck_id=member.deck_id "
            "CROSS JOIN local_cards c ON c.scope=?1 AND c.id=member.card "
            "CROSS JOIN local_decks own ON own.scope=c.scope AND own.id=c.deck_id "
            "WHERE (?3 IS NULL OR member.card=?3) "
            "AND (?4 IS NULL OR EXISTS(SELECT 1 FROM local_routes route WHERE route.scope=?1 AND route.id=?4 AND ("
            "EXISTS(SELECT 1 FROM json_each(route.structure,'$.unsectionedItems') part "
            "WHERE json_extract(part.value,'$.cardId')=c.id) "
            "OR EXISTS(SELECT 1 FROM json_each(route.structure,'$.sections') section,"
            "json_each(section.value,'$.items') part WHERE json_extract(part.value,'$.cardId')=c.id)))) "
            "AND c.canonical_editor_revision IS NOT NULL AND " CARD_ACCESSIBLE " "
            "AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' "
            "AND o.entity_id=c.id AND " IS_UNSETTLED ")",
            scope, decks, card, route));
    Cards cards;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return cards;
        std::array<std::string_view, 6> columns;
        for (int i = 0; i < 6; ++i) {
            TRY_LET(columns[static_cast<std::size_t>(i)], row.view(i));
        }
        TRY_LET(const std::int64_t position, row.integer(6));
        // The names follow the order of the selected columns, so both have to be changed together.
        const auto& [deck, id, revision, title, deck_title, recalls] = columns;
        const auto [place, added] = cards.try_emplace(card_key(deck, id));
        // A card can come up twice, from the deck's own download and from a program's, or from
        // several programs. The first one stays, and nothing is copied for the others.
        if (!added) continue;
        place->second = {texts.keep(revision),   texts.keep(id),      texts.keep(title),
                         texts.keep(deck_title), texts.keep(recalls), position};
    }
}

}  // namespace

Result<std::string> reviewed_decks(sql::Connection& connection, std::int64_t scope, const Query& query,
                                   Purpose purpose) {
    // The LEFT JOIN keeps decks that have no review data, with null for the versions, so that the
    // queue can refuse them below. When a deck is named, the card isn't tested here;
    // `reviewed_cards` does that later.
    static const std::string statement =
        "SELECT json_object('deckId',d.deck_id,'algorithm',rc.algorithm,'parameters',rc.parameters) FROM (" +
        learning::learning_decks +
        ") d LEFT JOIN local_review_read_coverage rc ON rc.scope=?1 AND rc.deck_id=d.deck_id "
        "WHERE (?2 IS NULL OR d.deck_id=?2) "
        "AND (?3 IS NULL OR EXISTS(SELECT 1 FROM local_routes r "
        "WHERE r.scope=?1 AND r.id=?3 AND r.deck_id=d.deck_id)) "
        "AND (?2 IS NOT NULL OR ?4 IS NULL OR EXISTS("
        "SELECT 1 FROM local_cards c WHERE c.scope=?1 AND c.id=?4 AND c.deck_id=d.deck_id) "
        "OR EXISTS(SELECT 1 FROM local_card_refs r WHERE r.scope=?1 AND r.deck_id=d.deck_id AND r.card_id=?4))";
    TRY_LET(const auto decks, connection.rows<Json>(statement, scope, query.deck_id, query.route_id, query.card_id));
    if (purpose == Purpose::Queue && decks.empty()) return std::unexpected(LibraryError::ReviewDownload);

    Json ids = Json::array();
    bool outdated = false;
    for (const Json& deck : decks) {
        // Missing data ends the search at once, while outdated data is just noted until all decks
        // are seen. So a queue with both kinds of deck reports the missing download and not the
        // upgrade.
        if (purpose == Purpose::Queue && deck["algorithm"].is_null()) {
            return std::unexpected(LibraryError::ReviewDownload);
        }
        // Both versions must be 1. For statistics a deck with others, or with none, is passed
        // over, and the list may end up empty.
        if (deck["algorithm"] == Json(1) && deck["parameters"] == Json(1)) {
            ids.push_back(deck["deckId"]);
        } else {
            outdated = true;
        }
    }
    if (purpose == Purpose::Queue && outdated) return std::unexpected(LibraryError::ReviewUpgrade);
    return ids.dump();
}

Result<Records> deck_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                             const std::optional<std::string>& item, const std::string& decks) {
    // With an item but no card, the card is taken from the item's review state, so that one card
    // is loaded and not those of all the decks. If no state is known for the item, there is
    // nothing to return.
    std::optional<std::string> only_card = query.card_id;
    if (item && !only_card) {
        TRY_LET(only_card,
                connection.first_text("SELECT json_extract(entry,'$.data.cardId') FROM local_learning_read_records "
                                      "WHERE scope=? AND kind='review_state' AND id=?",
                                      scope, *item));
        if (!only_card) return Records();
    }
    Records records;
    Pages& texts = records.texts;
    TRY_LET(const Cards cards, reviewed_cards(connection, scope, decks, only_card, query.route_id, texts));

    TRY_LET(auto row, connection.query("SELECT r.id,r.deck_id,r.entry FROM local_learning_read_records r "
                                       "WHERE r.scope=?1 AND r.kind='review_state' "
                                       "AND r.deck_id IN (SELECT value FROM json_each(?2)) "
                                       "AND (?3 IS NULL OR r.id=?3) ORDER BY r.deck_id",
                                       scope, decks, item));
    std::vector<Record>& found = records.list;
    while (true) {
        TRY_LET(const bool another, row.step());
        if (!another) break;
        TRY_LET(const std::string_view id, row.view(0));
        TRY_LET(const std::string_view deck, row.view(1));
        TRY_LET(const std::string_view entry, row.view(2));
        const auto [data] = written_members(entry, {"data"});
        const auto [card_id, revision] = written_members(data, {"cardId", "editorRevision"});
        const auto card = cards.find(card_key(deck, unquoted(card_id)));
        // A state counts only for the revision of the card that is on this device. If the record
        // says 7 and the card has 8, the question may have changed, so the record is passed over.
        if (card == cards.end() || card->second.revision != revision) continue;
        const std::string_view recall = find_recall(card->second.recalls, id);
        if (recall.empty()) continue;
        // What comes from the row is copied into the pages, as the next step would make it
        // invalid. The card's parts are there already and outlive the map.
        found.push_back({.id = texts.keep(id),
                         .position = card->second.position,
                         .deck_id = texts.keep(deck),
                         .card_id = card->second.id,
                         .card_title = card->second.title,
                         .deck_title = card->second.deck_title,
                         .recall = recall,
                         .data = texts.keep(data),
                         .study_sequence = {}});
    }
    // Of an item that several decks have, the newest records count.
    std::ranges::sort(found, [](const Record& a, const Record& b) {
        // The positions are swapped between the sides, so that higher ones come first within an
        // id. Say an item is in deck "a" at position 5 and in deck "b" at 9: the record of "b"
        // comes first and is the one that `unique` keeps. With equal positions the smaller deck id
        // wins.
        return std::tie(a.id, b.position, a.deck_id) < std::tie(b.id, a.position, b.deck_id);
    });
    const auto repeated = std::ranges::unique(found, {}, &Record::id);
    found.erase(repeated.begin(), repeated.end());

    return records;
}

Result<bool> is_released(sql::Connection& connection, std::int64_t scope, Record& record) {
    // Just a written false holds a question back; any other value counts as released. Then the
    // opening on this device decides, and its sequence is left in the record for `item` to write
    // out, so this has to be called before `item`.
    const auto [eligible] = written_members(record.data, {"eligible"});
    if (eligible != "false") return true;
    TRY_LET(record.study_sequence, opened_here(connection, scope, record.card_id));
    return record.study_sequence.has_value();
}

Result<Records> reviewed_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                                 const std::optional<std::string>& item) {
    TRY_LET(const std::string decks, reviewed_decks(connection, scope, query, Purpose::Queue));
    TRY_LET(Records records, deck_records(connection, scope, query, item, decks));
    std::vector<Record> released;
    released.reserve(records.list.size());
    for (Record& record : records.list) {
        TRY_LET(const bool shown, is_released(connection, scope, record));
        // Copies a few views and numbers; the texts stay where they are in `records.texts`. The
        // order by id is kept.
        if (shown) released.push_back(record);
    }
    records.list = std::move(released);
    return records;
}

std::string Record::item() const {
    const auto [answer, context, prompt] = written_members(recall, {"answer", "context", "prompt"});
    const auto [revision, source, state] = written_members(data, {"recallRevision", "sourceDeckId", "state"});
    // The keys are in alphabetical order, which `enrich` needs to put its own between them. Parts
    // that are JSON already go in raw, while ids and titles are plain text and have to be quoted.
    // `deckId` is the deck whose records were read, `deckTitle` the title of the card's own deck.
    return JsonRecord()
        .add_raw("answer", answer)
        .add("cardId", std::string(card_id))
        .add("cardTitle", std::string(card_title))
        .add_raw("context", context == "null" ? whole_card : context)
        .add("deckId", std::string(deck_id))
        .add("deckTitle", std::string(deck_title))
        .add("id", std::string(id))
        .add_raw("prompt", prompt)
        .add_raw("recallRevision", revision)
        .add_raw("sourceDeckId", source)
        .add_raw("state", state)
        .add("studySequence", study_sequence)
        .text();
}

}  // namespace library::review
