/*
 * Turns outbox rows whose receipt says conflict or rejected into JSON items that set the local
 * version beside the server's and tell which of them may be kept. conflicts() reads the rows in
 * one query and passes each to conflict_item(), which chooses the shape by the kind of entity:
 * learning gets a short summary, content its recorded versions. card_conflict() cuts the oldest of
 * these items down for one card. card_conflicts() has a query of its own and compares the parts of
 * each card. A failed query ends the call with its error.
 */
#include "library/sync/conflicts.h"

#include "library/decks.h"
#include "library/program/materials.h"
#include "library/sync/card_merge.h"
#include "library/sync/records.h"
#include "library/visibility.h"
#include "library/workspace.h"

namespace library::sync {

namespace {

// One row of the query in conflicts(), with the fields in the order of its columns. Except for
// ratings, local and local_sequence belong to the entity's newest unsettled operation: refused at
// 5 and edited again at 8, the row has operation 5 and local_sequence 8.
struct Refused {
    std::string operation;
    std::string kind;
    std::string id;
    Json receipt;
    Json base;
    Json local;
    Json server;
    std::int64_t local_sequence = 0;
};

struct ConflictingCard {
    std::string id;
    std::string deck;
    std::string title;
    Json bundle;
    Json base;
    Json server;
    // Set when the operation's payload names a participation. Such a card is listed even if
    // CARD_VISIBLE alone would leave it out.
    std::optional<std::string> participation;
};

struct Choices {
    bool local = false;
    bool server = false;
    bool both = false;
};

Json item(const Refused& row, Json base, Json local, Json server, const Choices& choices) {
    return Json{{"operationId", row.operation},
                {"kind", row.kind},
                {"id", row.id},
                {"localSequence", row.local_sequence},
                {"base", std::move(base)},
                {"local", std::move(local)},
                {"server", std::move(server)},
                {"reason", row.receipt["code"]},
                {"canKeepLocal", choices.local},
                {"canKeepServer", choices.server},
                {"canKeepBoth", choices.both}};
}

// Learning can't be merged: the server's version is kept.
constexpr Choices server_only{.server = true};

// Any kind but test_session is looked up as a study run, so the caller must pass no kind besides
// these two.
Result<Json> learning_item(sql::Connection& connection, std::int64_t scope, const Refused& row) {
    const char* title = row.kind == "test_session"
                            ? "SELECT json_extract(test,'$.routeTitle') FROM local_learning_test_work"
                              " WHERE scope=? AND id=?"
                            : "SELECT json_extract(run,'$.route.title') FROM local_learning_study_work"
                              " WHERE scope=? AND id=?";
    TRY_LET(auto shown, connection.first_text(title, scope, row.id));
    TRY_LET(const auto entry,
            connection.row<Json>("SELECT entry FROM local_learning_server_records WHERE scope=? AND kind=? AND id=?",
                                 scope, row.kind, row.id));
    // With no entry for the attempt the record is null, and the item then shows revision 0 and the
    // action "deleted".
    const Json record = entry.value_or(Json());
    return item(row, nullptr, Json{{"title", std::move(shown).value_or("Учебная попытка")}},
                Json{{"revision", record["revision"].integer().value_or(0)},
                     {"title", record["data"]["routeTitle"]},
                     {"action", record.is_null() ? "deleted" : "upsert"}},
                server_only);
}

// A selection is edited in several operations, so its payload alone would show only a part of it.
Result<void> show_selection(sql::Connection& connection, std::int64_t scope, Refused& row) {
    TRY_LET(const auto deck,
            connection.row<Json>(std::string(deck_summary_query) + " WHERE d.scope=? AND d.id=?", scope, row.id));
    // A deck that is gone here, or is no selection, keeps the payload of its newest operation.
    if (!deck || (*deck)["kind"].text() != "selection") return {};
    for (const char* key : {"title", "description", "folderId", "cardIds"}) row.local.set(key, (*deck)[key]);
    return {};
}

// A copy needs its deck, which may have been deleted here after the edit.
Result<bool> can_copy(sql::Connection& connection, std::int64_t scope, const Refused& row) {
    // The notes of a program are its own.
    if (row.kind != "card" || !row.local["bundle"].is_object() || row.local["programParticipationId"].is_string()) {
        return false;
    }
    // The deck is the one named in the server's record, not in the local payload: if the card was
    // moved elsewhere meanwhile, its new deck has to be here.
    return row_exists(connection, scope, "deck", row.server["deckId"].text());
}

Result<Json> conflict_item(sql::Connection& connection, std::int64_t scope, Refused row) {
    if (row.kind == "review_event") {
        return item(row, nullptr,
                    Json{{"title", "Оценка повторения"},
                         {"rating", row.local["rating"]},
                         {"actionUtc", row.local["actionUtc"]}},
                    Json{{"revision", 0}, {"title", "Расписание повторений"}}, server_only);
    }
    if (row.kind == "program_learning") {
        // Until the program is ready here, none of the three choices is offered. The revision
        // given is the workspace's, not that of a server record.
        TRY_LET(const bool ready, program::is_ready(connection, scope, row.id));
        TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
        return item(row, nullptr, Json{{"title", "Действие в учебной программе"}},
                    Json{{"revision", revision}, {"title", "Текущее прохождение"}}, Choices{.server = ready});
    }
    if (row.kind == "test_session" || row.kind == "study_run") return learning_item(connection, scope, row);
    if (row.kind == "deck") {
        if (row.receipt["code"].text() == "deck_archive_already_installed") {
            // No side can be kept, so all choices stay off. The deck that the receipt names is
            // added under a key of its own.
            Json installed = item(row, nullptr, row.local, nullptr, {});
            installed.set("installedDeck", row.receipt["installedDeck"]);
            return installed;
        }
        if (row.local["action"].text() != "delete") TRY(show_selection(connection, scope, row));
    }
    // Overwriting the server needs a true conflict and an entity that still stands there. A
    // rejected operation, or one whose entity the server deleted or blocked, isn't open.
    const bool open = row.receipt["status"].text() == "conflict" && row.server["action"].text() == "upsert";
    TRY_LET(const bool copy, can_copy(connection, scope, row));
    // An update of a card that met a newer version may keep local or server, and both if
    // can_copy() agrees. Had the server deleted the card, its record would still be there but not
    // open, so only server remains. If the card's newest operation is its creation, local is ruled
    // out even when open.
    const Choices choices{.local = open && (row.kind != "card" || row.local["action"].text() != "create"),
                          .server = !row.server.is_null(),
                          .both = open && copy};
    return item(row, row.base, row.local, row.server, choices);
}

}  // namespace

// Gives an item for each refused operation, not for each entity: two refused edits of one deck
// make two items that show the same newest local version. Naming a card together with
// Listed::WithoutCards leaves nothing, as the two filters exclude each other.
Result<Json::Array> conflicts(sql::Connection& connection, std::int64_t scope, const std::optional<std::string>& card,
                              Listed listed) {
// clang-format off
// A later edit of the same entity holds its newest version. Every rating stands for itself.
#define NEWEST(column, own)                                                                                            \
    "CASE o.entity_kind WHEN 'review_event' THEN " own " ELSE (SELECT " column " FROM local_outbox p"                   \
    " WHERE p.scope=o.scope AND p.entity_kind=o.entity_kind AND p.entity_id=o.entity_id AND " UNSETTLED("p.")          \
    " ORDER BY p.sequence DESC LIMIT 1) END"
    TRY_LET(auto refused, connection.rows<Refused>(
        "SELECT o.operation_id,o.entity_kind,o.entity_id,o.sync_receipt,o.server_base_json,"
        NEWEST("p.payload", "o.payload") ",s.canonical_json," NEWEST("p.sequence", "o.sequence")
        " FROM local_outbox o LEFT JOIN local_server_shadows s"
        " ON s.scope=o.scope AND s.entity_kind=o.entity_kind AND s.entity_id=o.entity_id"
        " WHERE o.scope=?1 AND " IS_UNSETTLED " AND json_extract(o.sync_receipt,'$.status') IN ('conflict','rejected')"
        " AND (?2 IS NULL OR (o.entity_kind='card' AND o.entity_id=?2)) AND (NOT ?3 OR o.entity_kind!='card')"
        " ORDER BY o.sequence",
        scope, card, listed == Listed::WithoutCards));
// clang-format on
#undef NEWEST
    Json::Array items;
    for (Refused& row : refused) {
        TRY_LET(Json item, conflict_item(connection, scope, std::move(row)));
        items.push_back(std::move(item));
    }
    return items;
}

// Looks at the card's oldest refused operation only. Without may_create both choices are off,
// whatever the item says.
Result<Json> card_conflict(sql::Connection& connection, std::int64_t scope, const std::string& card, bool may_create) {
    TRY_LET(const auto items, conflicts(connection, scope, card));
    if (items.empty()) return Json();
    const Json& item = items.front();
    const Json& server = item["server"];
    TRY_LET(const auto withdrawn,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_material_access WHERE scope=? AND deck_id=?)",
                                     scope, server["deckId"].text()));
    // Stricter than conflict_item(): a card that the server deleted can have canKeepServer in its
    // item, yet is refused here because its action isn't "upsert". So is one whose deck has a row
    // in local_material_access.
    const bool allowed = may_create && withdrawn != 1 && server["action"].text() == "upsert";
    return Json{{"operationId", item["operationId"]},
                {"serverRevision", server["revision"]},
                {"localSequence", item["localSequence"]},
                {"canKeepLocal", allowed && item["canKeepLocal"] == Json(true)},
                {"canKeepServer", allowed && item["canKeepServer"] == Json(true)}};
}

// Takes the oldest create or update in conflict of each card: with conflicts at 4 and 9 the card
// appears once, with the base kept at 4. The bundle is the card as it stands now, so later edits
// are in the comparison. Cards that are gone here drop out through the join.
Result<Json> card_conflicts(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(
        const auto conflicts,
        connection.rows<ConflictingCard>(
            "WITH first_conflict(sequence) AS (SELECT min(sequence) FROM local_outbox WHERE scope=?1"
            " AND entity_kind='card' AND sync_retired=0 AND action IN ('create','update')"
            " AND json_extract(sync_receipt,'$.status')='conflict' GROUP BY entity_id)"
            " SELECT c.id,c.deck_id,c.title,c.bundle,o.server_base_json,s.canonical_json,"
            "json_extract(o.payload,'$.programParticipationId')"
            " FROM first_conflict f JOIN local_outbox o ON o.sequence=f.sequence"
            " JOIN local_cards c ON c.scope=o.scope AND c.id=o.entity_id"
            " LEFT JOIN local_server_shadows s ON s.scope=o.scope AND s.entity_kind='card' AND s.entity_id=o.entity_id"
            " WHERE (" CARD_VISIBLE " OR json_type(o.payload,'$.programParticipationId')='text') AND " CARD_ACCESSIBLE
            " ORDER BY o.sequence",
            scope));
    Json cards = Json::array();
    for (const ConflictingCard& card : conflicts) {
        cards.push_back(Json{{"id", card.id},
                             {"deckId", card.deck},
                             {"title", card.title},
                             {"programParticipationId", card.participation},
                             {"parts", card_merge::conflict_parts(card.base["data"]["bundle"], card.bundle,
                                                                  card.server["data"]["bundle"])}});
    }
    return cards;
}

}  // namespace library::sync
