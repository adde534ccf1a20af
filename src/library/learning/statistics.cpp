#include <set>

#include "base/json_parts.h"
#include "library/downloads/program_materials.h"
#include "library/installation.h"
#include "library/learning/internal.h"
#include "library/visibility.h"
#include "library/written_list.h"

// The raw material of the statistics screens; the figures themselves are the interface's.
namespace library::learning {
namespace {

// The learning decks whose records are complete here, and every deck of the installation profile, as a list for the
// statements below: each would take a while to find them.
Result<std::string> statistics_decks(sql::Connection& connection, std::int64_t scope) {
    static const std::string statement =
        "SELECT json_group_array(deck_id) FROM (SELECT deck_id FROM local_learning_read_coverage WHERE scope=?1 "
        "AND deck_id IN (" +
        learning_decks +
        ") UNION SELECT d.id FROM local_decks d JOIN local_workspaces w ON w.id=d.scope "
        "WHERE d.scope=?1 AND w.user_id='@installation')";
    TRY_LET(auto decks, connection.first_text(statement, scope));
    return decks.value_or("[]");
}
#define THESE_DECKS "SELECT value FROM json_each(?2)"

// Marks a test that was started anew as abandoned, and tells whether its details may be shown.
Result<bool> settle_test(sql::Connection& connection, std::int64_t scope, const TestHistoryAccess& access,
                         std::string_view id, Json& test) {
    if (test["status"].text() == "active") {
        TRY_LET(const bool restarted, retired_by_restart(connection, scope, id));
        if (restarted) test.set("status", "abandoned");
    }
    return allowed_test_details(access, id, test["kind"], test["status"]);
}

Json hidden_test(const Json& work) {
    const Json& state = work["state"];
    Json data{{"deckTitle", work["deckTitle"]}, {"allowed", false}, {"snapshot", nullptr}};
    for (const char* key : {"routeId", "routeTitle", "kind", "status", "startedAt", "completedAt"}) {
        data.set(key, state[key]);
    }
    return Json{{"kind", "test_session"}, {"id", state["id"]}, {"deckId", work["deckId"]}, {"data", std::move(data)}};
}

// What the server knows of routes and their items. They are many, so only what is counted of them is sent.
Result<void> add_progress(sql::Connection& connection, std::int64_t scope, const std::string& decks,
                          WrittenList& entries) {
    TRY_LET(auto row,
            connection.query(
                "SELECT kind,entry FROM local_learning_read_records WHERE scope=?1 AND deck_id IN (" THESE_DECKS
                ") AND kind IN ('route_progress','route_item_progress')",
                scope, decks));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(const std::string_view kind, row.view(0));
        TRY_LET(const std::string_view entry, row.view(1));
        const auto [data] = written_members(entry, {"data"});
        const bool whole = kind == "route_progress";
        const auto [id, at] = whole ? written_members(data, {"routeId", "completedAt"})
                                    : written_members(data, {"routeItemId", "openedAt"});
        const std::string known = JsonRecord()
                                      .add_raw(whole ? "routeId" : "routeItemId", id)
                                      .add_raw(whole ? "completedAt" : "openedAt", at)
                                      .text();
        entries.add(JsonRecord().add("kind", std::string(kind)).add_raw("data", known).text());
    }
}

// Which cards the routes in the first column lead to.
Result<Json> route_items(sql::Statement routes) {
    WrittenList list;
    while (true) {
        TRY_LET(const bool found, routes.step());
        if (!found) return std::move(list).json();
        TRY_LET(const std::string_view route, routes.view(0));
        const auto [route_id, items] = written_members(route, {"id", "items"});
        WrittenList written;
        for (JsonParts item(items); item.next();) {
            const auto [id, card] = written_members(item.value(), {"id", "cardId"});
            written.add(JsonRecord().add_raw("id", id).add_raw("cardId", card).text());
        }
        list.add(JsonRecord().add_raw("id", route_id).add("items", std::move(written).json()).text());
    }
}

// The tests that the server sent. Of a test whose details may not be shown, only its place in the history stays.
Result<std::vector<Json>> server_tests(sql::Connection& connection, std::int64_t scope, const std::string& decks,
                                       const TestHistoryAccess& access) {
    TRY_LET(auto entries,
            connection.rows<Json>("SELECT json_set(entry,'$.deckId',deck_id) FROM local_learning_read_records "
                                  "WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") AND kind='test_session'",
                                  scope, decks));
    for (Json& entry : entries) {
        Json data = entry["data"];
        TRY_LET(const bool allowed, settle_test(connection, scope, access, entry["id"].text(), data));
        if (!allowed) {
            data.set("snapshot", nullptr);
            data.set("allowed", false);
        }
        entry.set("data", std::move(data));
    }
    return entries;
}

// Tests answered here. Those whose details may not be shown join the server's entries.
Result<Json::Array> tests_on_device(sql::Connection& connection, std::int64_t scope, const std::string& decks,
                                    const TestHistoryAccess& access, std::vector<Json>& entries) {
    std::set<std::string, std::less<>> interrupted;
    for (const Json& entry : entries) {
        if (entry["data"]["interruptedReason"].text() == "learning_route_updated") {
            interrupted.emplace(entry["id"].text());
        }
    }
    TRY_LET(auto tests,
            connection.rows<Json>("SELECT json_object('deckId',deck_id,'state',json(test),'deckTitle', "
                                  "(SELECT title FROM local_decks d WHERE d.scope=w.scope AND d.id=w.deck_id)) "
                                  "FROM local_learning_test_work w WHERE scope=?1 AND deck_id IN (" THESE_DECKS ")",
                                  scope, decks));
    Json::Array shown;
    std::vector<Json> hidden;
    for (Json& work : tests) {
        Json state = work["state"];
        const std::string id(state["id"].text());
        TRY_LET(const bool covered,
                selection_covers_work(connection, scope, std::string(work["deckId"].text()), "test", state.dump()));
        if (!covered || interrupted.contains(id)) continue;
        TRY_LET(const bool allowed, settle_test(connection, scope, access, id, state));
        work.set("state", std::move(state));
        if (allowed) {
            shown.push_back(std::move(work));
        } else {
            hidden.push_back(hidden_test(work));
        }
    }
    entries.insert(entries.end(), hidden.rbegin(), hidden.rend());
    return shown;
}

}  // namespace

Result<Json> statistics(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const std::string decks, statistics_decks(connection, scope));
    const auto list = [&](const std::string& statement, const auto&... values) -> Result<Json> {
        WrittenList written;
        TRY(written.add_rows(connection, statement, values...));
        return std::move(written).json();
    };
    TRY_LET(const TestHistoryAccess access, test_history_access(connection, scope));

    TRY_LET(auto scopes,
            connection.rows<Json>("SELECT json_object('timezone',timezone) FROM local_learning_read_coverage "
                                  "WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") ORDER BY position DESC LIMIT 1",
                                  scope, decks));
    Json profile;
    if (!scopes.empty()) {
        profile = std::move(scopes.front());
        profile.set("extendedHistory", access.extended ? 1 : 0);
        profile.set("latestCompletedId", access.latest);
    }

    TRY_LET(auto tests, server_tests(connection, scope, decks, access));
    TRY_LET(
        auto route_rows,
        connection.query("SELECT json_extract(entry,'$.data.study.route') FROM local_learning_read_records "
                         "WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") AND kind='assessment_definition'"
                         // Without an account nobody sends definitions: the runs know their own routes.
                         // A route counts once, as its latest run has it.
                         " UNION ALL SELECT json_extract(run,'$.route') FROM local_learning_study_work w"
                         " WHERE scope=?1 AND deck_id IN (" THESE_DECKS ")"
                         " AND NOT EXISTS(SELECT 1 FROM local_learning_study_work later WHERE later.scope=w.scope"
                         " AND later.route_id=w.route_id AND (later.revision,later.id)>(w.revision,w.id))"
                         " AND EXISTS(SELECT 1 FROM local_workspaces w WHERE w.id=?1 AND w.user_id='@installation')",
                         scope, decks));
    TRY_LET(auto routes, route_items(std::move(route_rows)));
    const auto opened = [](const std::string& items) {
        return "(SELECT json_group_object(json_extract(item.value,'$.routeItemId'),"
               "json_extract(item.value,'$.openedAt')) FROM json_each(" +
               items + ") AS item WHERE json_extract(item.value,'$.openedAt') IS NOT NULL)";
    };
    TRY_LET(auto study_work,
            list("SELECT json_object('routeId',route_id,'completedAt',json_extract(run,'$.completedAt'),'opened'," +
                     opened("run,'$.items'") +
                     ") FROM local_learning_study_work WHERE scope=?1 AND deck_id IN (" THESE_DECKS
                     ") ORDER BY revision",
                 scope, decks));
    TRY_LET(auto run_openings, list("SELECT " + opened("entry,'$.data.items'") +
                                        " FROM local_learning_read_records WHERE scope=?1 AND kind='study_run'"
                                        " AND deck_id IN (" THESE_DECKS ")",
                                    scope, decks));

    TRY_LET(auto test_work, tests_on_device(connection, scope, decks, access, tests));
    WrittenList entries;
    TRY(add_progress(connection, scope, decks, entries));
    for (const Json& test : tests) entries.add(test.dump());

    TRY_LET(auto deck_list, list("SELECT json_object('id',id,'title',title,'folderId',folder_id,'kind',kind) "
                                 "FROM local_decks WHERE scope=?1 AND id IN (" THESE_DECKS ") ORDER BY title,id",
                                 scope, decks));
    TRY_LET(auto cards,
            list("SELECT json_object('id',id,'deckId',deck_id,'tags',json(normalized_tags),'title',title, "
                 "'deckTitle',(SELECT title FROM local_decks d WHERE d.scope=c.scope AND d.id=c.deck_id), "
                 "'createdAt',created_at,'recallCount',"
                 // Hardly a card has questions that are switched off.
                 "CASE WHEN instr(c.recall_items,'\"isActive\"') THEN (SELECT count(*) FROM json_each(c.recall_items) "
                 "WHERE coalesce(json_extract(value,'$.isActive'),1)=1) ELSE coalesce(c.recall_items_count,0) END) "
                 "FROM local_cards c WHERE scope=?1 "
                 "AND (deck_id IN (" THESE_DECKS
                 ") OR id IN ( SELECT card_id FROM local_card_refs WHERE scope=?1 AND deck_id IN (" THESE_DECKS
                 ") )) AND " CARD_VISIBLE " AND NOT " CARD_DELETED,
                 scope, decks));
    TRY_LET(auto folders, list("SELECT json_object('id',id,'title',title,'parentId',parent_id) FROM local_folders "
                               "WHERE scope=? ORDER BY title,id",
                               scope));
    TRY_LET(auto memberships,
            list("SELECT json_object('id',deck_id,'cardIds',json_group_array(card_id)) "
                 "FROM local_card_refs WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") GROUP BY deck_id",
                 scope, decks));
    TRY_LET(const auto library_decks,
            connection.first_integer("SELECT count(*) FROM local_library_catalog_visible WHERE scope=? "
                                     "AND json_extract(metadata,'$.type') IN ('workspace','market')",
                                     scope));
    TRY_LET(const bool local_only, installation::owns_scope(connection, scope));
    std::optional<std::int64_t> pending = 0;
    if (!local_only) {
        // The plus keeps SQLite to the index of what is unsettled: the learning of years is far more.
        TRY_LET(pending, connection.first_integer(
                             "SELECT count(*) FROM local_outbox WHERE scope=?1 "
                             "AND +entity_kind IN ('test_session','study_run','review_event') "
                             "AND json_extract(payload,'$.deckId') IN (" THESE_DECKS
                             ") AND sync_retired=0 AND coalesce(json_extract(sync_receipt,'$.status'),'')!='applied'",
                             scope, decks));
    }

    TRY_LET(auto programs, downloads::program_statistics(connection, scope));

    return Json{{"scope", std::move(profile)},           {"entries", std::move(entries).json()},
                {"routes", std::move(routes)},           {"studyWork", std::move(study_work)},
                {"programs", std::move(programs)},       {"testWork", std::move(test_work)},
                {"decks", std::move(deck_list)},         {"cards", std::move(cards)},
                {"folders", std::move(folders)},         {"memberships", std::move(memberships)},
                {"libraryDecks", library_decks},         {"pending", pending},
                {"runOpenings", std::move(run_openings)}};
}

}  // namespace library::learning
