/*
 * Puts the answers given on this device, and where needed the review history, into the items' JSON
 * texts. First a map from item id to answers is filled with the ids that are wanted, then one pass
 * over the stored operations writes each matching answer into `Pages` and leaves a view of it in
 * the map, and last the item texts are joined from old and new pieces. The map's keys and the
 * answers are views, so the items and the pages must outlive the map and stay unchanged while it
 * is in use.
 */
#include <unordered_map>

#include "base/json_parts.h"
#include "library/review/internal.h"
#include "library/written_list.h"

// A library has tens of thousands of items with a hundred thousand answers, and all of it goes to the interface as it
// is. So the stored texts are put together, not read into values.
namespace library::review {
namespace {

// Filled by `add_answer` in the order of the operations. The texts lie in the caller's `Pages`;
// here are just views of them.
struct Answers {
    std::vector<std::string_view> texts;  // each with a comma behind it
    std::size_t size = 0;                 // of all texts
    bool carried_over = false;            // the item may have been answered under the id that the server gave it
};

using AnswersByItem = std::unordered_map<std::string_view, Answers>;

// Where a key begins, given its value.
std::size_t key_place(std::string_view object, std::string_view key, std::string_view value) {
    // The value must be a view into this same object, and the key must stand directly before it
    // without spaces. In {"id":"x"} the value begins at 6; less 2 for the key and 3 for its quotes
    // and colon, that gives 1, where the key's opening quote is.
    return static_cast<std::size_t>(value.data() - object.data()) - key.size() - std::string_view(R"("":)").size();
}

void add_answer(Pages& pages, Answers& answers, std::string_view operation, std::string_view payload,
                std::string_view receipt, std::string_view sync) {
    const auto [utc, device, sequence, rating, revision, session] =
        written_members(payload, {"actionUtc", "deviceId", "deviceSequence", "rating", "recallRevision", "sessionId"});
    constexpr std::size_t keys = 200;  // more than they take
    constexpr std::size_t longest_escape = 6;
    std::string& text =
        pages.room(keys + longest_escape * operation.size() + payload.size() + receipt.size() + sync.size());
    const std::size_t start = text.size();
    // The values are copied as they are written in the payload, and the keys are in alphabetical
    // order, so a new key belongs in its place there.
    text.append("{\"actionUtc\":").append(utc);
    text.append(",\"deviceId\":").append(device);
    text.append(",\"deviceSequence\":").append(sequence);
    text += ",\"id\":";
    append_json_string(text, operation);
    text.append(",\"rating\":").append(rating);
    text.append(",\"recallRevision\":").append(revision);
    text.append(",\"saved\":").append(receipt);
    text.append(",\"sessionId\":").append(session);
    text.append(",\"sync\":").append(sync);
    text += "},";
    answers.texts.push_back(std::string_view(text).substr(start));
    answers.size += answers.texts.back().size();
}

// What the server said of a rating that was given at a program's checkpoint.
std::string checkpoint_receipt(std::string_view sync) {
    // No receipt stays null, so that the interface can tell it from a receipt with a status.
    // Otherwise the program's review receipt and the status are taken out of their places and
    // become {"review":…,"status":…}.
    if (sync == "null") return "null";
    const auto [program, status] = written_members(sync, {"program", "status"});
    const auto [review] = written_members(program, {"reviewReceipt"});
    return std::string("{\"review\":").append(review).append(",\"status\":").append(status) + "}";
}

Result<void> read_answers(sql::Connection& connection, std::int64_t scope, Pages& pages, AnswersByItem& items) {
#define ANSWERS                                                                                                        \
    "SELECT entity_kind,entity_id,operation_id,payload,receipt,coalesce(sync_receipt,'null') FROM local_outbox "       \
    "WHERE scope=?1 AND (entity_kind='review_event' OR (entity_kind='program_learning' AND "                           \
    "action='rate_checkpoint')) "                                                                                      \
    "AND sync_retired=0 "
    // Past some thousand items, reading through all operations in their order is faster than finding each answer; and
    // those given under another id are named only by their receipts.
    constexpr std::size_t many = 3000;
    // One such item is enough to have all operations read: its answers may be stored under another
    // entity id, which the narrower statement would miss.
    bool carried_over = false;
    for (const auto& [id, item] : items) carried_over |= item.carried_over;
    std::vector<sql::Value> values{scope};
    const char* statement = ANSWERS "ORDER BY sequence";
    if (!carried_over && items.size() < many) {
        // The ids go in as one JSON list, so the statement has two parameters however many items
        // there are. Checkpoint ratings name their item in the payload alone; the subquery
        // therefore lets all of the scope's program operations through, and the loop below picks
        // out the right ones.
        Json ids = Json::array();
        for (const auto& [id, item] : items) ids.push_back(id);
        values.emplace_back(ids.dump());
        statement =
            ANSWERS "AND sequence IN (SELECT sequence FROM local_outbox WHERE scope=?1 AND entity_kind='review_event' "
                    "AND entity_id IN (SELECT value FROM json_each(?2)) "
                    "UNION ALL SELECT sequence FROM local_outbox WHERE scope=?1 AND entity_kind='program_learning') "
                    "ORDER BY sequence";
    }
#undef ANSWERS
    TRY_LET(auto row, connection.query(statement, values));
    while (true) {
        // Each step makes the views of the row before it invalid, so whatever is kept has to be
        // copied into the pages before the loop comes round.
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(const std::string_view kind, row.view(0));
        TRY_LET(const std::string_view entity, row.view(1));
        TRY_LET(const std::string_view operation, row.view(2));
        TRY_LET(const std::string_view payload, row.view(3));
        TRY_LET(const std::string_view receipt, row.view(4));
        TRY_LET(const std::string_view sync, row.view(5));
        if (kind != "review_event") {
            // A rating at a program's checkpoint counts as an answer to the item.
            const auto [item] = written_members(payload, {"recallId"});
            if (const auto answered = items.find(unquoted(item)); answered != items.end()) {
                add_answer(pages, answered->second, operation, payload, receipt, checkpoint_receipt(sync));
            }
            continue;
        }
        if (const auto answered = items.find(entity); answered != items.end()) {
            add_answer(pages, answered->second, operation, payload, receipt, sync);
        }
        if (!carried_over) continue;
        const auto [item] = written_members(receipt, {"recallItemId"});
        // The receipt names the item by the server's id. The last condition keeps an answer from
        // being added twice when that id is also the entity's, as the lookup above has then found
        // it already.
        if (const auto answered = items.find(unquoted(item));
            answered != items.end() && answered->second.carried_over && answered->first != entity) {
            add_answer(pages, answered->second, operation, payload, receipt, sync);
        }
    }
}

Result<std::string> history(sql::Connection& connection, std::int64_t scope, std::string_view deck,
                            std::string_view item) {
    // The server's review events of this item, as they came with the records of this one deck.
    WrittenList events;
    TRY(events.add_rows(
        connection,
        "SELECT json_extract(entry,'$.data') FROM local_learning_read_records WHERE scope=? AND deck_id=? "
        "AND kind='review_event' AND json_extract(entry,'$.data.recallItemId')=?",
        scope, deck, item));
    return std::move(events).json().dump();
}

}  // namespace

// Items that are already values get their answers as a verbatim list. `carried_over` stays false
// here, so review answers are matched by the item's own id and not by their receipts.
Result<void> add_actions(sql::Connection& connection, std::int64_t scope, Json& items) {
    AnswersByItem answers;
    for (const Json& item : *items.items()) answers[item["id"].text()];
    Pages pages;
    TRY(read_answers(connection, scope, pages, answers));
    for (Json& item : *items.items()) {
        if (!item.is_object()) continue;
        std::string text = "[";
        // The lookup needs no check, as the loop above has entered every item's id.
        for (const std::string_view answer : answers.find(item["id"].text())->second.texts) text += answer;
        if (text.size() > 1) text.pop_back();  // the last comma
        item.set("actions", Json::verbatim(text + "]"));
    }
    return {};
}

Result<Json> enrich(sql::Connection& connection, std::int64_t scope, const Items& items) {
    AnswersByItem answers;
    answers.reserve(items.size());
    for (const std::string& item : items) {
        const auto [card_sequence, id] = written_members(item, {"_cardSequence", "id"});
        // A card with a sequence marks the item as carried over. With |= the mark survives when
        // the same id comes again without one.
        answers[unquoted(id)].carried_over |= card_sequence != "null";
    }
    Pages pages;
    TRY(read_answers(connection, scope, pages, answers));

    Json::Array list;
    list.reserve(items.size());
    for (const std::string& item : items) {
        const auto [answer, deck, known_history, id] = written_members(item, {"answer", "deckId", "history", "id"});
        const Answers& given = answers.find(unquoted(id))->second;
        const std::size_t answer_key = key_place(item, "answer", answer);
        const std::size_t id_key = key_place(item, "id", id);
        std::string text;
        // The 16 covers the 13 characters of the key, its brackets and the comma. The history
        // isn't counted; if it makes the text grow, no view is harmed, because none points into
        // it.
        text.reserve(item.size() + given.size + 16);
        text.append(item, 0, answer_key).append("\"actions\":[");
        for (const std::string_view action : given.texts) text += action;
        if (!given.texts.empty()) text.pop_back();  // the last comma
        // The pieces go in where their keys belong in the alphabet: `actions` before `answer`,
        // `history` before `id`. This takes for granted that `answer` comes before `id` in the
        // item's text.
        text.append("],").append(item, answer_key, id_key - answer_key);
        if (known_history == "null") {
            TRY_LET(const std::string events, history(connection, scope, unquoted(deck), unquoted(id)));
            text.append("\"history\":").append(events) += ',';
        }
        text.append(item, id_key);
        list.push_back(Json::verbatim(std::move(text)));
    }
    return Json(std::move(list));
}

Result<Json> last_enriched(sql::Connection& connection, std::int64_t scope, const Items& items) {
    // There must be at least one item. The enriched text is verbatim, so it is written out and
    // parsed again to get a value whose members can be read.
    TRY_LET(const Json enriched, enrich(connection, scope, {items.back()}));
    TRY_LET(Json item, Json::parse(enriched.items()->front().dump()));
    return item;
}

}  // namespace library::review
