/*
 * Tells what the downloaded roots offer and whether their files are still there.
 * library_programs() builds the list for display, while missing_images() compares the noted
 * references with the files on disk. check_files() relies on it to send damaged roots to 'repair',
 * or to mark their thumbnails as incomplete. checked_files() names the hashes that such a check
 * concerns, so its filters have to match those of the other two.
 */
#include "library/downloads/roots.h"

#include "library/thumbnails.h"
#include "library/workspace.h"

namespace library::downloads {

// The first half walks the server's list: a usable program gives its stored snapshot, another one
// only an object with its summary. If the list says that access is not allowed, this overrides the
// older value in the snapshot, and json('false') keeps it a boolean. The second half adds usable
// programs that the list no longer names, and its NOT EXISTS prevents a program from appearing
// twice.
Result<std::vector<Json>> library_programs(sql::Connection& connection, std::int64_t scope) {
    // The list of programs is read more often than they are, and tells first that one may no longer be used.
    return connection.rows<Json>("SELECT CASE WHEN (" USABLE_PROGRAM_ROOT ") AND p.snapshot IS NOT NULL"
                                 " THEN CASE WHEN json_extract(c.summary,'$.access.allowed')=0"
                                 " THEN json_set(p.snapshot,'$.summary.access.allowed',json('false'))"
                                 " ELSE p.snapshot END"
                                 " ELSE json_object('summary',json(c.summary)) END FROM local_program_catalog c"
                                 " LEFT JOIN local_program_materials p USING(scope,participation_id)"
                                 " LEFT JOIN local_deck_downloads d ON d.scope=c.scope AND d.deck_id=c.participation_id"
                                 " WHERE c.scope=?1"
                                 " UNION ALL SELECT p.snapshot FROM local_program_materials p"
                                 " JOIN local_deck_downloads d ON d.scope=p.scope AND d.deck_id=p.participation_id"
                                 " WHERE p.scope=?1 AND (" USABLE_PROGRAM_ROOT ")"
                                 " AND NOT EXISTS(SELECT 1 FROM local_program_catalog c"
                                 " WHERE c.scope=p.scope AND c.participation_id=p.participation_id)",
                                 scope);
}

Result<std::vector<Json>> missing_images(sql::Connection& connection, const std::filesystem::path& images,
                                         std::int64_t scope, const std::string& root, assets::Look look) {
    // References marked as undeliverable are left out, so an image that can't arrive doesn't send
    // its root to repair again and again.
    TRY_LET(auto references,
            connection.rows<Json>("SELECT reference FROM local_download_assets WHERE scope=? AND deck_id=?"
                                  " AND json_extract(reference,'$.undeliverable') IS NULL ORDER BY bytes_hash",
                                  scope, root));
    // Only files that fail the check stay in the list. A reference without a usable byteCount is
    // checked against a size of 0.
    std::erase_if(references, [&](const Json& reference) {
        return assets::verified(images, reference["bytesHash"].text(),
                                reference["byteCount"].unsigned_integer().value_or(0), look);
    });
    return references;
}

Result<void> check_files(sql::Connection& connection, const std::filesystem::path& images, assets::Look look) {
    // The roots of all scopes are checked, so each row carries its scope, and the updates below
    // use that one.
    TRY_LET(const auto roots,
            connection.rows<Json>("SELECT json_object('scope',scope,'id',deck_id,'state',state,"
                                  "'thumbnailsComplete',thumbnails_complete) FROM local_deck_downloads"
                                  " WHERE state IN ('ready','checking')"));
    for (const Json& root : roots) {
        const auto owner = root["scope"].integer();
        if (!owner) return std::unexpected(LibraryError::Storage);
        const std::string id(root["id"].text());
        TRY_LET(const auto files, missing_images(connection, images, *owner, id, look));
        // One missing image is enough. In 'repair' a program no longer meets USABLE_PROGRAM_ROOT,
        // even if decks are noted as awaited, and the raised revision reflects that the library
        // has changed.
        if (!files.empty()) {
            TRY(connection.run("UPDATE local_deck_downloads SET state='repair' WHERE scope=? AND deck_id=?", *owner,
                               id));
            TRY(raise_workspace_revision(connection, *owner));
        } else if (root["state"].text() == "ready" && root["thumbnailsComplete"] == Json(1)) {
            // Thumbnails are looked at only for a 'ready' root with all its images that claims to
            // have them complete. If some are missing, the state stays 'ready' and just the flag
            // falls to 0, which is enough to make a program unusable until it is set again.
            TRY_LET(const auto undrawn, thumbnails::pending(connection, images, *owner, id, look));
            if (undrawn.empty()) continue;
            TRY(connection.run("UPDATE local_deck_downloads SET thumbnails_complete=0 WHERE scope=? AND deck_id=?",
                               *owner, id));
        }
    }
    return {};
}

Result<std::vector<std::string>> checked_files(sql::Connection& connection) {
    // The first half gives the images of the downloads, the second the thumbnails of their
    // members. UNION also drops duplicates, so a file shared by several roots is named once.
    return connection.rows<std::string>(
        "SELECT a.bytes_hash FROM local_download_assets a JOIN local_deck_downloads d USING(scope,deck_id)"
        " WHERE d.state IN ('ready','checking') AND json_extract(a.reference,'$.undeliverable') IS NULL"
        " UNION SELECT t.bytes_hash FROM local_download_members m JOIN local_deck_downloads d USING(scope,deck_id)"
        " JOIN local_thumbnails t ON t.scope=m.scope AND t.kind=m.kind AND t.entity_id=m.entity_id"
        " WHERE d.state IN ('ready','checking')");
}

}  // namespace library::downloads
