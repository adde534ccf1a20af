/*
 * Shapes, checks and clears the learning data that is stored for decks and programs. Material is
 * reduced to the parts that matter for comparison or learning, incoming records pass one shared
 * check before they are stored, and the purges consult the outbox to decide which local work goes.
 * The functions here run their statements one after another without opening a transaction. A
 * caller that needs them to take effect together has to hold one around the call.
 */
#include <algorithm>
#include <array>

#include "base/identifier.h"
#include "library/learning.h"
#include "library/learning/internal.h"
#include "library/sync/records.h"

namespace library::learning {
namespace {

// Keeps the order of the items. Anything that isn't an array gives an empty array, so an absent
// list and an empty one look the same to the caller.
Json card_ids(const Json& items) {
    Json ids = Json::array();
    if (items.items()) {
        for (const Json& item : *items.items()) ids.push_back(item["cardId"]);
    }
    return ids;
}

}  // namespace

// Reduces a card to its active quizzes, and a route to its quiz policy, sections and loose cards,
// so titles and other fields don't show in the result. Null means another kind or no stored text;
// a stored card without quizzes gives an empty array instead, through the coalesce.
Result<Json> material_input(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                            const std::string& id) {
    const bool card = kind == "card";
    if (!card && kind != "route") return Json();
    TRY_LET(const std::optional<std::string> text,
            connection.first_text(card ? "SELECT coalesce(json_extract(bundle,'$.quizzes'),'[]') FROM local_cards "
                                         "WHERE scope=? AND id=?"
                                       : "SELECT structure FROM local_routes WHERE scope=? AND id=?",
                                  scope, id));
    if (!text) return Json();
    TRY_LET(const Json stored, Json::parse(*text));

    if (card) {
        Json quizzes = Json::array();
        if (stored.items()) {
            for (const Json& quiz : *stored.items()) {
                // Only a literal false drops a quiz; any other value of isActive keeps it.
                if (quiz["isActive"] != Json(false)) quizzes.push_back(quiz);
            }
        }
        return quizzes;
    }
    Json sections = Json::array();
    if (const Json::Array* stored_sections = stored["sections"].items()) {
        for (const Json& section : *stored_sections) {
            sections.push_back(Json::array({section["id"], card_ids(section["items"])}));
        }
    }
    // The position gives each part its meaning. A route with section s1 holding cards a and b, and
    // c outside the sections, becomes [policy, [["s1", ["a","b"]]], ["c"]]. Reordering cards
    // therefore changes the result too.
    return Json::array({stored["quizPolicy"], std::move(sections), card_ids(stored["unsectionedItems"])});
}

// Removes a deck's runs, tests and review events once nothing of them is left to send, then its
// import progress, coverage and review sessions.
Result<void> purge_deck(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    // A run or test is sent step by step, each on the revision that the one before led to: one unsent step keeps all.
#define KEPT(row, id)                                                                                                  \
    "EXISTS(SELECT 1 FROM local_outbox p WHERE p.scope=" row ".scope AND p.entity_id=" row "." id                      \
    " AND p.entity_kind IN ('test_session','study_run','review_event')"                                                \
    " AND " UNSETTLED("p.") ")"
    // KEPT looks for an unsettled outbox row with the same entity id. Of a run with three steps,
    // two settled and one not, the work row and all three outbox rows stay. Review events name
    // their deck in sourceDeckId rather than deckId, hence the separate statement.
    for (const char* statement : {
             "DELETE FROM local_learning_test_work AS w WHERE scope=?1 AND deck_id=?2 AND NOT " KEPT("w", "id"),
             "DELETE FROM local_learning_study_work AS w WHERE scope=?1 AND deck_id=?2 AND NOT " KEPT("w", "id"),
             "DELETE FROM local_outbox AS o WHERE scope=?1 AND entity_kind IN ('test_session','study_run') "
             "AND json_extract(payload,'$.deckId')=?2 AND NOT " KEPT("o", "entity_id"),
             "DELETE FROM local_outbox AS o WHERE scope=?1 AND entity_kind='review_event' "
             "AND json_extract(payload,'$.sourceDeckId')=?2 AND NOT " KEPT("o", "entity_id"),
         }) {
        TRY(connection.run(statement, scope, deck));
    }
#undef KEPT
    // These go even when unsent work was kept above. Without a coverage row, pending_decks lists
    // the deck for import again as soon as it is among the ready ones.
    for (const char* statement : {
             "DELETE FROM local_learning_bootstrap WHERE scope=? AND deck_id=?",
             "DELETE FROM local_learning_coverage WHERE scope=? AND deck_id=?",
             "DELETE FROM local_review_sessions WHERE scope=? AND json_extract(session_key,'$[0]')=?",
         }) {
        TRY(connection.run(statement, scope, deck));
    }
    return {};
}

// The upsert keeps a single row for each scope and overwrites its three values together, so the
// latest test and its completion time stay a pair.
Result<void> HistoryAccess::store(sql::Connection& connection, std::int64_t scope) const {
    TRY(connection.run("INSERT INTO local_learning_history_access VALUES (?,?,?,?) "
                       "ON CONFLICT(scope) DO UPDATE SET extended_history=excluded.extended_history,"
                       "latest_id=excluded.latest_id, latest_completed_at=excluded.latest_completed_at",
                       scope, extended_history, latest_id, latest_completed_at));
    return {};
}

// Finds the program participation through which a deck is learned. A complete download of a
// visible deck takes precedence and gives no participation, but while that download is in another
// state, such as 'stale', the program is used again. A deck that is excluded offline or has no
// local_decks row gives none either.
Result<std::optional<std::string>> program_for_deck(sql::Connection& connection, std::int64_t scope,
                                                    const std::string& deck) {
    TRY_LET(auto participation,
            connection.first_text(
                "SELECT participation_id FROM local_program_deck_learning_selected WHERE scope=?1 AND deck_id=?2 "
                "AND NOT EXISTS(SELECT 1 FROM local_library_catalog_visible c "
                "JOIN local_deck_downloads d USING(scope,deck_id) "
                "WHERE c.scope=?1 AND c.deck_id=?2 AND d.state='ready' AND d.thumbnails_complete=1) "
                "AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=?1 AND e.deck_id=?2) "
                "AND EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=?1 AND d.id=?2) "
                "LIMIT 1",
                scope, deck));
    return participation;
}

// The work rows are found through their unsettled outbox rows, which alone name the participation
// here. So this has to run before those rows are deleted or settled; work without such a row
// stays, and the outbox itself isn't touched.
Result<void> purge_program_work(sql::Connection& connection, std::int64_t scope, const std::string& participation) {
    constexpr std::array<std::pair<const char*, const char*>, 2> work = {{
        {"local_learning_test_work", "test_session"},
        {"local_learning_study_work", "study_run"},
    }};
    for (const auto& [table, kind] : work) {
        TRY(connection.run(std::string("DELETE FROM ") + table +
                               " AS w WHERE w.scope=?1 AND EXISTS("
                               "SELECT 1 FROM local_outbox o WHERE o.scope=w.scope AND o.entity_kind=?2 "
                               "AND o.entity_id=w.id AND json_extract(o.payload,'$.programParticipationId')=?3 "
                               "AND " IS_UNSETTLED ")",
                           scope, kind, participation));
    }
    return {};
}

// Checks only the envelope: a known kind, a valid id, an object as data and an unsigned revision.
// What the data contains isn't looked at. A review_state passes with with_review set and fails
// without it, while a study_run passes either way.
bool valid_record(const Json& record, bool with_review) {
    static constexpr std::array<std::string_view, 5> kinds = {"study_run", "route_item_progress", "route_progress",
                                                              "test_session", "assessment_definition"};
    const std::string_view kind = record["kind"].text();
    const bool known = std::ranges::find(kinds, kind) != kinds.end() ||
                       (with_review && (kind == "review_state" || kind == "review_event"));
    return known && valid_id(record["id"].text()) && record["data"].is_object() &&
           record["revision"].unsigned_integer().has_value();
}

// Stores the learning that came with a program's deck, under the participation, so it stays apart
// from the records that stage imports. The inserts replace nothing.
Result<void> store_program_deck(sql::Connection& connection, std::int64_t scope, const std::string& participation,
                                const std::string& deck, const Json& learning) {
    const Json::Array* entries = learning["entries"].items();
    const auto versions = review::Versions::decode(learning["reviewVersions"]);
    // Both are checked before the first write, and decoded versions are also what allows review
    // records below.
    if (!entries || !versions) return std::unexpected(LibraryError::Storage);

    TRY(connection.run("INSERT INTO local_program_deck_learning VALUES (?,?,?,?,?,?,?,?)", scope, participation, deck,
                       learning["timezone"].text(), learning["extendedTestHistory"] == Json(true), versions->algorithm,
                       versions->parameters, versions->eligibility));
    for (const Json& entry : *entries) {
        // An invalid entry ends the call after earlier ones were already inserted; the caller must
        // roll back to get rid of them.
        if (!valid_record(entry, true)) return std::unexpected(LibraryError::Storage);
        TRY(connection.run("INSERT INTO local_program_deck_learning_records VALUES (?,?,?,?,?,?)", scope, participation,
                           deck, entry["kind"].text(), entry["id"].text(), entry.dump()));
    }
    return {};
}

}  // namespace library::learning
