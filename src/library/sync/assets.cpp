#include "library/sync/assets.h"

namespace library::sync {

Result<void> cleanup_assets(sql::Connection& connection, std::int64_t scope) {
    TRY(connection.run(
        "DELETE FROM local_assets AS a WHERE a.scope=?1"
        " AND NOT EXISTS(SELECT 1 FROM local_card_assets r WHERE r.scope=?1 AND r.asset_id=a.id)"
        " AND a.id NOT IN (SELECT json_extract(ref.value,'$.assetId') FROM local_outbox o,"
        " json_each(o.payload,'$.assetRefs') ref WHERE o.scope=?1 AND o.sync_retired=0"
        " AND coalesce(json_extract(o.sync_receipt,'$.status'),'')!='applied'"
        " AND json_extract(ref.value,'$.assetId') IS NOT NULL)"
        " AND a.id NOT IN (SELECT json_extract(ref.value,'$.assetId') FROM local_outbox o,"
        " json_each(CAST(o.frozen_envelope AS TEXT),'$.payload.assetRefs') ref WHERE o.scope=?1"
        " AND o.frozen_envelope IS NOT NULL AND o.sync_retired=0 AND o.sync_receipt IS NULL"
        " AND json_extract(ref.value,'$.assetId') IS NOT NULL)"
        // The uploaded original stays until the server's replacement has arrived.
        " AND NOT EXISTS(SELECT 1 FROM local_sync_asset_mappings m"
        " JOIN local_sync_pending_assets p ON p.scope=m.scope AND p.asset_id=m.canonical_id"
        " JOIN local_card_assets r ON r.scope=m.scope AND r.card_id=m.card_id AND r.handle=m.handle"
        " AND r.asset_id=m.canonical_id WHERE m.scope=?1 AND m.original_id=a.id)"
        " AND a.id NOT IN (SELECT json_extract(ref.value,'$.assetId') FROM local_server_shadows s,"
        " json_each(s.canonical_json,'$.data.assetRefs') ref WHERE s.scope=?1"
        " AND json_extract(ref.value,'$.assetId') IS NOT NULL)",
        scope));
    return {};
}

}  // namespace library::sync
