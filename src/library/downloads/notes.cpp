/*
 * Checks in one query that a deck, and a card if one is given, belong to the notes of a ready
 * program, and fetches the protection stored for that card.
 */
#include "library/downloads/notes.h"

namespace library::downloads {

Result<Json> notes_binding(sql::Connection& connection, std::int64_t scope, const std::string& participation_id,
                           const std::string& notes_deck, const std::optional<std::string>& card) {
    // With no card, ?4 is NULL, the LEFT JOIN matches nothing and coalesce gives 'null'. A member
    // card without programNote gives the same text. A card that isn't a member fails the ?4 test,
    // so there is no row at all, and that absence becomes Forbidden.
    TRY_LET(
        const auto binding,
        connection.first_text(
            "SELECT coalesce(json_extract(m.learning,'$.programNote'),'null') FROM local_program_materials p"
            " JOIN local_deck_downloads d ON d.scope=p.scope AND d.deck_id=p.participation_id"
            " LEFT JOIN local_download_members m ON m.scope=p.scope AND m.deck_id=p.participation_id"
            " AND m.kind='card' AND m.entity_id=?4"
            " WHERE p.scope=?1 AND p.participation_id=?2 AND d.root_kind='program' AND d.state='ready'"
            " AND d.thumbnails_complete=1 AND json_extract(p.snapshot,'$.bindings.notesDeckId')=?3"
            " AND (?4 IS NULL OR m.entity_id IS NOT NULL)"
            " AND EXISTS(SELECT 1 FROM local_download_members n WHERE n.scope=p.scope AND n.deck_id=p.participation_id"
            " AND n.kind='deck' AND n.entity_id=?3)"
            " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=p.scope AND e.deck_id=?3)",
            scope, participation_id, notes_deck, card));
    if (!binding) return std::unexpected(LibraryError::Forbidden);
    TRY_LET(Json value, Json::parse(*binding));
    return value;
}

}  // namespace library::downloads
