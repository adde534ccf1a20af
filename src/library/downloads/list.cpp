/*
 * Gathers the download rows, the deck inventory, the program ids and the storage figures into a
 * single JSON object. One query writes the rows and also works out cached, undeliverable and
 * downloadable for each. catalog::inventory supplies the deck lists, and the program ids join its
 * expected list before that is handed over.
 */
#include "library/downloads/list.h"

#include "library/catalog.h"
#include "library/downloads/capacity.h"
#include "library/downloads/roots.h"
#include "library/written_list.h"

namespace library::downloads {

Result<Json> list(const Workspace& workspace) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    WrittenList items;
    // cached is 0 for a ready row. A deck with complete thumbnails counts in the listed states, so
    // queued gives 1 and repair gives 0; in checking it also counts without thumbnails if it has
    // no local_download_only row. A local_material_access row rules a deck out in both cases.
    // Programs are always downloadable, but a deck needs a catalog row that allows it, no offline
    // exclusion and no delete still waiting in the outbox.
    TRY(items.add_rows(
        connection,
        "SELECT json_object('id',deck_id,'kind',root_kind,'title',title,'state',state,'token',token,"
        "'offset',next_offset,'complete',complete,'expiresAt',expires_at,'manifest',json(manifest),"
        "'checksum',checksum,'snapshotCursor',snapshot_cursor,'verifiedCursor',verified_cursor,"
        "'thumbnailsComplete',thumbnails_complete,"
        // Usable as it was before the download that is under way. The user's own decks change with synchronisation, so
        // a download only completes them.
        "'cached',d.state!='ready' AND ((" USABLE_PROGRAM_ROOT ") OR (d.root_kind='deck'"
        " AND ((d.thumbnails_complete=1 AND d.state IN ('stale','queued','checking','failed','no_space','quota'))"
        " OR (d.state='checking' AND NOT EXISTS(SELECT 1 FROM local_download_only o"
        " WHERE o.scope=d.scope AND o.kind='deck' AND o.entity_id=d.deck_id)))"
        " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.deck_id))),"
        "'undeliverable',(SELECT count(*) FROM local_download_assets u WHERE u.scope=d.scope AND u.deck_id=d.deck_id"
        " AND json_extract(u.reference,'$.undeliverable')=1),"
        "'downloadable',root_kind='program' OR EXISTS(SELECT 1 FROM local_library_catalog c"
        " WHERE c.scope=d.scope AND c.deck_id=d.deck_id AND c.downloadable=1"
        " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=c.scope AND e.deck_id=c.deck_id)"
        " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='deck'"
        " AND o.entity_id=c.deck_id AND o.action='delete' AND o.sync_retired=0)))"
        " FROM local_deck_downloads d WHERE scope=? ORDER BY title,deck_id",
        scope));
    TRY_LET(auto decks, catalog::inventory(connection, scope));
    // json_quote turns the bare id into a JSON string, so that the row can be read as Json.
    TRY_LET(auto programs,
            connection.rows<Json>("SELECT json_quote(participation_id) FROM local_program_catalog WHERE scope=?"
                                  " ORDER BY participation_id",
                                  scope));
    decks.expected.insert(decks.expected.end(), programs.begin(), programs.end());
    TRY_LET(const std::uint64_t reserved, usage(connection, workspace.images, scope));
    return Json{{"availableBytes", available_bytes(workspace.images)},
                {"editable", Json::array(std::move(decks.own))},
                {"excluded", Json::array(std::move(decks.excluded))},
                {"expected", Json::array(std::move(decks.expected))},
                {"items", std::move(items).json()},
                {"onlineIds", Json::array(std::move(decks.visible))},
                {"protected", Json::array(std::move(decks.pending))},
                {"quotaBytes", workspace.context.download_quota},
                {"reservedBytes", reserved}};
}

}  // namespace library::downloads
