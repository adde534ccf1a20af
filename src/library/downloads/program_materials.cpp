/*
 * Reads what a downloaded program holds and shapes it as JSON. program_materials takes the stored
 * snapshot, works out which bound decks can't be used, and keeps those decks with their cards and
 * routes out of its lists. program_statistics goes over the ready programs instead, collects decks
 * and tags in SQL and then asks program::view for the cycles of each. Both rest on
 * local_download_members, which links a program to its material.
 */
#include "library/downloads/program_materials.h"

#include <algorithm>

#include "library/card_summary.h"
#include "library/decks.h"
#include "library/downloads/program_roots.h"
#include "library/downloads/roots.h"
#include "library/program/projection.h"
#include "library/visibility.h"
#include "library/workspace.h"
#include "library/written_list.h"

namespace library::downloads {

// Starts from the decks the program is bound to, so one that never arrived is reported too. If A
// is here, B wasn't downloaded and C is here but excluded from offline use, the answer is B and C.
// A member row without its local_decks row counts as not here.
Result<std::vector<Json>> program_unavailable_decks(sql::Connection& connection, std::int64_t scope,
                                                    const std::string& id) {
    return connection.rows<Json>(
        "SELECT json_quote(p.deck) FROM (" PROGRAM_DECK_BINDINGS ") p WHERE p.scope=? AND p.participation_id=?"
        " AND (NOT EXISTS(SELECT 1 FROM local_download_members m"
        " JOIN local_decks d ON d.scope=m.scope AND d.id=m.entity_id"
        " WHERE m.scope=p.scope AND m.deck_id=p.participation_id AND m.kind='deck' AND d.id=p.deck)"
        " OR EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=p.scope AND e.deck_id=p.deck))",
        scope, id);
}

Result<Json> program_materials(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    TRY_LET(const auto text,
            connection.first_text("SELECT pm.snapshot FROM local_program_materials pm JOIN local_deck_downloads d"
                                  " ON d.scope=pm.scope AND d.deck_id=pm.participation_id"
                                  " WHERE pm.scope=? AND pm.participation_id=? AND (" USABLE_PROGRAM_ROOT ")",
                                  scope, id));
    if (!text) return std::unexpected(LibraryError::Missing);
    TRY_LET(Json program, Json::parse(*text));

    TRY_LET(auto unavailable, program_unavailable_decks(connection, scope, id));
    // Just the excluded decks, where unavailable also holds those not downloaded. The restore
    // filter below needs them apart.
    TRY_LET(const auto online_only,
            connection.rows<Json>("SELECT json_quote(p.deck) FROM (" PROGRAM_DECK_BINDINGS ") p"
                                  " JOIN local_offline_exclusions e ON e.scope=p.scope AND e.deck_id=p.deck"
                                  " WHERE p.scope=? AND p.participation_id=?",
                                  scope, id));
    // Bound as one JSON text that json_each unpacks in the queries below. An empty list is '[]',
    // and NOT IN over no rows leaves nothing out.
    const std::string left_out = Json::array(std::move(unavailable)).dump();

    WrittenList decks;
    // Put together once and reused, since the ids are bound as parameters and the text doesn't
    // change.
    static const std::string decks_sql =
        std::string(deck_summary_query) +
        " JOIN local_download_members m ON m.scope=d.scope AND m.kind='deck' AND m.entity_id=d.id"
        " WHERE m.scope=? AND m.deck_id=? AND d.id NOT IN (SELECT value FROM json_each(?)) ORDER BY d.title,d.id";
    TRY(decks.add_rows(connection, decks_sql, scope, id, left_out));
    WrittenList cards;
    // The column after CARD_SUMMARY goes with the "protected" name in the braces, so the two have
    // to be changed together.
    TRY(add_cards(cards, {"protected"}, connection,
                  "SELECT " CARD_SUMMARY ",json_extract(m.learning,'$.programNote.protectedCard')" CARD_SOURCE
                  "JOIN local_download_members m ON m.scope=c.scope AND m.kind='card' AND m.entity_id=c.id"
                  " WHERE m.scope=? AND m.deck_id=? AND c.deck_id NOT IN (SELECT value FROM json_each(?))"
                  " AND NOT " CARD_DELETED " ORDER BY c.title,c.id",
                  scope, id, left_out));
    WrittenList routes;
    // The route's own deck is in ownerDeckId. deck_id holds the program's id here, so a test on it
    // would leave no route out.
    TRY(routes.add_rows(connection,
                        "SELECT json_object('id',entity_id,'deckId',json_extract(learning,'$.ownerDeckId'),"
                        "'structure',json_extract(learning,'$.structure'),"
                        "'isDefault',json_extract(learning,'$.defaultRoute')) FROM local_download_members"
                        " WHERE scope=? AND deck_id=? AND kind='route' AND json_extract(learning,'$.ownerDeckId')"
                        " NOT IN (SELECT value FROM json_each(?)) ORDER BY entity_id",
                        scope, id, left_out));
    TRY_LET(auto learning_decks,
            connection.rows<Json>(
                "SELECT json_quote(entity_id) FROM local_download_members WHERE scope=? AND deck_id=? AND kind='deck'"
                " AND json_extract(learning,'$.programDeck')=1 AND entity_id NOT IN (SELECT value FROM json_each(?))",
                scope, id, left_out));

    // Keeps the snapshot's order and drops the online-only decks: with A and B to restore and B
    // excluded, A remains. Without a list in the snapshot the result is empty. This has to read
    // program before it is moved into the answer.
    Json restoring = Json::array();
    if (const Json::Array* restored = program["localRestoreDeckIds"].items()) {
        for (const Json& deck : *restored) {
            if (std::ranges::find(online_only, deck) == online_only.end()) restoring.push_back(deck);
        }
    }
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    return Json{{"cards", std::move(cards).json()},
                {"decks", std::move(decks).json()},
                {"folders", Json::array()},
                {"learningDecks", Json::array(std::move(learning_decks))},
                {"onlineOnlyDeckIds", Json::array(online_only)},
                {"pendingOperations", 0},
                {"program", std::move(program)},
                {"restoringDeckIds", std::move(restoring)},
                {"revision", revision},
                {"routes", std::move(routes).json()}};
}

Result<std::vector<Json>> program_statistics(sql::Connection& connection, std::int64_t scope) {
    // Only the notes deck and the module decks named in the snapshot's bindings are listed, and
    // only if they are members. A deck's tags come, each once, from the program's cards that it
    // owns or refers to through local_card_refs. json() around the subqueries makes their text
    // nest as JSON and not as a quoted string.
    TRY_LET(auto programs,
            connection.rows<Json>(
                "SELECT json_object('id',p.participation_id,'folderId',json_extract(p.snapshot,'$.summary.folder_id'),"
                "'timezone',json_extract(p.snapshot,'$.timezone'),'decks',json((SELECT json_group_array(json_object("
                "'id',m.entity_id,'tags',json((SELECT json_group_array(DISTINCT tag.value)"
                " FROM local_download_members member"
                " JOIN local_cards c ON c.scope=member.scope AND c.id=member.entity_id"
                " JOIN json_each(c.normalized_tags) tag"
                " WHERE member.scope=p.scope AND member.deck_id=p.participation_id AND member.kind='card'"
                " AND (c.deck_id=m.entity_id OR EXISTS(SELECT 1 FROM local_card_refs r"
                " WHERE r.scope=c.scope AND r.deck_id=m.entity_id AND r.card_id=c.id))))))"
                " FROM local_download_members m"
                " WHERE m.scope=p.scope AND m.deck_id=p.participation_id AND m.kind='deck'"
                " AND (m.entity_id=json_extract(p.snapshot,'$.bindings.notesDeckId') OR m.entity_id IN ("
                "SELECT json_extract(value,'$.deckId') FROM json_each(p.snapshot,'$.bindings.modules'))))))"
                " FROM local_program_materials p"
                " JOIN local_deck_downloads d ON d.scope=p.scope AND d.deck_id=p.participation_id"
                " WHERE p.scope=? AND d.state='ready' AND d.thumbnails_complete=1",
                scope));
    // One program that fails here fails the whole list. A view without an array of cycles gives an
    // empty one, so callers can count on an array.
    for (Json& program : programs) {
        const std::string* id = program["id"].string();
        if (!id) return std::unexpected(LibraryError::Storage);
        TRY_LET(const Json view, program::view(connection, scope, *id));
        const Json& cycles = view["route"]["cycles"];
        program.set("cycles", cycles.is_array() ? cycles : Json::array());
    }
    return programs;
}

}  // namespace library::downloads
