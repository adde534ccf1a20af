/*
 * Reads the local copy of a program and looks up modules and prepared tests in its documents.
 * downloaded() decides whether the copy may be used, and is_ready() reduces that decision to yes
 * or no.
 */
#include "library/program/materials.h"

#include "library/downloads/roots.h"
#include "library/program/document.h"

namespace library::program {

Result<Materials> downloaded(sql::Connection& connection, std::int64_t scope, const std::string& id,
                             Unusable unusable) {
    // A row needs a verified cursor, no entry in local_download_access, and either one of the
    // three states or a usable root. One that passes by its state alone is the refreshing case
    // below; without a row the program is Missing.
    TRY_LET(auto program, connection.row<Json, std::string, bool>(
                              "SELECT p.snapshot,d.checksum,(" USABLE_PROGRAM_ROOT ") AS usable"
                              " FROM local_program_materials p"
                              " JOIN local_deck_downloads d ON d.scope=p.scope AND d.deck_id=p.participation_id"
                              " WHERE p.scope=? AND p.participation_id=? AND d.root_kind='program'"
                              " AND (d.state IN ('queued','checking','ready') OR usable)"
                              " AND d.verified_cursor IS NOT NULL AND NOT EXISTS("
                              "SELECT 1 FROM local_download_access a WHERE a.scope=d.scope AND a.deck_id=d.deck_id)",
                              scope, id));
    if (!program) return std::unexpected(LibraryError::Missing);
    auto& [snapshot, checksum, usable] = *program;
    if (!usable && unusable == Unusable::Refused) return std::unexpected(LibraryError::ProgramRefreshing);
    return Materials{std::move(snapshot), std::move(checksum)};
}

Result<bool> is_ready(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    const auto material = downloaded(connection, scope, id);
    if (material) return true;
    // Other errors, such as a failed query, are passed on so that they don't pass for a program
    // that isn't ready.
    if (material.error() == LibraryError::Missing || material.error() == LibraryError::ProgramRefreshing) return false;
    return std::unexpected(material.error());
}

std::optional<std::int64_t> module_version(const Json& route, const Json& module) {
    const Json* step = find(route["steps"], "id", module);
    return step ? (*step)["module_version"].integer() : std::nullopt;
}

// A test prepared for version 3 isn't found for version 4. The pointer leads into the view, so it
// mustn't be used after the prepared diagnostics are replaced.
const Json* prepared_test(const Json& view, const Json& payload) {
    for (const Json& diagnostic : elements(view["preparedDiagnostics"])) {
        if (diagnostic["moduleId"] == payload["moduleId"] && diagnostic["moduleVersion"] == payload["moduleVersion"]) {
            return &diagnostic["test"];
        }
    }
    return nullptr;
}

}  // namespace library::program
