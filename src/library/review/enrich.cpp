#include <algorithm>

#include "library/review/internal.h"
#include "library/rows.h"

namespace library::review {
namespace {

struct Action {
    std::int64_t sequence = 0;
    std::string recall_item;
    Json value;
};

constexpr const char* action_columns =
    "SELECT sequence,entity_id,operation_id,payload,receipt,sync_receipt FROM local_outbox "
    "WHERE scope=? AND sync_retired=0 ";

Result<Action> read_action(const sql::Statement& row) {
    Action action;
    TRY_LET(action.sequence, row.integer(0));
    TRY_LET(action.recall_item, row.text(1));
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

template <typename... Values>
Result<std::vector<Action>> read_actions(sql::Connection& connection, const std::string& statement,
                                         const Values&... values) {
    TRY_LET(auto row, connection.query(statement, values...));
    std::vector<Action> actions;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return actions;
        TRY_LET(Action action, read_action(row));
        actions.push_back(std::move(action));
    }
}

// Ratings given at a program's checkpoint; they count as answers of the item.
Result<std::vector<Action>> checkpoint_actions(sql::Connection& connection, std::int64_t scope) {
    static const std::string statement =
        std::string(action_columns) + "AND entity_kind='program_learning' AND action='rate_checkpoint'";
    TRY_LET(auto actions, read_actions(connection, statement, scope));
    for (Action& action : actions) {
        TRY_LET(const auto recall_item,
                connection.first_text("SELECT json_extract(payload,'$.recallId') FROM local_outbox WHERE sequence=?",
                                      action.sequence));
        action.recall_item = recall_item.value_or("");
        const Json sync = action.value["sync"];
        if (!sync.is_null()) {
            action.value.set("sync",
                             Json{{"status", sync["status"]}, {"review", sync["program"]["reviewReceipt"]}});
        }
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
    static const std::string by_item =
        std::string(action_columns) + "AND entity_kind='review_event' AND entity_id=? ORDER BY sequence";
    // A carried-over item may have been answered under the id that the server gave it.
    static const std::string by_receipt =
        std::string(action_columns) + "AND entity_kind='review_event' AND entity_id!=?2 "
                                      "AND json_extract(receipt,'$.recallItemId')=?2";
    TRY_LET(const auto at_checkpoints, checkpoint_actions(connection, scope));
    for (Json& item : items) {
        if (item["history"].is_null()) {
            TRY_LET(Json events, history(connection, scope, item));
            item.set("history", std::move(events));
        }
        const std::string id(item["id"].text());
        TRY_LET(auto actions, read_actions(connection, by_item, scope, id));
        const std::size_t in_order = actions.size();
        if (item["_cardSequence"].is_number()) {
            TRY_LET(auto more, read_actions(connection, by_receipt, scope, id));
            std::ranges::move(more, std::back_inserter(actions));
        }
        std::ranges::copy_if(at_checkpoints, std::back_inserter(actions),
                             [&](const Action& action) { return action.recall_item == id; });
        if (actions.size() > in_order) std::ranges::sort(actions, {}, &Action::sequence);

        Json::Array values;
        values.reserve(actions.size());
        for (Action& action : actions) values.push_back(std::move(action.value));
        item.set("actions", std::move(values));
    }
    return {};
}

}  // namespace library::review
