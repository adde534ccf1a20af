/*
 * Takes a download from its missing images to confirmed material. missing_assets tells what to
 * fetch, write_asset stores one image at a time, activate turns a complete queued snapshot into
 * material, and record_verification makes it 'ready' or moves the cursor of a root that already
 * is. Requests carry what the caller last saw, such as token, checksum, cursors and revision; if
 * the database has moved on, the answer is Conflict and nothing is activated or confirmed.
 */
#include "library/downloads/delivery.h"

#include <limits>

#include "library/assets.h"
#include "library/downloads/activation.h"
#include "library/downloads/capacity.h"
#include "library/downloads/program_roots.h"
#include "library/downloads/pruning.h"
#include "library/downloads/roots.h"
#include "library/downloads/staging.h"
#include "library/thumbnails.h"

namespace library::downloads {

namespace {

constexpr auto outdated = LibraryError(LibraryError::Conflict);

Result<void> require_images(const Workspace& workspace, const std::string& root) {
    TRY_LET(const auto missing, missing_images(workspace.connection, workspace.images, workspace.scope, root));
    if (!missing.empty()) return std::unexpected(outdated);
    return {};
}

Result<void> require_thumbnails(const Workspace& workspace, const std::string& root) {
    TRY_LET(const auto undrawn, thumbnails::pending(workspace.connection, workspace.images, workspace.scope, root));
    if (!undrawn.empty()) return std::unexpected(outdated);
    return {};
}

// Equality is required: a request prepared at revision 7 fails once the workspace is at 8, even if
// the change had nothing to do with this root.
Result<void> require_revision(const Workspace& workspace, std::int64_t revision) {
    TRY_LET(const std::int64_t present, workspace_revision(workspace.connection, workspace.scope));
    if (present != revision) return std::unexpected(outdated);
    return {};
}

// The material is complete for the first time since its activation: refusals of the past no longer hold, and what the
// user may edit becomes ordinary material.
Result<void> release(sql::Transaction& transaction, std::int64_t scope, const std::string& root, bool program) {
    // A program's refusal is filed under the root's own id. A deck root may have further decks as
    // members, and the refusals of all of them are lifted.
    if (program) {
        TRY(transaction->run("DELETE FROM local_download_access WHERE scope=? AND deck_id=?", scope, root));
    } else {
        TRY(transaction->run("DELETE FROM local_download_access AS a WHERE a.scope=?1 AND EXISTS("
                             "SELECT 1 FROM local_download_members m WHERE m.scope=a.scope AND m.deck_id=?2"
                             " AND m.kind='deck' AND m.entity_id=a.deck_id)",
                             scope, root));
        // Members whose learning data has no 'editable' compare as NULL and keep their row. A
        // program skips this step, so its material stays marked as download only.
        TRY(transaction->run("DELETE FROM local_download_only AS o WHERE o.scope=?1 AND EXISTS("
                             "SELECT 1 FROM local_download_members m WHERE m.scope=o.scope AND m.deck_id=?2"
                             " AND m.kind=o.kind AND m.entity_id=o.entity_id"
                             " AND json_extract(m.learning,'$.editable')=1)",
                             scope, root));
    }
    // Requests still under way with the old revision now fail in require_revision. The caller has
    // to check its own revision before this, or it would refuse itself.
    return raise_workspace_revision(transaction.connection(), scope);
}

}  // namespace

Result<Json> missing_assets(const Workspace& workspace, const std::string& root) {
    TRY_LET(auto missing, missing_images(workspace.connection, workspace.images, workspace.scope, root));
    std::uint64_t need = 0;
    for (const Json& reference : missing) {
        // A reference without a usable byteCount counts as 0, and the sum stops at the maximum
        // instead of wrapping.
        const std::uint64_t bytes = reference["byteCount"].unsigned_integer().value_or(0);
        need = bytes > std::numeric_limits<std::uint64_t>::max() - need ? std::numeric_limits<std::uint64_t>::max()
                                                                        : need + bytes;
    }
    // The whole remainder is checked before anything is fetched, so a download that can't fit is
    // refused at the start and not halfway.
    TRY(check_capacity(workspace, need));
    return Json::array(std::move(missing));
}

Result<void> write_asset(const Workspace& workspace, const WriteAsset& request) {
    const Json& reference = request.reference;
    const std::string hash(reference["bytesHash"].text());
    // The reference is compared as text, so the caller must send it just as it is stored,
    // including an 'undeliverable' mark. An image is taken while its root is queued; one with that
    // mark is taken in any state.
    TRY_LET(const auto awaited,
            workspace.connection.first_integer(
                "SELECT 1 FROM local_download_assets a JOIN local_deck_downloads d USING(scope,deck_id)"
                " WHERE a.scope=? AND a.deck_id=? AND a.bytes_hash=? AND a.reference=?"
                " AND (d.state='queued' OR json_extract(a.reference,'$.undeliverable')=1)",
                workspace.scope, request.id, hash, reference.dump()));
    if (!awaited) return std::unexpected(outdated);
    if (!request.base64) {
        // The mark lives inside the stored reference, which lets the image still be accepted after
        // the root has left 'queued'.
        TRY(workspace.connection.run(
            "UPDATE local_download_assets SET reference=json_set(reference,'$.undeliverable',1)"
            " WHERE scope=? AND deck_id=? AND bytes_hash=?",
            workspace.scope, request.id, hash));
        return {};
    }
    const auto bytes = reference["byteCount"].unsigned_integer();
    if (!bytes) return std::unexpected(LibraryError::Storage);
    // An image that is already there with the right hash and size, perhaps through another root,
    // takes no new room, so a full quota doesn't refuse it.
    if (!assets::verified(workspace.images, hash, *bytes)) TRY(check_capacity(workspace, *bytes));
    // No activation follows that would flush an image which comes late.
    const bool late = reference.contains("undeliverable");
    // In the ordinary case the flush can wait, because activate() flushes all images together
    // before it commits.
    TRY_LET(const assets::File file, assets::prepare(workspace.images, reference["mimeType"].text(), *request.base64,
                                                     late ? files::Flush::Now : files::Flush::Later));
    // The reference is left as it was, so the same image is still awaited and can be sent again.
    if (file.hash != hash || file.byte_count != *bytes) {
        TRY(assets::recover(workspace.connection, workspace.images));
        return std::unexpected(LibraryError::invalid("Контрольная сумма изображения не совпала."));
    }
    if (!late) return {};
    // The mark goes only after the file was written and flushed; a failure before this leaves the
    // image awaited.
    TRY(workspace.connection.run("UPDATE local_download_assets SET reference=json_remove(reference,'$.undeliverable')"
                                 " WHERE scope=? AND deck_id=? AND bytes_hash=?",
                                 workspace.scope, request.id, hash));
    return {};
}

Result<void> activate(const Workspace& workspace, const Activate& request) {
    sql::Connection& connection = workspace.connection;
    {
        // An immediate transaction takes the write lock at once, so nobody can change the token,
        // revision or cursor between the checks below and the activation.
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        TRY_LET(const auto text,
                connection.first_text("SELECT manifest FROM local_deck_downloads WHERE scope=? AND deck_id=?"
                                      " AND token=? AND state='queued' AND complete=1 AND expires_at>?",
                                      workspace.scope, request.id, request.token, workspace.context.current_time));
        if (!text || request.cursor.empty()) return std::unexpected(outdated);
        TRY_LET(const Json manifest, Json::parse(*text));
        TRY(require_revision(workspace, request.revision));
        // Both sides are optional: a scope that has never synchronised matches a request without
        // general_cursor, while a cursor that appeared in the meantime is a conflict.
        TRY_LET(const auto boundary, sync_boundary(connection, workspace.scope));
        if (boundary != request.general_cursor || manifest["checksum"] != Json(request.checksum)) {
            return std::unexpected(outdated);
        }
        TRY(require_images(workspace, request.id));
        // The images must be on the disk before the commit; otherwise a power cut could leave
        // activated material whose files are lost.
        TRY(files::sync_all(workspace.images));
        TRY(activate(transaction, workspace.scope, request.id, manifest, request.cursor));
        TRY(transaction.commit());
    }
    // The block above has ended the transaction by now. An error from here is reported, but the
    // activation stands.
    return assets::recover(connection, workspace.images);
}

Result<void> record_verification(const Workspace& workspace, const RecordVerification& request) {
    const std::int64_t scope = workspace.scope;
    {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(workspace.connection));
        // IS matches NULL with an absent 'after', which = would not. Confirmations form a chain:
        // after one that moved the cursor from a to b, the next must name b, and a late one still
        // naming a is a conflict.
        TRY_LET(const auto root,
                transaction->row<bool, bool>("SELECT state='checking',root_kind='program' FROM local_deck_downloads"
                                             " WHERE scope=? AND deck_id=? AND state IN ('checking','ready')"
                                             " AND checksum=? AND verified_cursor IS ?",
                                             scope, request.id, request.checksum, request.after));
        if (!root || request.cursor.empty()) return std::unexpected(outdated);
        const auto& [checking, program] = *root;
        TRY(require_revision(workspace, request.revision));
        TRY(require_thumbnails(workspace, request.id));
        // For a root that is already 'ready' only the cursor moves on; refusals recorded since its
        // release are not deleted by a repeated confirmation.
        if (checking) {
            TRY(require_images(workspace, request.id));
            TRY(files::sync_all(workspace.images));  // the small images
            TRY(release(transaction, scope, request.id, program));
        }
        TRY(transaction->run("UPDATE local_deck_downloads SET state='ready',verified_cursor=?,thumbnails_complete=1"
                             " WHERE scope=? AND deck_id=?",
                             request.cursor, scope, request.id));
        // Exclusions and pruning come after the update, so they work on a database where this root
        // is 'ready', and in the same transaction, so no reader sees the state in between.
        TRY_LET(const auto excluded, excluded_decks(workspace.connection, scope));
        for (const std::string& deck : excluded) TRY(remove_program_deck(transaction, scope, deck));
        TRY(prune_members(transaction, scope));
        TRY(transaction.commit());
    }
    return assets::recover(workspace.connection, workspace.images);
}

Result<void> complete_cached_thumbnails(const Workspace& workspace, const std::string& root) {
    TRY(require_thumbnails(workspace, root));
    // This neither touches the cursor nor makes a root ready. In another state the update matches
    // no row, and the call still succeeds.
    TRY(workspace.connection.run("UPDATE local_deck_downloads SET thumbnails_complete=1"
                                 " WHERE scope=? AND deck_id=? AND state='ready'",
                                 workspace.scope, root));
    return {};
}

// None means that the scope has no stored synchronisation state; activate() compares this value
// with the one the interface saw.
Result<std::optional<std::string>> sync_boundary(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto cursor, connection.first_text("SELECT cursor FROM local_sync_state WHERE scope=?", scope));
    return cursor;
}

}  // namespace library::downloads
