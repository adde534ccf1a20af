/*
 * Installs the deck that is built into the program, with its thumbnails, and lets it be excluded
 * again. install compares the archive's fingerprint with the one stored on the deck, imports only
 * if they differ or there is no deck, and then seeds the thumbnails made for that same
 * fingerprint. exclude drops the deck and leaves a row that install looks for first, so the deck
 * doesn't come back. New image files are flushed before the commit that refers to them, and old
 * ones are removed after it.
 */
#include "library/onboarding.h"

#include <cstdio>
#include <set>

#include "deck_archive/contents.h"
#include "library/archive.h"
#include "library/assets.h"
#include "library/installation.h"
#include "store/fingerprint.h"

// config/onboarding_data.S
extern "C" const char sorvela_onboarding_deck[], sorvela_onboarding_deck_end[];
// The second symbol of each pair marks the place after the last byte. The length is the distance
// between the two, so the data needs no closing zero.
extern "C" const char sorvela_onboarding_thumbnails[], sorvela_onboarding_thumbnails_end[];

namespace library::onboarding {

namespace {

// A card, or the deck with its cover card, that gets one of the images.
struct Target {
    std::string kind;
    std::string id;
    // For a card the same as `id`; for a deck the id of its cover card.
    std::string card;
    // The revision of the card, for a deck too, so a changed cover card makes the deck's thumbnail
    // outdated as well.
    std::int64_t revision = 0;
    // Points into the parsed document, which must outlive the target.
    const Json* image = nullptr;
};

// Gives one target for each card and one for the deck if it has a cover card. The digest is part
// of the condition, so a deck that came from a different archive yields none.
Result<std::vector<Target>> image_targets(sql::Connection& connection, std::int64_t scope, const std::string& digest,
                                          const Json& document) {
    TRY_LET(auto row,
            connection.query("SELECT 'card',c.id,c.id,c.card_key,c.local_revision FROM local_cards c"
                             " JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
                             " WHERE d.scope=?1 AND d.id=?2 AND d.installer_digest=?3"
                             " UNION ALL SELECT 'deck',d.id,c.id,c.card_key,c.local_revision FROM local_decks d"
                             " JOIN local_cards c ON c.scope=d.scope AND c.id=d.cover_card_id"
                             " WHERE d.scope=?1 AND d.id=?2 AND d.installer_digest=?3",
                             scope, installer_deck_id, digest));
    std::vector<Target> targets;
    while (true) {
        TRY_LET(const bool more, row.step());
        if (!more) return targets;
        Target target;
        TRY_LET(target.kind, row.text(0));
        TRY_LET(target.id, row.text(1));
        TRY_LET(target.card, row.text(2));
        TRY_LET(const std::string key, row.text(3));
        TRY_LET(target.revision, row.integer(4));
        target.image = &(target.kind == "deck" ? document["cover"] : document["cards"][key]);
        // One card without an image in the document fails the whole list, and with it the seeding.
        if (!target.image->is_object()) return std::unexpected(LibraryError::Storage);
        targets.push_back(std::move(target));
    }
}

// Stores one image unless it is there. Answers the file that it replaced, to be removed after the commit.
Result<std::optional<std::string>> store_thumbnail(sql::Transaction& transaction, const std::filesystem::path& assets,
                                                   std::int64_t scope, const Target& target) {
    const Json& image = *target.image;
    std::optional<std::string> replaced;
    TRY_LET(const auto stored, transaction->row<std::string, std::int64_t, std::int64_t>(
                                   "SELECT bytes_hash,local_revision,byte_count FROM local_thumbnails"
                                   " WHERE scope=? AND kind=? AND entity_id=?",
                                   scope, target.kind, target.id));
    if (stored) {
        const auto& [hash, revision, bytes] = *stored;
        const bool same = hash == image["hash"].text();
        // All three must hold: the same image, made for the card's current revision, with its file
        // intact. If just the revision moved, say from 3 to 4, the row is written again, but no
        // file is reported as replaced because the old hash is still the one in use.
        if (same && revision == target.revision && assets::verified(assets, hash, bytes)) return std::nullopt;
        if (!same) replaced = hash;
    }
    // The flush is put off; seed_thumbnails does it once for all files.
    TRY_LET(const auto file, assets::prepare(assets, "image/webp", image["base64"].text(), files::Flush::Later));
    // The hash worked out from the stored bytes has to match the one that the document states, or
    // the row would describe a different image.
    if (file.hash != image["hash"].text()) return std::unexpected(LibraryError::Storage);
    // A card or deck has one thumbnail in a scope, so a second one overwrites the row instead of
    // adding to it.
    TRY(transaction->run(
        "INSERT INTO local_thumbnails(scope,kind,entity_id,card_id,local_revision,bytes_hash,mime_type,byte_count,"
        "width,height) VALUES (?,?,?,?,?,?,'image/webp',?,?,?)"
        " ON CONFLICT(scope,kind,entity_id) DO UPDATE SET card_id=excluded.card_id,"
        "local_revision=excluded.local_revision,bytes_hash=excluded.bytes_hash,mime_type=excluded.mime_type,"
        "byte_count=excluded.byte_count,width=excluded.width,height=excluded.height",
        scope, target.kind, target.id, target.card, target.revision, file.hash, file.byte_count,
        image["width"].integer(), image["height"].integer()));
    return replaced;
}

Result<void> seed_thumbnails(const Workspace& workspace, const std::string& digest, std::string_view thumbnails) {
    sql::Connection& connection = workspace.connection;
    TRY_LET(const Json document, Json::parse(thumbnails));
    // Thumbnails made for another archive are no error; there is just nothing to seed.
    if (document["archiveHash"].text() != digest) return {};
    std::vector<std::string> replaced;
    {
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
        // Asked for anew, because `workspace` was made before the import and its scope is 0 if
        // there was no row at that time.
        TRY_LET(const std::int64_t scope,
                ensure_workspace(connection, workspace.context.user_id, workspace.context.workspace_id));
        TRY_LET(const auto targets, image_targets(connection, scope, digest, document));
        const auto changes = connection.total_changes();
        for (const Target& target : targets) {
            TRY_LET(auto file, store_thumbnail(transaction, workspace.images, scope, target));
            if (file) replaced.push_back(std::move(*file));
        }
        // Must come before the commit, or after a power loss rows could name files that never
        // reached the disk. If no row changed, the flush is spared.
        if (connection.total_changes() != changes) TRY(files::sync_all(workspace.images));
        TRY(transaction.commit());
    }
    // Waits for the commit, since a rollback would bring back the rows that name these files.
    // Another row may have the same hash, so a file goes only if nothing refers to it.
    for (const std::string& hash : replaced) TRY(assets::remove_unreferenced(connection, workspace.images, hash));
    return {};
}

}  // namespace

Result<void> install(const Workspace& workspace) {
    return install(workspace, {sorvela_onboarding_deck, sorvela_onboarding_deck_end},
                   {sorvela_onboarding_thumbnails, sorvela_onboarding_thumbnails_end});
}

Result<void> install(const Workspace& workspace, std::string_view archive_bytes, std::string_view thumbnails) {
    if (archive_bytes.empty()) return {};  // built without one
    sql::Connection& connection = workspace.connection;
    const Context& context = workspace.context;
    // Stands for the exact bytes of the archive. A build with a changed archive has another
    // digest, so the check below finds no match and the deck is imported again.
    const std::string digest = store::fingerprint(archive_bytes);
    TRY_LET(const auto excluded,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM installation_deck_exclusions WHERE line_id=?)",
                                     installer_deck_id));
    if (excluded == 1) return {};
    TRY_LET(
        const auto installed,
        connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_decks d JOIN local_workspaces w ON w.id=d.scope"
                                 " WHERE w.user_id=? AND w.workspace_id=? AND d.line_id=? AND d.installer_digest=?)",
                                 context.user_id, context.workspace_id, installer_deck_id, digest));
    if (installed != 1) {
        const auto archive = deck_archive::contents::Archive::read(archive_bytes);
        if (!archive) return std::unexpected(archive::library_error(archive.error()));
        // The checks above look for this id. An archive under another one would never be found as
        // installed and would be imported at each call.
        if (archive->deck["lineId"].text() != installer_deck_id) return std::unexpected(LibraryError::Storage);
        TRY(archive::import(workspace, *archive, digest));
    }

    // The deck is useful without its images, so their failure doesn't keep the application from starting.
    const auto seeded = seed_thumbnails(workspace, digest, thumbnails);
    if (!seeded) {
        std::fprintf(stderr, "Could not prepare the bundled deck thumbnails: %s\n",
                     seeded.error().debug_text().c_str());
    }
    // Skipped if the deck was there and its thumbnails went through, as then neither an import nor
    // a failed seeding can have left files behind.
    if (installed != 1 || !seeded) (void)assets::recover(connection, workspace.images);
    return {};
}

// Works for an account as well as for the installation profile: the deck is found through the
// fallback, and dropped in the scope where it is kept.
Result<void> exclude(const Workspace& workspace, const std::string& id) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    if (id != installer_deck_id) return std::unexpected(LibraryError::Missing);
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const auto source, installation::onboarding_fallback(connection, scope));
    if (!source) return std::unexpected(LibraryError::Missing);
    // The deck is the installation profile's, so it is dropped under that user and workspace; the
    // rest of the context stays the caller's.
    Context owner = workspace.context;
    owner.user_id = installation_user;
    owner.workspace_id = source->workspace_id;
    TRY(archive::drop_onboarding(transaction, owner, source->scope, id));
    // In the same transaction as the drop, so the deck can't be gone without the row that keeps
    // install from bringing it back. Excluding it twice is no error.
    TRY(transaction->run("INSERT OR IGNORE INTO installation_deck_exclusions VALUES (?)", id));
    // Both scopes show the deck, so both revisions go up. The set merges equal ones: scopes 1 and
    // 5 are raised once each, 1 and 1 just once.
    for (const std::int64_t changed : std::set{source->scope, scope})
        TRY(raise_workspace_revision(transaction.connection(), changed));
    TRY(transaction.commit());
    (void)assets::recover(connection, workspace.images);
    return {};
}

}  // namespace library::onboarding
