/*
 * Carries out the thumbnail requests: it hands out stored images, lists what is still to be drawn,
 * gives the source of a card for drawing, and stores the finished image. Source and save use the
 * same check of the download root, so a card is judged alike before and after it is drawn. A save
 * compares the target with the card's present state inside a write transaction, then puts the file
 * in place, then records the row, and clears away the replaced file only after the commit.
 */
#include <filesystem>

#include "base/base64.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/downloads/capacity.h"
#include "library/thumbnails.h"
#include "library/visibility.h"
#include "store/fingerprint.h"

namespace library::thumbnails {

namespace {

constexpr std::uint64_t max_side = 2048;
constexpr std::size_t max_bytes = 1'048'576;
// 1,048,576 bytes make 349,526 groups of three, the last one partly filled, and each group takes 4
// characters: 1,398,104.
constexpr std::size_t max_base64 = 1'398'104;  // exactly `max_bytes`, encoded

// Enough for some seconds. Each search looks at all cards of a download, so it must not be made for every handful.
constexpr std::size_t received_targets = 500;
constexpr std::size_t drawn_targets = 100;

// An image as the interface hands it in, checked.
struct Image {
    std::string mime_type;
    std::string base64;
    std::uint64_t width = 0, height = 0;
    // Length of the decoded bytes, not of the base64 text.
    std::uint64_t byte_count = 0;
    // Fingerprint of the decoded bytes, which is also the file's name in the images folder.
    std::string hash;
};

// Each refusal gives the same Storage error, whichever check failed.
Result<Image> read_image(const Json& value) {
    const auto refused = std::unexpected(LibraryError::Storage);
    Image image;
    image.mime_type = value["mimeType"].text();
    // A missing or unusable number becomes 0, which the range check below refuses.
    image.width = value["width"].unsigned_integer().value_or(0);
    image.height = value["height"].unsigned_integer().value_or(0);
    if (image.width == 0 || image.width > max_side || image.height == 0 || image.height > max_side) return refused;
    image.base64 = value["base64"].text();
    // Tested before decoding, so that an oversized text costs no decoding work.
    if (image.base64.size() > max_base64) return refused;
    if (image.mime_type != "image/png" && image.mime_type != "image/jpeg" && image.mime_type != "image/webp")
        return refused;
    const auto bytes = base64::decode(image.base64);
    // The text limit alone is not enough: 349,526 full groups would decode to 1,048,578 bytes, two
    // more than allowed.
    if (!bytes || bytes->size() > max_bytes) return refused;
    image.byte_count = bytes->size();
    image.hash = store::fingerprint(*bytes);
    // The hash from the interface is optional. If it is given, it must match the one computed from
    // the bytes.
    const std::string* expected = value["bytesHash"].string();
    if (expected && *expected != image.hash) return refused;
    return image;
}

// Whether a card of a download root may be drawn although the library does not show it (yet). Conflict when it is no
// card of the root, or the root is not ready for images.
Result<bool> any_visibility_in(sql::Connection& connection, std::int64_t scope, const std::optional<std::string>& root,
                               const std::string& card) {
    // Without a root the ordinary visibility rules of the library apply.
    if (!root) return false;
    TRY_LET(const auto source,
            connection.row<std::string, bool>("SELECT d.state,d.root_kind='program' FROM local_deck_downloads d"
                                              " JOIN local_download_members m USING(scope,deck_id)"
                                              " WHERE d.scope=? AND d.deck_id=? AND m.kind='card' AND m.entity_id=?"
                                              " AND d.state IN ('ready','checking')",
                                              scope, *root, card));
    if (!source) return std::unexpected(LibraryError::Conflict);
    const auto& [state, program] = *source;
    // A download still being checked is not shown yet, but its images must be drawn. A program's
    // cards may be drawn in both states, while any other root that is ready falls back to the
    // library's rules.
    return state == "checking" || program;
}

// The plain question marks take the numbers 1 to 3, so ?4 is `any_visibility`; moving a parameter
// means renumbering it.
Result<bool> is_cover(sql::Connection& connection, std::int64_t scope, const std::string& deck, const std::string& card,
                      bool any_visibility) {
    TRY_LET(const auto found,
            connection.first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=? AND d.id=? AND d.cover_card_id=?"
                " AND (?4 OR (" DECK_VISIBLE " AND " DECK_ACCESSIBLE ")))",
                scope, deck, card, any_visibility));
    return found == 1;
}

// Conflict means that the target no longer fits the database, so the interface has drawn something
// outdated.
Result<void> save(const Workspace& workspace, const Save& request) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    const std::string kind(request.target["kind"].text());
    const std::string id(request.target["id"].text());
    const std::string card(request.target["cardId"].text());
    const auto revision = request.target["localRevision"].integer();
    if (!revision) return std::unexpected(LibraryError::Conflict);

    // Taken before the transaction, so that the count does not yet include this save's own writes.
    const std::int64_t before = connection.total_changes();

    // The card can't change between the check of its revision and the row that records it.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const bool any_visibility, any_visibility_in(connection, scope, request.root, card));
    if (kind == "deck") {
        TRY_LET(const bool cover, is_cover(connection, scope, id, card, any_visibility));
        if (!cover) return std::unexpected(LibraryError::Conflict);
    } else if (kind != "card" || id != card) {
        // The image of a card must be drawn from that very card, and kinds other than card and
        // deck are refused here too.
        return std::unexpected(LibraryError::Conflict);
    }
    TRY_LET(const Json projection, card_projection(connection, scope, card, any_visibility));
    // If the card went from revision 4 to 5 while it was being drawn, the picture shows old
    // content and must not be recorded as current.
    if (projection["localRevision"].integer() != revision) return std::unexpected(LibraryError::Conflict);

    TRY_LET(const Image image, read_image(request.image));
    std::error_code error;
    // Files are named by their content, so bytes that are already there take no new space. If the
    // look at the file fails, it counts as absent and the capacity is checked.
    if (request.root && !std::filesystem::is_regular_file(workspace.images / image.hash, error))
        TRY(downloads::check_capacity(workspace, image.byte_count));
    // Those of a download come by the hundred; its verification flushes them all.
    TRY(assets::prepare(workspace.images, image.mime_type, image.base64,
                        request.root ? files::Flush::Later : files::Flush::Now));

    // Read before the row is overwritten, since afterwards nothing here would tell which file was
    // replaced.
    TRY_LET(const auto previous, connection.first_text("SELECT bytes_hash FROM local_thumbnails"
                                                       " WHERE scope=? AND kind=? AND entity_id=?",
                                                       scope, kind, id));
    // The file has been prepared by now, so a failure there leaves no row behind. No columns are
    // named, so the ten values must follow the order of the table's columns.
    TRY(connection.run("INSERT INTO local_thumbnails VALUES (?,?,?,?,?,?,?,?,?,?)"
                       " ON CONFLICT(scope,kind,entity_id) DO UPDATE SET card_id=excluded.card_id,"
                       "local_revision=excluded.local_revision,bytes_hash=excluded.bytes_hash,"
                       "mime_type=excluded.mime_type,byte_count=excluded.byte_count,width=excluded.width,"
                       "height=excluded.height",
                       scope, kind, id, card, *revision, image.hash, image.mime_type, image.byte_count, image.width,
                       image.height));
    TRY(transaction.commit());
    // Reported only after the commit, so that a failed save is not counted.
    if (workspace.promised) workspace.promised->add(connection, before, image.byte_count);
    // Until the commit the stored row still names the old file, so it can't go earlier. With an
    // equal hash the new row uses the same file, which must stay.
    if (previous && *previous != image.hash)
        return assets::remove_unreferenced(connection, workspace.images, *previous);
    return {};
}

}  // namespace

Result<Json> run(const Workspace& workspace, const Command& command) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    if (const auto* batch = std::get_if<ReadBatch>(&command.request)) return read_batch(workspace, *batch);
    if (const auto* undrawn = std::get_if<Pending>(&command.request)) {
        // Must come before the search, so that images of a former drawing are among the targets of
        // this same call.
        TRY(outdate_former_images(connection));
        TRY_LET(auto found, targets(connection, workspace.images, scope, undrawn->root, undrawn->skip,
                                    undrawn->root ? received_targets : drawn_targets, false, undrawn->first));
        return Json::array(std::move(found));
    }
    if (const auto* source = std::get_if<Source>(&command.request)) {
        TRY_LET(const bool any_visibility, any_visibility_in(connection, scope, source->root, source->card));
        TRY_LET(Json card, card_projection(connection, scope, source->card, any_visibility));
        return with_images(workspace.images, std::move(card));
    }
    // The other three requests have returned above, so only a save can be left.
    TRY(save(workspace, std::get<Save>(command.request)));
    return nullptr;
}

}  // namespace library::thumbnails
