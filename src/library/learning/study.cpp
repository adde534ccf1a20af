/*
 * Works out where the study of a route stands and which route of a deck to go on with. A route's
 * definition comes from the installation if it has one, else from the server's records. Its state
 * comes from the newest run kept on this device; the server's progress is read when there is no
 * such run. Edits still on their way to the definition stop the request before that. The other
 * checks tell whether a selection has the cards of some work and whether a change was refused.
 */
#include "library/installation.h"
#include "library/installation/definition.h"
#include "library/learning/internal.h"

namespace library::learning {
namespace {

// `latest_work` selects its columns in the order of these members; keep the two in step.
struct StudyWork {
    std::string id;
    std::int64_t revision = 0;
    std::string run;
    std::optional<std::int64_t> server_base_revision;
};

Result<std::optional<StudyWork>> latest_work(sql::Connection& connection, std::int64_t scope,
                                             const std::string& route) {
    return connection.row<StudyWork>("SELECT id,revision,run,server_base_revision FROM local_learning_study_work "
                                     "WHERE scope=? AND route_id=? ORDER BY revision DESC LIMIT 1",
                                     scope, route);
}

struct RouteDefinition {
    std::string deck;
    Json study;
};

Result<RouteDefinition> study_definition(sql::Connection& connection, std::int64_t scope, const std::string& route) {
    // The installation's own definition comes first, and with it the server's records aren't
    // looked at.
    TRY_LET(const auto local, installation::definition(connection, scope, route));
    if (local) return RouteDefinition{local->deck_id, local->learning["study"]};

    static const std::string statement =
        "SELECT deck_id,entry FROM local_learning_read_records WHERE scope=?1 AND kind='assessment_definition' "
        "AND id=?2 AND deck_id IN (" +
        learning_decks + ")";
    TRY_LET(auto record, connection.row<std::string, Json>(statement, scope, route));
    if (!record) {
        // Another device may have deleted the deck while it was studied here: no connection brings that back.
        TRY_LET(const auto gone, connection.first_integer(
                                     "SELECT 1 FROM local_server_shadows s WHERE s.scope=? AND s.entity_kind='route'"
                                     " AND s.entity_id=? AND (json_extract(s.canonical_json,'$.action')='deleted'"
                                     " OR EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=s.scope"
                                     " AND a.deck_id=json_extract(s.canonical_json,'$.deckId')))",
                                     scope, route));
        // `gone` has a value if the server's copy of the route is marked deleted or its deck has
        // an entry in `local_material_access`. Otherwise the definition just isn't here, which is
        // told apart by its own error.
        return std::unexpected(gone ? LibraryError::Missing : LibraryError::StudyDownload);
    }
    auto& [deck, entry] = *record;
    return RouteDefinition{std::move(deck), entry["data"]["study"]};
}

// What isn't a string is bound as NULL. In SQL a comparison with NULL is not true, so `id=?` then
// finds no row, which `study_state` relies on where no run is named.
sql::Value text_or_null(const Json& value) {
    return value.is_string() ? sql::Value(*value.string()) : sql::Value(sql::Null{});
}

Json first_of(std::vector<Json> values) { return values.empty() ? Json() : std::move(values.front()); }

}  // namespace

// Fails while an edit that changes learning hasn't come back in the server's definition. That is
// so if it isn't applied yet, or if its revision lies beyond the deck's coverage: applied as 12 it
// waits with coverage at 10 and passes with coverage at 12. Without a definition record for the
// route nothing is held back. `cards` tells whether edits of the route's cards count too.
Result<void> awaiting_learning_edit(sql::Connection& connection, std::int64_t scope, const std::string& route,
                                    CardEdits cards) {
    TRY_LET(const auto waiting,
            connection.first_integer(
                "SELECT EXISTS ( SELECT 1 FROM local_learning_read_records r "
                "JOIN local_learning_read_coverage c USING(scope,deck_id) "
                "JOIN local_outbox o ON o.scope=r.scope AND o.sync_retired=0 AND o.entity_kind IN ('route','card') "
                "WHERE r.scope=?1 AND r.kind='assessment_definition' AND r.id=?2 "
                "AND json_extract(o.payload,'$.learningChanged')=1 "
                "AND (coalesce(json_extract(o.sync_receipt,'$.status'),'')!='applied' "
                "OR coalesce(json_extract(o.sync_receipt,'$.revision'),0)>c.position) "
                "AND ((o.entity_kind='route' AND o.entity_id=r.id) OR (?3 AND o.entity_kind='card' AND EXISTS ("
                " SELECT 1 FROM json_each(r.entry,'$.data.study.route.items') i "
                "WHERE json_extract(i.value,'$.cardId')=o.entity_id ))) )",
                scope, route, cards == CardEdits::Counted));
    if (waiting == 1) return std::unexpected(LibraryError::LearningChangesPending);
    return {};
}

// Tells whether the cards that a test or study run uses are all among the selection's downloads
// here. Decks of another kind, and the installation's own scope, pass without a look at the cards.
Result<bool> selection_covers_work(sql::Connection& connection, std::int64_t scope, const std::string& deck,
                                   std::string_view kind, const std::string& work) {
    TRY_LET(const auto selection,
            connection.first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_decks WHERE scope=? AND id=? AND kind='selection')", scope, deck));
    if (selection != 1) return true;
    TRY_LET(const bool installation, installation::owns_scope(connection, scope));
    if (installation) return true;

    TRY_LET(const auto program, program_for_deck(connection, scope, deck));
    // A test names its cards in two places, the attempts and the sections, and both are checked; a
    // study run names them in its items.
    const std::string cards =
        kind == "test" ? "SELECT json_extract(item.value,'$.definition.card.id') AS card_id "
                         "FROM json_each(?3,'$.attempts') item UNION SELECT card.value "
                         "FROM json_each(?3,'$.sections') section JOIN json_each(section.value,'$.cardIds') card"
                       : "SELECT json_extract(item.value,'$.cardId') AS card_id FROM json_each(?3,'$.items') item";
    // A card passes if it was downloaded for the deck itself, or for its program while the deck
    // still refers to it. One card that does neither makes the result false. Work without cards
    // passes, and a card id that is null fails, as it equals no downloaded id.
    TRY_LET(const auto covered,
            connection.first_integer(
                "SELECT NOT EXISTS(SELECT 1 FROM (" + cards +
                    ") item WHERE NOT EXISTS( SELECT 1 FROM local_download_members m "
                    "WHERE m.scope=?1 AND m.deck_id IN (?2,?4) AND m.kind='card' AND m.entity_id=item.card_id "
                    "AND (m.deck_id=?2 OR EXISTS(SELECT 1 FROM local_card_refs r "
                    "WHERE r.scope=m.scope AND r.deck_id=?2 AND r.card_id=item.card_id))))",
                scope, deck, work, program));
    return covered == 1;
}

// Of several refused changes to one thing the earliest in the outbox gives the code; retired ones
// don't count.
Result<Json> refusal_code(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                          const std::string& id) {
    TRY_LET(auto code,
            connection.row<std::string>("SELECT json_extract(sync_receipt,'$.code') FROM local_outbox "
                                        "WHERE scope=? AND entity_kind=? AND entity_id=? AND sync_retired=0 "
                                        "AND json_extract(sync_receipt,'$.status') IN ('conflict','rejected') "
                                        "ORDER BY sequence LIMIT 1",
                                        scope, kind, id));
    return Json(std::move(code));
}

Result<Json> study_state(sql::Connection& connection, std::int64_t scope, const std::string& route, std::int64_t utc) {
    // Comes first so that study doesn't go on with a definition that is about to change. Edits of
    // cards alone don't hold it back here.
    TRY(awaiting_learning_edit(connection, scope, route, CardEdits::Ignored));
    TRY_LET(const RouteDefinition definition, study_definition(connection, scope, route));
    const std::string& deck = definition.deck;
    const Json& study = definition.study;

    TRY_LET(const auto work, latest_work(connection, scope, route));
    if (work) {
        TRY_LET(const Json problem, refusal_code(connection, scope, "study_run", work->id));
        TRY_LET(const auto interrupted,
                connection.first_integer(
                    "SELECT EXISTS(SELECT 1 FROM local_learning_read_records WHERE scope=? AND kind='study_run' "
                    "AND id=? AND json_extract(entry,'$.data.interruptedReason')='learning_route_updated')",
                    scope, work->id));
        Json answer{{"deckId", deck},
                    {"workRevision", work->revision},
                    {"serverRevision", work->server_base_revision},
                    {"utc", utc},
                    {"definition", study}};
        // Any of three signs is enough: the server's record of the run, the definition naming it,
        // or the refusal of the run for a stale definition. The answer then goes without `state`,
        // and leaves before the check of the cards, so missing downloads don't turn it into an
        // error.
        if (interrupted == 1 || study["interruptedRunId"] == Json(work->id) ||
            problem.text() == "stale_learning_definition") {
            answer.set("interrupted", true);
            return answer;
        }
        TRY_LET(const bool covered, selection_covers_work(connection, scope, deck, "study", work->run));
        if (!covered) return std::unexpected(LibraryError::Forbidden);
        TRY_LET(Json run, Json::parse(work->run));
        answer.set("state", std::move(run));
        answer.set("problem", problem);
        return answer;
    }

    TRY_LET(auto progress_entries,
            connection.rows<Json>("SELECT entry FROM local_learning_read_records WHERE scope=?1 AND deck_id=?2 "
                                  "AND kind='route_progress' AND json_extract(entry,'$.data.routeId')=?3",
                                  scope, deck, route));
    const Json progress = first_of(std::move(progress_entries))["data"];
    // The run that is under way, else the finished one opened last.
    TRY_LET(auto runs,
            connection.rows<Json>(
                "SELECT entry FROM local_learning_read_records WHERE scope=?1 AND deck_id=?2 AND kind='study_run' "
                "AND json_extract(entry,'$.data.routeId')=?3 AND (id=?4 OR (?4 IS NULL AND ?5 IS NOT NULL "
                "AND json_extract(entry,'$.data.status')='completed')) "
                "ORDER BY json_extract(entry,'$.data.lastOpenedAt') DESC,id DESC LIMIT 1",
                scope, deck, route, text_or_null(progress["activeRunId"]), text_or_null(progress["completedAt"])));
    // Null if the route has neither an active run nor a completion time, as the query then matches
    // nothing.
    const Json entry = first_of(std::move(runs));
    // The server tells of the interrupted run until the route is begun anew on it; what was done without it came as
    // whole runs.
    TRY_LET(const auto interrupted_at,
            connection.first_text("SELECT json_extract(entry,'$.data.lastOpenedAt') FROM local_learning_read_records "
                                  "WHERE scope=? AND deck_id=? AND kind='study_run' AND id=?",
                                  scope, deck, text_or_null(study["interruptedRunId"])));
    // The times are compared as text, which works while both are written in one layout: an
    // interrupted run opened at 10:00 and an entry opened at 11:30 the same day give true. Without
    // an interrupted run there is no `interrupted_at`, and the result is false.
    const bool finished_since = interrupted_at && entry["data"]["lastOpenedAt"].text() > *interrupted_at;
    // `workRevision` 0 stands for no run on this device. `interrupted` takes all three: no active
    // run, a definition marked so, and nothing finished since.
    return Json{
        {"deckId", deck},
        {"workRevision", 0},
        {"serverRevision", entry["revision"]},
        {"utc", utc},
        {"definition", study},
        {"progress", progress},
        {"entry", entry},
        {"interrupted", progress["activeRunId"].is_null() && study["interrupted"] == Json(true) && !finished_since}};
}

Result<Json> study_entry(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    // Joins the newest run of each route on this device, if unfinished, with the active progress
    // told by the server. A route with any run here is left out of the second part, so one
    // finished here isn't offered again from a server record. The route touched last wins; at
    // equal times the higher outbox sequence does, 42 before 41, and a server row counts as 0. A
    // deck outside the learning decks gives no rows.
    static const std::string statement =
        "SELECT route_id FROM ( SELECT w.route_id, json_extract(w.run,'$.lastOpenedAt') touched, "
        // Two routes may be opened within one second.
        "(SELECT max(sequence) FROM local_outbox o WHERE o.scope=w.scope AND o.entity_kind='study_run' "
        "AND o.entity_id=w.id) step "
        "FROM local_learning_study_work w WHERE w.scope=?1 AND w.deck_id=?2 "
        "AND json_extract(w.run,'$.completedAt') IS NULL AND NOT EXISTS (SELECT 1 FROM local_learning_study_work recent "
        "WHERE recent.scope=w.scope AND recent.route_id=w.route_id AND recent.revision>w.revision) "
        "UNION ALL SELECT json_extract(r.entry,'$.data.routeId'), json_extract(r.entry,'$.data.lastOpenedAt'), 0 "
        "FROM local_learning_read_records r WHERE r.scope=?1 AND r.deck_id=?2 AND r.kind='route_progress' "
        "AND json_extract(r.entry,'$.data.activeRunId') IS NOT NULL "
        "AND NOT EXISTS (SELECT 1 FROM local_learning_study_work w "
        "WHERE w.scope=r.scope AND w.route_id=json_extract(r.entry,'$.data.routeId')) ) WHERE ?2 IN (" +
        learning_decks + ") ORDER BY touched DESC,step DESC,route_id LIMIT 1";
    TRY_LET(const auto route, connection.first_text(statement, scope, deck));
    return Json(route);
}

}  // namespace library::learning
