#include <algorithm>
#include <tuple>

#include "base/json_parts.h"
#include "library/learning/internal.h"
#include "library/review/internal.h"
#include "library/sync/records.h"
#include "library/visibility.h"

// What an account reviews. A library has tens of thousands of records, and the database would take longer to put them
// together than to find them.
namespace library::review {
namespace {

// The decks that a query names and that may be reviewed, as JSON text.
Result<std::string> reviewed_decks(sql::Connection& connection, std::int64_t scope, const Query& query,
                                   Purpose purpose) {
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
        if (purpose == Purpose::Queue && deck["algorithm"].is_null()) {
            return std::unexpected(LibraryError::ReviewDownload);
        }
        if (deck["algorithm"] == Json(1) && deck["parameters"] == Json(1)) {
            ids.push_back(deck["deckId"]);
        } else {
            outdated = true;
        }
    }
    if (purpose == Purpose::Queue && outdated) return std::unexpected(LibraryError::ReviewUpgrade);
    return ids.dump();
}

// Since when a card's questions may be reviewed that the server hasn't released yet: its opening in study here.
Result<std::optional<std::int64_t>> opened_here(sql::Connection& connection, std::int64_t scope,
                                                std::string_view card) {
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
        if (unquoted(server_id == "null" ? own_id : server_id) == id) return recall.value();
    }
    return {};
}

}  // namespace

Result<Records> reviewed_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                                 const std::optional<std::string>& item, Purpose purpose) {
    TRY_LET(const std::string decks, reviewed_decks(connection, scope, query, purpose));
    // Of an item that several decks have, the newest records count. CROSS keeps SQLite from beginning with the cards,
    // whose records no index finds.
    static const std::string statement =
        "SELECT r.id,r.deck_id,r.entry,c.id,c.title,own.title,coalesce(c.recall_items,'[]'),cov.position "
        "FROM local_learning_read_records r "
        "CROSS JOIN local_learning_read_coverage cov ON cov.scope=r.scope AND cov.deck_id=r.deck_id "
        "CROSS JOIN local_cards c ON c.scope=r.scope AND c.id=json_extract(r.entry,'$.data.cardId') "
        "CROSS JOIN local_decks own ON own.scope=c.scope AND own.id=c.deck_id "
        "WHERE r.scope=?1 AND r.kind='review_state' AND r.deck_id IN (SELECT value FROM json_each(?2)) "
        "AND (EXISTS(SELECT 1 FROM local_download_members m "
        "WHERE m.scope=r.scope AND m.deck_id=r.deck_id AND m.kind='card' AND m.entity_id=c.id) "
        "OR EXISTS(SELECT 1 FROM local_download_members d "
        "JOIN local_deck_downloads p ON p.scope=d.scope AND p.deck_id=d.deck_id "
        "JOIN local_download_members m ON m.scope=d.scope AND m.deck_id=d.deck_id AND m.kind='card' "
        "AND m.entity_id=c.id "
        "WHERE d.scope=r.scope AND d.kind='deck' AND d.entity_id=r.deck_id "
        "AND json_extract(d.learning,'$.programDeck')=1 "
        "AND p.root_kind='program' AND p.state='ready' AND p.thumbnails_complete=1 "
        "AND (c.deck_id=r.deck_id OR EXISTS(SELECT 1 FROM local_card_refs f "
        "WHERE f.scope=r.scope AND f.deck_id=r.deck_id AND f.card_id=c.id)))) "
        "AND (?3 IS NULL OR c.id=?3) AND (?4 IS NULL OR r.id=?4) "
        "AND (?5 IS NULL OR EXISTS(SELECT 1 FROM local_routes route WHERE route.scope=r.scope AND route.id=?5 AND ("
        "EXISTS(SELECT 1 FROM json_each(route.structure,'$.unsectionedItems') part "
        "WHERE json_extract(part.value,'$.cardId')=c.id) "
        "OR EXISTS(SELECT 1 FROM json_each(route.structure,'$.sections') section,"
        "json_each(section.value,'$.items') part WHERE json_extract(part.value,'$.cardId')=c.id)))) "
        "AND c.canonical_editor_revision=json_extract(r.entry,'$.data.editorRevision') "
        "AND " CARD_ACCESSIBLE " "
        "AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' "
        "AND o.entity_id=c.id AND " UNSETTLED("o.") ") ORDER BY r.deck_id";
    TRY_LET(auto row, connection.query(statement, scope, decks, query.card_id, item, query.route_id));
    Records records;
    std::vector<Record> found;
    while (true) {
        TRY_LET(const bool another, row.step());
        if (!another) break;
        TRY_LET(const std::string_view id, row.view(0));
        TRY_LET(const std::string_view recalls, row.view(6));
        const std::string_view recall = find_recall(recalls, id);
        if (recall.empty()) continue;
        TRY_LET(const std::string_view deck, row.view(1));
        TRY_LET(const std::string_view entry, row.view(2));
        TRY_LET(const std::string_view card, row.view(3));
        TRY_LET(const std::string_view card_title, row.view(4));
        TRY_LET(const std::string_view deck_title, row.view(5));
        TRY_LET(const std::int64_t position, row.integer(7));
        const auto [data] = written_members(entry, {"data"});
        Pages& texts = records.texts;
        found.push_back({.id = texts.keep(id),
                         .position = position,
                         .deck_id = texts.keep(deck),
                         .card_id = texts.keep(card),
                         .card_title = texts.keep(card_title),
                         .deck_title = texts.keep(deck_title),
                         .recall = texts.keep(recall),
                         .data = texts.keep(data),
                         .study_sequence = {}});
    }
    std::ranges::sort(found, [](const Record& a, const Record& b) {
        return std::tie(a.id, b.position, a.deck_id) < std::tie(b.id, a.position, b.deck_id);
    });
    const auto repeated = std::ranges::unique(found, {}, &Record::id);
    found.erase(repeated.begin(), repeated.end());

    records.list.reserve(found.size());
    for (Record& record : found) {
        const auto [eligible] = written_members(record.data, {"eligible"});
        if (eligible == "false") {
            TRY_LET(record.study_sequence, opened_here(connection, scope, record.card_id));
            if (!record.study_sequence) continue;
        }
        records.list.push_back(record);
    }
    return records;
}

std::string Record::item() const {
    const auto [answer, context, prompt] = written_members(recall, {"answer", "context", "prompt"});
    const auto [revision, source, state] = written_members(data, {"recallRevision", "sourceDeckId", "state"});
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
