/*
 * Collects for one scope the JSON object that the statistics screens draw on: decks, cards, tags,
 * folders, tests, routes and a few counts. The ids of the decks concerned are found once and bound
 * into the later statements, so that the parts agree on the same decks. Progress is laid together
 * from the server's records and then the device's own runs, and is matched against the items of
 * the routes. The server's tests are read before the device's, because the second step searches
 * the first one's list and adds to it.
 */
#include <algorithm>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/json_parts.h"
#include "base/utc_seconds.h"
#include "library/downloads/program_materials.h"
#include "library/installation.h"
#include "library/learning/internal.h"
#include "library/sync/records.h"
#include "library/sync/route_edits.h"
#include "library/visibility.h"
#include "library/written_list.h"

// The raw material of the statistics screens; the figures themselves are the interface's.
namespace library::learning {
namespace {

// The learning decks whose records are complete here, and every deck of the installation profile, as a list for the
// statements below: each would take a while to find them.
Result<std::string> statistics_decks(sql::Connection& connection, std::int64_t scope) {
    // UNION drops a deck that both halves find, so an id stands in the list once. With no deck at
    // all the text is `[]`, and the conditions built on it then match nothing.
    static const std::string statement =
        "SELECT json_group_array(deck_id) FROM (SELECT deck_id FROM local_learning_read_coverage WHERE scope=?1 "
        "AND deck_id IN (" +
        learning_decks +
        ") UNION SELECT d.id FROM local_decks d JOIN local_workspaces w ON w.id=d.scope "
        "WHERE d.scope=?1 AND w.user_id='@installation')";
    TRY_LET(auto decks, connection.first_text(statement, scope));
    return decks.value_or("[]");
}
// A statement that uses this must bind the deck list as its second value. The numbered parameter
// lets the text occur twice in one statement, as in `statistics_cards`, with a single binding.
#define THESE_DECKS "SELECT value FROM json_each(?2)"

// Marks a test that was started anew as abandoned, and tells whether its details may be shown.
Result<bool> settle_test(sql::Connection& connection, std::int64_t scope, const TestHistoryAccess& access,
                         std::string_view id, Json& test) {
    // The new status goes into the caller's `test` before the access check below, so that the
    // check judges an abandoned test and not an active one.
    if (test["status"].text() == "active") {
        TRY_LET(const bool restarted, retired_by_restart(connection, scope, id));
        if (restarted) test.set("status", "abandoned");
    }
    return allowed_test_details(access, id, test["kind"], test["status"]);
}

// Gives a test of this device the shape of a server's `test_session` entry, so that it can stand
// in the same list. Six members of the state are copied by name and the rest of it stays behind;
// `allowed` and `snapshot` get the values that `server_tests` writes into a refused entry.
Json hidden_test(const Json& work) {
    const Json& state = work["state"];
    Json data{{"deckTitle", work["deckTitle"]}, {"allowed", false}, {"snapshot", nullptr}};
    for (const char* key : {"routeId", "routeTitle", "kind", "status", "startedAt", "completedAt"}) {
        data.set(key, state[key]);
    }
    return Json{{"kind", "test_session"}, {"id", state["id"]}, {"deckId", work["deckId"]}, {"data", std::move(data)}};
}

struct Opened {
    bool in_latest = false;             // run of its route
    std::vector<std::int64_t> when;     // in every run: who studies a route again has learned on both days
    std::optional<std::int64_t> first;  // as the server tells it, also without a run
};
struct Progress {
    bool local_only = false;
    std::unordered_map<std::string, Opened> items;    // by `key`
    std::unordered_map<std::string, bool> completed;  // routes
    // Spans all items and routes, so that `route_items` can tell whether a time from the server's
    // item progress already belongs to a run.
    std::unordered_set<std::int64_t> in_runs;         // when anything was opened

    // Without an account the items of a default route go by their cards' ids, and a card may be in several routes.
    std::string key(std::string_view route, std::string_view item) const {
        // Item `c7` of route `r1` gives `r1c7` while `local_only` is set, and `c7` otherwise.
        // Entering and looking up both go through here, so `local_only` has to be set before the
        // first item is entered.
        return std::string(local_only ? route : "").append(item);
    }
    void open_item(std::string_view item, std::string_view at) {
        // The arguments are JSON as written: a missing time is the bare word null, while a string
        // would still have its quotes.
        if (at == "null") return;
        Opened& opened = items[key({}, unquoted(item))];
        opened.in_latest = true;
        opened.first = utc_seconds(unquoted(at));
    }
    // Adds the openings of one run. Server records and device runs both come through here, so one
    // opening may come by twice; repeated seconds of an item are dropped. Openings at 100, 200 and
    // again 100 leave `when` at 100, 200.
    void open_run(std::string_view route, std::string_view run_items, bool in_latest) {
        for (JsonParts item(run_items); item.next();) {
            const auto [id, at] = written_members(item.value(), {"routeItemId", "openedAt"});
            if (at == "null") continue;
            Opened& opened = items[key(route, unquoted(id))];
            opened.in_latest |= in_latest;
            const auto seconds = utc_seconds(unquoted(at));
            if (!seconds || std::ranges::count(opened.when, *seconds) != 0) continue;
            opened.when.push_back(*seconds);
            in_runs.insert(*seconds);
        }
    }
};

// How far the learner is in the routes: what the server knows, and over it the runs of this device.
Result<Progress> read_progress(sql::Connection& connection, std::int64_t scope, const std::string& decks,
                               bool local_only) {
    // The server's records come first and the device's runs second, because `completed` is
    // overwritten by assignment: what is entered last stands.
    Progress progress;
    progress.local_only = local_only;
    // These rows need no order, since each kind fills other members: route progress writes
    // `completed`, item progress `in_latest` and `first`, and runs `when` and `in_runs`.
    TRY_LET(auto record,
            connection.query("SELECT kind,entry FROM local_learning_read_records WHERE scope=?1 AND deck_id IN "
                             "(" THESE_DECKS ") AND kind IN ('route_progress','route_item_progress','study_run')",
                             scope, decks));
    while (true) {
        TRY_LET(const bool found, record.step());
        if (!found) break;
        TRY_LET(const std::string_view kind, record.view(0));
        TRY_LET(const std::string_view entry, record.view(1));
        const auto [data] = written_members(entry, {"data"});
        if (kind == "route_progress") {
            const auto [route, at] = written_members(data, {"routeId", "completedAt"});
            progress.completed[std::string(unquoted(route))] = at != "null";
        } else if (kind == "route_item_progress") {
            const auto [item, at] = written_members(data, {"routeItemId", "openedAt"});
            progress.open_item(item, at);
        } else {
            const auto [items] = written_members(data, {"items"});
            progress.open_run({}, items, false);
        }
    }
    // Ordered by revision so that the newest run of a route decides its completion. If revision 3
    // has a completion time and revision 5 has null, the route ends as not completed, though the
    // times of both runs stay.
    TRY_LET(auto work, connection.query("SELECT route_id,run FROM local_learning_study_work WHERE scope=?1 "
                                        "AND deck_id IN (" THESE_DECKS ") ORDER BY revision",
                                        scope, decks));
    while (true) {
        TRY_LET(const bool found, work.step());
        if (!found) return progress;
        TRY_LET(const std::string_view route, work.view(0));
        TRY_LET(const std::string_view run, work.view(1));
        const auto [completed, items] = written_members(run, {"completedAt", "items"});
        progress.completed[std::string(route)] = completed != "null";
        progress.open_run(route, items, true);
    }
}

// Routes, each the text of an object with its `id` and its `items`.
using Routes = std::vector<std::string>;

Result<Routes> server_routes(sql::Connection& connection, std::int64_t scope, const std::string& decks) {
    return connection.rows<std::string>(
        "SELECT json_extract(entry,'$.data.study.route') FROM local_learning_read_records "
        "WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") AND kind='assessment_definition'",
        scope, decks);
}

// Without an account nobody sends definitions: the routes are those that the decks have now. The built-in deck is left
// out, since nothing is kept of its study.
Result<Routes> own_routes(sql::Connection& connection, std::int64_t scope) {
    Routes routes;
    TRY_LET(const auto decks, connection.rows<std::string>(
                                  "SELECT id FROM local_decks WHERE scope=? AND installer_digest IS NULL", scope));
    for (const std::string& deck : decks) {
        TRY_LET(const auto own, installation::deck_routes(connection, scope, deck));
        for (const Json& route : own) {
            Json structure = route["structure"];
            Json::Array items;
            // The steps may come in several arrays; joining them gives one flat `items` list,
            // which is what `route_items` reads from the server's routes too.
            sync::visit_steps(structure,
                              [&](const Json::Array& steps) { std::ranges::copy(steps, std::back_inserter(items)); });
            routes.push_back(Json{{"id", route["id"]}, {"items", std::move(items)}}.dump());
        }
    }
    return routes;
}

// Whether each route is completed, and for each item its card, whether it is open and when it was opened.
Json route_items(const Routes& routes, const Progress& progress) {
    WrittenList list;
    const Opened never;
    for (const std::string& route : routes) {
        const auto [route_id, items] = written_members(route, {"id", "items"});
        const auto completed = progress.completed.find(std::string(unquoted(route_id)));
        WrittenList written;
        for (JsonParts item(items); item.next();) {
            const auto [id, card] = written_members(item.value(), {"id", "cardId"});
            const auto known = progress.items.find(progress.key(unquoted(route_id), unquoted(id)));
            const Opened& opened = known == progress.items.end() ? never : known->second;
            // An item is written as its card, a flag and the times in seconds: card `c7`, open,
            // first told at 100 and in a run at 200, becomes `["c7",1,[100,200]]`.
            std::string text = "[";
            text.append(card).append(opened.in_latest ? ",1,[" : ",0,[");
            // A sign-in opens the cards of a studied selection on their own decks too: that is no second step.
            if (opened.first && !progress.in_runs.contains(*opened.first)) text += std::to_string(*opened.first);
            for (const std::int64_t seconds : opened.when) {
                if (text.back() != '[') text += ',';
                text += std::to_string(seconds);
            }
            written.add(text + "]]");
        }
        const bool is_completed = completed != progress.completed.end() && completed->second;
        list.add((is_completed ? "[1," : "[0,") + std::move(written).text() + "]");
    }
    return std::move(list).json();
}

// The cards of each deck, behind its id and title. Few lists of tags are used by many cards, so those come by
// themselves and a card has the number of its own.
struct Cards {
    Json decks, tags;
};
Result<Cards> statistics_cards(sql::Connection& connection, std::int64_t scope, const std::string& decks) {
    // A card comes in through its own deck or through a reference from one of these decks; in the
    // second case it is still listed under its own deck, which need not be in `decks`. Questions
    // are counted one by one if the text mentions `isActive`, a missing flag counting as on: of
    // three questions with one switched off, 2 count. Otherwise the stored count is taken, with
    // null as 0.
    TRY_LET(auto row,
            connection.query(
                "SELECT c.deck_id,c.id,c.title,c.created_at,"
                // Hardly a card has questions that are switched off.
                "CASE WHEN instr(c.recall_items,'\"isActive\"') THEN (SELECT count(*) FROM json_each(c.recall_items) "
                "WHERE coalesce(json_extract(value,'$.isActive'),1)=1) ELSE coalesce(c.recall_items_count,0) END,"
                "c.normalized_tags FROM local_cards c WHERE scope=?1 "
                "AND (deck_id IN (" THESE_DECKS
                ") OR id IN ( SELECT card_id FROM local_card_refs WHERE scope=?1 AND deck_id IN (" THESE_DECKS
                ") )) AND " CARD_VISIBLE " AND NOT " CARD_DELETED " ORDER BY c.deck_id",
                scope, decks));
    std::unordered_map<std::string, std::size_t> tags;
    WrittenList tag_lists;
    std::string text = "[", deck;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) break;
        TRY_LET(const std::string_view deck_id, row.view(0));
        // Works because the rows are sorted by deck id; unsorted, a deck would be begun several
        // times. An empty `deck` means that none has been begun yet.
        if (deck_id != deck) {
            // Between decks this closes the card list and the deck before, and opens the next:
            // decks a and b give `[["a","A",[...]],["b","B",[...]]]`.
            text += deck.empty() ? "[" : "]],[";
            deck = deck_id;
            TRY_LET(const auto title,
                    connection.first_text("SELECT title FROM local_decks WHERE scope=? AND id=?", scope, deck));
            append_json_string(text, deck);
            text += ',';
            append_json_string(text, title.value_or(""));
            text += ",[";
        } else {
            text += ',';
        }
        TRY_LET(const std::string_view id, row.view(1));
        TRY_LET(const std::string_view title, row.view(2));
        TRY_LET(const std::int64_t created_at, row.integer(3));
        TRY_LET(const std::int64_t recall_count, row.integer(4));
        TRY_LET(const std::string_view written_tags, row.view(5));
        // The size is taken before the insertion, so a new tag text gets the next free number,
        // which is its place in `tag_lists`: the first gets 0, another 1, and a repeat of the
        // first gives 0 again without an addition. Lists are the same if their text is.
        const auto [known, added] = tags.try_emplace(std::string(written_tags), tags.size());
        if (added) tag_lists.add(written_tags);
        text += '[';
        append_json_string(text, id);
        text += ',';
        append_json_string(text, title);
        for (const std::int64_t number : {created_at, recall_count, static_cast<std::int64_t>(known->second)}) {
            text.append(",").append(std::to_string(number));
        }
        text += ']';
    }
    // Without a card just the outer list is open, and one bracket ends it as `[]`. Otherwise the
    // card list, the last deck and the outer list are closed.
    return Cards{Json::verbatim(text + (deck.empty() ? "]" : "]]]")), std::move(tag_lists).json()};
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
            // The other members stay, so a refused test keeps whatever kind, status and times it
            // has.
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
    // Tests that the server reports as interrupted by a change of their route. The device's copy
    // is skipped below, leaving the server's entry to speak for it.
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
        // A test of a selection whose cards aren't all downloaded here is left out altogether, not
        // even kept as a hidden one.
        TRY_LET(const bool covered,
                selection_covers_work(connection, scope, std::string(work["deckId"].text()), "test", state.dump()));
        if (!covered || interrupted.contains(id)) continue;
        TRY_LET(const bool allowed, settle_test(connection, scope, access, id, state));
        // Put back before the test is sorted in, because `hidden_test` reads the status that
        // `settle_test` may have changed.
        work.set("state", std::move(state));
        if (allowed) {
            shown.push_back(std::move(work));
        } else {
            hidden.push_back(hidden_test(work));
        }
    }
    // Appended in the reverse of the order read: hidden tests a and b follow the server's entries
    // as b, a.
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
    Json profile = scopes.empty() ? Json() : std::move(scopes.front());

    TRY_LET(auto tests, server_tests(connection, scope, decks, access));
    // Needed before the next two steps: it chooses where the routes come from and how `Progress`
    // forms its keys, and `route_items` finds items just when the two agree.
    TRY_LET(const bool local_only, installation::owns_scope(connection, scope));
    TRY_LET(const Routes known_routes,
            local_only ? own_routes(connection, scope) : server_routes(connection, scope, decks));
    TRY_LET(const Progress progress, read_progress(connection, scope, decks, local_only));
    Json routes = route_items(known_routes, progress);
    // Has to come after `server_tests`, as it reads `tests` for interrupted ones and then appends
    // the hidden tests to it.
    TRY_LET(auto test_work, tests_on_device(connection, scope, decks, access, tests));

    TRY_LET(auto deck_list, list("SELECT json_object('id',id,'title',title,'folderId',folder_id,'kind',kind) "
                                 "FROM local_decks WHERE scope=?1 AND id IN (" THESE_DECKS ") ORDER BY title,id",
                                 scope, decks));
    TRY_LET(Cards cards, statistics_cards(connection, scope, decks));
    TRY_LET(auto folders, list("SELECT json_object('id',id,'title',title,'parentId',parent_id) FROM local_folders "
                               "WHERE scope=? ORDER BY title,id",
                               scope));
    // A deck without references has no row here. The references aren't filtered like the cards
    // above, so an id may have no counterpart in `cards`.
    TRY_LET(auto memberships,
            list("SELECT json_object('id',deck_id,'cardIds',json_group_array(card_id)) "
                 "FROM local_card_refs WHERE scope=?1 AND deck_id IN (" THESE_DECKS ") GROUP BY deck_id",
                 scope, decks));
    // UNION counts a deck once even if both halves have it: a and b in the catalog with b and c in
    // the list make 3.
    TRY_LET(const auto library_decks,
            connection.first_integer("SELECT count(*) FROM (SELECT deck_id FROM local_library_catalog_visible "
                                     "WHERE scope=?1 AND json_extract(metadata,'$.type') IN ('workspace','market') "
                                     // Those of programs aren't in the library's catalog.
                                     "UNION SELECT id FROM local_decks WHERE scope=?1 AND id IN (" THESE_DECKS "))",
                                     scope, decks));
    // Learning changes about these decks that aren't settled yet. In the installation's own scope
    // the outbox isn't asked and the number stays 0.
    std::optional<std::int64_t> pending = 0;
    if (!local_only) {
        // The plus keeps SQLite to the index of what is unsettled: the learning of years is far more.
        TRY_LET(pending,
                connection.first_integer("SELECT count(*) FROM local_outbox WHERE scope=?1 "
                                         "AND +entity_kind IN ('test_session','study_run','review_event') "
                                         "AND json_extract(payload,'$.deckId') IN (" THESE_DECKS ") AND " UNSETTLED(""),
                                         scope, decks));
    }

    TRY_LET(auto programs, downloads::program_statistics(connection, scope));

    // `entries` holds the server's tests together with the hidden ones of this device, while
    // `testWork` holds the device's tests whose details may be shown.
    return Json{
        {"scope", std::move(profile)},           {"entries", std::move(tests)},     {"testWork", std::move(test_work)},
        {"routes", std::move(routes)},           {"programs", std::move(programs)}, {"decks", std::move(deck_list)},
        {"cards", std::move(cards.decks)},       {"tags", std::move(cards.tags)},   {"folders", std::move(folders)},
        {"memberships", std::move(memberships)}, {"libraryDecks", library_decks},   {"pending", pending}};
}

}  // namespace library::learning
