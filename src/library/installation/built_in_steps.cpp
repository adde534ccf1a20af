/*
 * Takes the cards of the built-in deck out of archived runs and tests, then rewrites the row or
 * deletes it when nothing is left. The card ids and the selections are read from `from`, while the
 * rows changed are those of `to`. So this has to run after the histories were moved, while the
 * decks can still be found in `from`.
 */
#include "library/installation/built_in_steps.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "base/json_list.h"
#include "library/context.h"

namespace library::installation_history {
namespace {

using Cards = std::set<std::string, std::less<>>;

// Takes both shapes: plain card ids, as in a test's sections, and objects with a `cardId`, as in a
// run's items. The order stays.
Json without(const Json& items, const Cards& cards) {
    Json kept = Json::array();
    for (const Json& item : elements(items)) {
        if (!cards.contains((item.is_string() ? item : item["cardId"]).text())) kept.push_back(item);
    }
    return kept;
}

// Answers whether anything of the run is left to tell the server.
bool leave_run(Json& run, const Cards& cards) {
    // Who stood on a built-in card goes on from the card opened before it.
    Json current;
    // `current` ends as the last opened item of an own card up to the former current one or,
    // failing that, the first one after it. With A, B and C opened and B built in and current, A
    // is chosen; were A built in too, it would be C.
    bool passed = false;
    for (const Json& item : elements(run["items"])) {
        const bool kept = !cards.contains(item["cardId"].text()) && !item["openedAt"].is_null();
        if (kept && (!passed || current.is_null())) current = item["id"];
        passed = passed || item["id"] == run["currentItemId"];
    }
    if (current.is_null()) return false;
    if (current != run["currentItemId"]) {
        run.set("currentItemId", current);
        // The attempt went with the item that was current before, so it can't stay beside another
        // one.
        run.set("currentAttemptId", Json());
    }
    run.set("items", without(run["items"], cards));
    Json route = run["route"];
    route.set("items", without(route["items"], cards));
    run.set("route", std::move(route));
    return true;
}

bool leave_test(Json& test, const Cards& cards) {
    const std::int64_t current = test["currentPosition"].integer().value_or(1);
    std::int64_t position = 0;
    std::int64_t passed = 0;
    Json attempts = Json::array();
    for (Json attempt : elements(test["attempts"])) {
        if (cards.contains(attempt["definition"]["card"]["id"].text())) continue;
        // Compared before the attempt is renumbered, since `current` counts in the old positions.
        // With built-in cards at 2 and 4 of 5 and 4 current, the attempts 1, 3 and 5 become 1, 2
        // and 3; two are passed, so 3 becomes current.
        if (attempt["position"].integer().value_or(0) < current) ++passed;
        attempt.set("position", ++position);
        attempts.push_back(std::move(attempt));
    }
    if (position == 0) return false;
    test.set("attempts", std::move(attempts));
    // The cap matters when every remaining attempt came before the former position: one more than
    // those passed would point behind the last.
    test.set("currentPosition", std::min(passed + 1, position));
    Json sections = Json::array();
    for (Json section : elements(test["sections"])) {
        if (section.contains("cardIds")) section.set("cardIds", without(section["cardIds"], cards));
        sections.push_back(std::move(section));
    }
    test.set("sections", std::move(sections));
    return true;
}

}  // namespace

Result<void> leave_built_in_steps(sql::Connection& connection, std::int64_t from, std::int64_t to) {
    TRY_LET(const auto built_in, connection.rows<std::string>("SELECT id FROM local_cards WHERE scope=? AND deck_id=?",
                                                              from, installer_deck_id));
    const Cards cards(built_in.begin(), built_in.end());
    struct History {
        std::string table, column;
        bool (*leave)(Json& work, const Cards& cards);
    };
    for (const auto& [table, column, leave] : {History{"local_installation_study_history", "run", leave_run},
                                               History{"local_installation_test_history", "test", leave_test}}) {
        TRY_LET(
            const auto done,
            connection.rows<std::string, std::string>(
                "SELECT id," + column + " FROM " + table +
                    " WHERE scope=?2 AND deck_id IN (SELECT id FROM local_decks WHERE scope=?1 AND kind='selection')",
                from, to));
        for (const auto& [id, written] : done) {
            const auto names = [&](const std::string& card) { return written.find(card) != std::string::npos; };
            // A search of the raw text spares parsing the work that names no built-in card.
            if (std::ranges::none_of(cards, names)) continue;
            TRY_LET(Json work, Json::parse(written));
            if (leave(work, cards)) {
                TRY(connection.run("UPDATE " + table + " SET " + column + "=? WHERE scope=? AND id=?", work.dump(), to,
                                   id));
            } else {
                TRY(connection.run("DELETE FROM " + table + " WHERE scope=? AND id=?", to, id));
            }
        }
    }
    return {};
}

}  // namespace library::installation_history
