#include "library/program/materials.h"

#include <optional>

namespace library::program {

Result<Materials> downloaded(sql::Connection& connection, std::int64_t scope, const std::string& id,
                             Unusable unusable) {
// A program whose decks are only being brought back to this device can be used meanwhile.
#define USABLE                                                                                                         \
    "(d.thumbnails_complete=1 AND (d.state='ready' OR (d.state IN ('queued','failed','no_space','quota')"              \
    " AND json_type(p.snapshot,'$.localRestoreDeckIds')='array'"                                                       \
    " AND json_array_length(p.snapshot,'$.localRestoreDeckIds')>0)))"
    TRY_LET(auto row, connection.query("SELECT p.snapshot,d.checksum," USABLE " FROM local_program_materials p"
                                       " JOIN local_deck_downloads d ON d.scope=p.scope AND d.deck_id=p.participation_id"
                                       " WHERE p.scope=? AND p.participation_id=? AND d.root_kind='program'"
                                       " AND (d.state IN ('queued','checking','ready') OR " USABLE ")"
                                       " AND d.verified_cursor IS NOT NULL AND NOT EXISTS("
                                       "SELECT 1 FROM local_download_access a"
                                       " WHERE a.scope=d.scope AND a.deck_id=d.deck_id)",
                                       scope, id));
#undef USABLE
    TRY_LET(const bool found, row.step());
    if (!found) return std::unexpected(LibraryError::Missing);
    TRY_LET(const std::int64_t usable, row.integer(2));
    if (usable == 0 && unusable == Unusable::Refused) return std::unexpected(LibraryError::ProgramRefreshing);
    Materials materials;
    TRY_LET(const std::string snapshot, row.text(0));
    TRY_LET(auto checksum, row.optional_text(1));
    TRY_LET(materials.snapshot, Json::parse(snapshot));
    materials.checksum = std::move(checksum).value_or("");
    return materials;
}

Result<bool> is_ready(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    const auto materials = downloaded(connection, scope, id);
    if (materials) return true;
    const auto kind = materials.error().kind();
    if (kind == LibraryError::Missing || kind == LibraryError::ProgramRefreshing) return false;
    return std::unexpected(materials.error());
}

}  // namespace library::program
