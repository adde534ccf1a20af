#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "library/review/internal.h"
#include "library/rows.h"

namespace library::review {
namespace {

struct Action {
    std::int64_t sequence = 0;
    Json value;
};

constexpr const char* action_columns =
    "sequence,operation_id,payload,receipt,sync_receipt FROM local_outbox "
    "WHERE scope=? AND sync_retired=0 ";

Result<Action> read_action(const sql::Statement& row) {
    Action action;
    TRY_LET(action.sequence, row.integer(1));
    TRY_LET(std::string operation, row.text(2));
    TRY_LET(const std::string payload_text, row.text(3));
    TRY_LET(const std::string receipt_text, row.text(4));
    TRY_LET(const auto sync_text, row.optional_text(5));
    TRY_LET(const Json payload, Json::parse(payload_text));
    TRY_LET(Json receipt, Json::parse(receipt_text));
    Json sync;
    if (sync_text) {
        TRY_LET(sync, Json::parse(*sync_text));
    }
    action.value = Json{{"id", std::move(operation)},
                        {"rating", payload["rating"]},
                        {"deviceId", payload["deviceId"]},
                        {"deviceSequence", payload["deviceSequence"]},
                        {"actionUtc", payload["actionUtc"]},
                        {"sessionId", payload["sessionId"]},
                        {"recallRevision", payload["recallRevision"]},
                        {"sync", std::move(sync)},
                        {"saved", std::move(receipt)}};
    return action;
}

using Actions = std::unordered_map<std::string, std::vector<Action>>;  // by recall item

template <typename... Values>
Result<void> read_actions(sql::Connection& connection, Actions& actions, const std::string& statement,
                          const Values&... values) {
    TRY_LET(auto row, connection.query(statement, values...));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(Action action, read_action(row));
        TRY_LET(const std::string recall_item, row.text(0));
        actions[recall_item].push_back(std::move(action));
    }
}

// Every answer to the items, read in one go: a library's queue has tens of thousands of them.
Result<Actions> answers(sql::Connection& connection, std::int64_t scope, const Items& items) {
    static const std::string by_item = "SELECT entity_id," + std::string(action_columns) +
                                       "AND entity_kind='review_event' "
                                       "AND entity_id IN (SELECT value FROM json_each(?)) ORDER BY entity_id,sequence";
    // A carried-over item may have been answered under the id that the server gave it.
    static const std::string by_receipt =
        "SELECT json_extract(receipt,'$.recallItemId')," + std::string(action_columns) +
        "AND entity_kind='review_event' AND json_extract(receipt,'$.recallItemId')!=entity_id "
        "AND json_extract(receipt,'$.recallItemId') IN (SELECT value FROM json_each(?))";
    // Ratings given at a program's checkpoint count as answers of the item.
    static const std::string at_checkpoint =
        "SELECT json_extract(payload,'$.recallId')," + std::string(action_columns) +
        "AND entity_kind='program_learning' AND action='rate_checkpoint' "
        "AND json_extract(payload,'$.recallId') IN (SELECT value FROM json_each(?))";

    Json ids = Json::array();
    Json carried_over = Json::array();
    for (const Json& item : items) {
        ids.push_back(item["id"]);
        if (item["_cardSequence"].is_number()) carried_over.push_back(item["id"]);
    }
    const std::string id_list = ids.dump();
    Actions actions;
    TRY(read_actions(connection, actions, by_item, scope, id_list));
    Actions others;
    TRY(read_actions(connection, others, at_checkpoint, scope, id_list));
    for (auto& [recall_item, ratings] : others) {
        for (Action& rating : ratings) {
            const Json sync = rating.value["sync"];
            if (sync.is_null()) continue;
            rating.value.set("sync", Json{{"status", sync["status"]}, {"review", sync["program"]["reviewReceipt"]}});
        }
    }
    if (!carried_over.items()->empty()) {
        TRY(read_actions(connection, others, by_receipt, scope, carried_over.dump()));
    }
    for (auto& [recall_item, more] : others) {
        auto& all = actions[recall_item];
        std::ranges::move(more, std::back_inserter(all));
        std::ranges::sort(all, {}, &Action::sequence);
    }
    return actions;
}

Result<Json> history(sql::Connection& connection, std::int64_t scope, const Json& item) {
    TRY_LET(auto events,
            rows(connection,
                 "SELECT json_extract(entry,'$.data') FROM local_learning_read_records WHERE scope=? AND deck_id=? "
                 "AND kind='review_event' AND json_extract(entry,'$.data.recallItemId')=?",
                 scope, item["deckId"].text(), item["id"].text()));
    return Json(std::move(events));
}

}  // namespace

Result<void> enrich(sql::Connection& connection, std::int64_t scope, Items& items) {
    TRY_LET(Actions actions, answers(connection, scope, items));
    std::unordered_map<std::string_view, int> uses;  // two cards may hold the same recall item
    for (const Json& item : items) ++uses[item["id"].text()];
    for (Json& item : items) {
        if (item["history"].is_null()) {
            TRY_LET(Json events, history(connection, scope, item));
            item.set("history", std::move(events));
        }
        Json::Array values;
        if (const auto found = actions.find(std::string(item["id"].text())); found != actions.end()) {
            values.reserve(found->second.size());
            const bool last = --uses[item["id"].text()] == 0;
            for (Action& action : found->second) values.push_back(last ? std::move(action.value) : action.value);
        }
        item.set("actions", std::move(values));
    }
    return {};
}

}  // namespace library::review
