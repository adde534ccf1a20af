/*
 * Keeps account of the images that cards refer to and of those whose bytes have yet to arrive.
 * remember_asset records a reference and queues it in local_sync_pending_assets, the two pending
 * methods list what is queued, and write_asset checks the bytes that come in and takes the image
 * off the queue. read_asset hands stored bytes out again, and cleanup_assets deletes records that
 * nothing refers to any more. An image is identified by its id together with the hash of its
 * bytes, as the same id can come to stand for other bytes.
 */
#include "library/sync/assets.h"

#include "base/base64.h"
#include "base/identifier.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/sync/records.h"
#include "library/visibility.h"

namespace library::sync {

namespace {

// The comparison is exact, so a type in capitals or with parameters is refused, and remember_asset
// then fails.
bool is_image(std::string_view mime_type) {
    return mime_type == "image/png" || mime_type == "image/jpeg" || mime_type == "image/webp" ||
           mime_type == "image/gif";
}

}  // namespace

Result<void> remember_asset(sql::Transaction& transaction, std::int64_t scope, const Json& reference) {
    const std::string_view id = reference["assetId"].text();
    const std::string_view hash = reference["bytesHash"].text();
    const std::string_view mime_type = reference["mimeType"].text();
    const auto byte_count = reference["byteCount"].integer();
    // A missing byte count is treated as 0 and refused like a negative one, so the insert below
    // always has a positive number.
    if (!valid_id(id) || !assets::is_hash(hash) || !is_image(mime_type) || byte_count.value_or(0) <= 0) {
        return std::unexpected(LibraryError::Storage);
    }
    // The WHERE on the update makes the count of changed rows tell what happened: 0 if the id was
    // known with this hash, 1 if it is new or now has other bytes. With an equal hash, the stored
    // type and size stay as they were too.
    TRY_LET(const std::int64_t changed,
            transaction->run("INSERT INTO local_assets VALUES (?,?,?,?,?) ON CONFLICT(scope,id) DO UPDATE SET"
                             " bytes_hash=excluded.bytes_hash,mime_type=excluded.mime_type,"
                             "byte_count=excluded.byte_count WHERE bytes_hash!=excluded.bytes_hash",
                             scope, id, hash, mime_type, byte_count));
    if (changed == 0) return {};
    // The image may still be queued from an earlier hash; that row then serves for the new bytes,
    // since the queue holds only the id.
    TRY(transaction->run("INSERT OR IGNORE INTO local_sync_pending_assets VALUES (?,?)", scope, id));
    return {};
}

Result<Json> pending_assets(sql::Connection& connection, std::int64_t scope, const std::optional<std::string>& card) {
    // With a card, its queued images are listed; without one, only those that a card uses as the
    // server's replacement for an image of its own, as recorded in local_sync_asset_mappings. In
    // both cases the card must be accessible. 'original' describes the image that was replaced, or
    // is null if there is none with another id.
    TRY_LET(auto images, connection.rows<Json>(
                             "SELECT json_object('assetId',a.id,'bytesHash',a.bytes_hash,'mimeType',a.mime_type,"
                             "'byteCount',a.byte_count,'original',(SELECT json_object('assetId',o.id,"
                             "'bytesHash',o.bytes_hash,'mimeType',o.mime_type,'byteCount',o.byte_count)"
                             " FROM local_sync_asset_mappings m"
                             " JOIN local_assets o ON o.scope=m.scope AND o.id=m.original_id"
                             " WHERE m.scope=p.scope AND m.canonical_id=a.id AND o.id!=a.id LIMIT 1))"
                             " FROM local_sync_pending_assets p"
                             " JOIN local_assets a ON a.scope=p.scope AND a.id=p.asset_id"
                             " WHERE p.scope=?1 AND EXISTS(SELECT 1 FROM local_card_assets r"
                             " JOIN local_cards c ON c.scope=r.scope AND c.id=r.card_id"
                             " WHERE r.scope=p.scope AND r.asset_id=p.asset_id AND " CARD_ACCESSIBLE
                             " AND (r.card_id=?2 OR (?2 IS NULL AND EXISTS(SELECT 1 FROM local_sync_asset_mappings m"
                             " WHERE m.scope=r.scope AND m.card_id=r.card_id AND m.canonical_id=a.id)))) ORDER BY a.id",
                             scope, card));
    return Json(std::move(images));
}

Result<Json> pending_card_assets(const Workspace& workspace, const std::string& card) {
    sql::Connection& connection = workspace.connection;
    TRY_LET(const Json projection, card_projection(connection, workspace.scope, card, false));
    // Images of a downloaded card come with its download.
    if (projection["summary"]["downloadOnly"].integer() == 1) return Json::array();
    for (const Json& reference : *projection["assetRefs"].items()) {
        const std::string_view hash = reference["bytesHash"].text();
        const auto byte_count = reference["byteCount"].unsigned_integer();
        if (!byte_count) return std::unexpected(LibraryError::Storage);
        if (assets::verified(workspace.images, hash, *byte_count)) continue;
        // The file is absent or damaged, so the image is queued again, though remember_asset
        // wouldn't do so for a known hash. This happens only if the server's record of the card
        // names the same id with the same hash; an image that exists only in a local edit can't be
        // fetched from there.
        TRY(connection.run("INSERT OR IGNORE INTO local_sync_pending_assets SELECT ?1,?2"
                           " WHERE EXISTS(SELECT 1 FROM local_server_shadows s,"
                           " json_each(s.canonical_json,'$.data.assetRefs') image"
                           " WHERE s.scope=?1 AND s.entity_kind='card' AND s.entity_id=?3"
                           " AND json_extract(image.value,'$.assetId')=?2"
                           " AND json_extract(image.value,'$.bytesHash')=?4)",
                           workspace.scope, reference["assetId"].text(), card, hash));
    }
    return pending_assets(connection, workspace.scope, card);
}

Result<Json> sent_assets(sql::Connection& connection, std::int64_t scope) {
    // Picks images that aren't awaited and belong to a card without unsettled edits; cards that
    // are only downloaded don't count. The random order lets repeated calls reach beyond the first
    // 50 without keeping a position.
    TRY_LET(auto images,
            connection.rows<Json>(
                "SELECT json_object('assetId',a.id,'bytesHash',a.bytes_hash,'mimeType',a.mime_type,"
                "'byteCount',a.byte_count) FROM local_assets a WHERE a.scope=?1"
                " AND NOT EXISTS(SELECT 1 FROM local_sync_pending_assets p"
                " WHERE p.scope=a.scope AND p.asset_id=a.id)"
                " AND EXISTS(SELECT 1 FROM local_card_assets r"
                " JOIN local_cards c ON c.scope=r.scope AND c.id=r.card_id"
                " WHERE r.scope=a.scope AND r.asset_id=a.id AND " CARD_ACCESSIBLE " AND NOT " CARD_DOWNLOAD_ONLY
                " AND NOT EXISTS(SELECT 1 FROM local_outbox q WHERE q.scope=c.scope"
                " AND q.entity_kind='card' AND q.entity_id=c.id AND " UNSETTLED("q.") ")) ORDER BY random() LIMIT 50",
                scope));
    return Json(std::move(images));
}

Result<Json> read_asset(const Workspace& workspace, const Json& reference) {
    const std::string_view hash = reference["bytesHash"].text();
    // Id and hash must belong to the same record, so knowing a hash alone doesn't get the bytes.
    // An unknown image and a file that fails verification both end as Missing.
    TRY_LET(const auto known,
            workspace.connection.first_integer("SELECT 1 FROM local_assets WHERE scope=? AND id=? AND bytes_hash=?",
                                               workspace.scope, reference["assetId"].text(), hash));
    const auto bytes = known ? assets::verified_bytes(workspace.images, hash) : std::nullopt;
    if (!bytes) return std::unexpected(LibraryError::Missing);
    return Json(base64::encode(*bytes));
}

Result<void> write_asset(const Workspace& workspace, const Json& reference, const std::string& base64) {
    const std::string_view id = reference["assetId"].text();
    const std::string_view hash = reference["bytesHash"].text();
    TRY_LET(const auto awaited,
            workspace.connection.first_integer("SELECT 1 FROM local_sync_pending_assets p"
                                               " JOIN local_assets a ON a.scope=p.scope AND a.id=p.asset_id"
                                               " WHERE p.scope=? AND p.asset_id=? AND a.bytes_hash=?",
                                               workspace.scope, id, hash));
    // Also refuses bytes that come too late: if remember_asset has stored another hash for this id
    // meanwhile, the old one no longer matches.
    if (!awaited) return std::unexpected(LibraryError::Missing);
    TRY_LET(const assets::File file, assets::prepare(workspace.images, reference["mimeType"].text(), base64));
    // A reference without a byte count fails here too, since an empty optional is unequal to any
    // number.
    if (file.hash != hash || file.byte_count != reference["byteCount"].unsigned_integer()) {
        return std::unexpected(LibraryError::invalid("Контрольная сумма изображения не совпала."));
    }
    // Comes last, so that after a failed decoding or a wrong checksum the image is still awaited
    // and can be fetched again.
    TRY(workspace.connection.run("DELETE FROM local_sync_pending_assets WHERE scope=? AND asset_id=?", workspace.scope,
                                 id));
    return {};
}

Result<void> cleanup_assets(sql::Connection& connection, std::int64_t scope) {
    // An image stays while a card, an unsettled edit, a frozen envelope without a receipt or a
    // server record names it. Payload and envelope are searched separately because each is a copy
    // of its own. The IS NOT NULL tests are essential: a single NULL in a NOT IN list keeps the
    // condition from ever being true, and nothing would be deleted. Only database records go here,
    // not the image files.
    TRY(connection.run("DELETE FROM local_assets AS a WHERE a.scope=?1"
                       " AND NOT EXISTS(SELECT 1 FROM local_card_assets r WHERE r.scope=?1 AND r.asset_id=a.id)"
                       " AND a.id NOT IN (SELECT json_extract(ref.value,'$.assetId') FROM local_outbox o,"
                       " json_each(o.payload,'$.assetRefs') ref WHERE o.scope=?1 AND " IS_UNSETTLED
                       " AND json_extract(ref.value,'$.assetId') IS NOT NULL)"
                       " AND a.id NOT IN (SELECT json_extract(ref.value,'$.assetId') FROM local_outbox o,"
                       " json_each(CAST(o.frozen_envelope AS TEXT),'$.payload.assetRefs') ref WHERE o.scope=?1"
                       " AND o.frozen_envelope IS NOT NULL AND o.sync_receipt IS NULL AND " IS_UNSETTLED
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
