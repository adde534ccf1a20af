#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "library/review/internal.h"
#include "library/rows.h"

namespace library::review {
namespace {

struct Action {
    std::int64_t sequence = 0;
    std::string json;
};

using Actions = std::unordered_map<std::string, std::vector<Action>>;  // by recall item

// One answer as JSON text with sorted keys, made by the database: a library has a hundred thousand of them.
std::string select_actions(const std::string& recall_item, const std::string& sync, const std::string& condition) {
    return "SELECT " + recall_item +
           ",sequence,json_object('actionUtc',json_extract(payload,'$.actionUtc'),"
           "'deviceId',json_extract(payload,'$.deviceId'),'deviceSequence',json_extract(payload,'$.deviceSequence'),"
           "'id',operation_id,'rating',json_extract(payload,'$.rating'),"
           "'recallRevision',json_extract(payload,'$.recallRevision'),'saved',json(receipt),"
           "'sessionId',json_extract(payload,'$.sessionId'),'sync',json(" +
           sync + ")) FROM local_outbox WHERE scope=? AND sync_retired=0 AND " + condition;
}

template <typename... Values>
Result<void> read_actions(sql::Connection& connection, Actions& actions, const std::string& statement,
                          const Values&... values) {
    TRY_LET(auto row, connection.query(statement, values...));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(const std::string recall_item, row.text(0));
        TRY_LET(const std::int64_t sequence, row.integer(1));
        TRY_LET(std::string json, row.text(2));
        actions[recall_item].push_back({sequence, std::move(json)});
    }
}

// Every answer to the items, read in one go.
Result<Actions> answers(sql::Connection& connection, std::int64_t scope, const Items& items) {
    static const std::string by_item =
        select_actions("entity_id", "sync_receipt",
                       "entity_kind='review_event' AND entity_id IN (SELECT value FROM json_each(?)) "
                       "ORDER BY entity_id,sequence");
    // A carried-over item may have been answered under the id that the server gave it.
    static const std::string by_receipt =
        select_actions("json_extract(receipt,'$.recallItemId')", "sync_receipt",
                       "entity_kind='review_event' AND json_extract(receipt,'$.recallItemId')!=entity_id "
                       "AND json_extract(receipt,'$.recallItemId') IN (SELECT value FROM json_each(?))");
    // Ratings given at a program's checkpoint count as answers of the item.
    static const std::string at_checkpoint = select_actions(
        "json_extract(payload,'$.recallId')",
        "CASE WHEN sync_receipt IS NOT NULL THEN json_object('review',"
        "json_extract(sync_receipt,'$.program.reviewReceipt'),'status',json_extract(sync_receipt,'$.status')) END",
        "entity_kind='program_learning' AND action='rate_checkpoint' "
        "AND json_extract(payload,'$.recallId') IN (SELECT value FROM json_each(?))");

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

Result<void> enrich(sql::Connection& connection, std::int64_t scope, Items& items, Form form) {
    TRY_LET(const Actions actions, answers(connection, scope, items));
    for (Json& item : items) {
        if (item["history"].is_null()) {
            TRY_LET(Json events, history(connection, scope, item));
            item.set("history", std::move(events));
        }
        std::string list = "[";
        if (const auto found = actions.find(std::string(item["id"].text())); found != actions.end()) {
            for (const Action& action : found->second) {
                if (list.size() > 1) list += ',';
                list += action.json;
            }
        }
        list += ']';
        if (form == Form::Written) {
            item.set("actions", Json::verbatim(std::move(list)));
        } else {
            TRY_LET(Json parsed, Json::parse(list));
            item.set("actions", std::move(parsed));
        }
    }
    return {};
}

}  // namespace library::review
