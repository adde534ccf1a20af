/*
 * Brings deck archives into a library and writes decks out to files. An import passes the rights
 * check first, then reads the file, then stores the deck through the workspace. An export needs a
 * permission for the deck if the library is an account's, and none if it is the device's own.
 * Saving goes through a staged file, so the destination is handed over only when the archive is
 * complete and the permission has been checked again.
 */
#include <cerrno>
#include <cstdio>

#include "base/identifier.h"
#include "deck_archive/contents.h"
#include "files/staged_file.h"
#include "files/user_files.h"
#include "library/archive.h"
#include "library/assets.h"
#include "session/session.h"

namespace session {

namespace {

const SessionError forbidden = library::LibraryError::Forbidden;

}  // namespace

Result<library::Context> LocalSession::import_access(const LibraryContext& context) {
    TRY(check(context));
    const auto* key = std::get_if<AccountKey>(&context.library);
    if (!key) return installation_access();
    TRY_LET(const VaultData data, account_data(*key));
    // Relies on account_data answering with an active account, which is dereferenced here without
    // a check.
    TRY_LET(const Verified verified, verify(*data.active));
    // The right to read is not enough, as an import adds a deck to the account.
    if (!verified.claims.can_create()) return std::unexpected(forbidden);
    TRY_LET(library::Context access, account_context(*data.active, verified, false));
    // Where the server hasn't counted what is left, it alone can tell whether the deck fits.
    if (!verified.claims.remaining_quota) access.limits = {};
    return access;
}

Result<Json> LocalSession::import_archive(const LibraryContext& context, const std::filesystem::path& path) {
    TRY_LET(const library::Context access, import_access(context));
    TRY_LET(const files::DeckArchive file, files::read_deck_archive(path, directory_));
    const auto archive = deck_archive::contents::Archive::read(file.bytes);
    if (!archive) return std::unexpected(library::archive::library_error(archive.error()));

    TRY_LET(const library::Workspace workspace, library_.workspace(store_.connection(), access));
    auto answer = library::archive::import(workspace, *archive);
    if (!answer) {
        // Images were stored before the failure; no row names them now.
        (void)library::assets::recover(store_.connection(), library_.images());
        return std::unexpected(answer.error());
    }
    // The name and size are those of the archive file as it was read, not of what was unpacked
    // from it.
    answer->set("filename", file.name);
    answer->set("size", file.bytes.size());
    return std::move(*answer);
}

Result<void> LocalSession::check_export_permission(const LibraryContext& context, const std::string& deck) {
    TRY(check(context));
    const auto* key = std::get_if<AccountKey>(&context.library);
    if (!key) return {};
    TRY_LET(const auto until, archive_permission_expiry(*key, deck));
    // Only the presence of an expiry matters here. A lookup that fails has already returned its
    // own error above, so the text below is for a deck without a permission.
    if (until) return {};
    return std::unexpected(
        library::LibraryError::invalid("Подключитесь к интернету, чтобы подтвердить разрешение на экспорт колоды."));
}

// Costs about as much as a real export, as the deck goes through the same writer. The answer holds
// for this moment only, so saving checks again.
Result<void> LocalSession::check_local_archive_export(const LibraryContext& context, const std::string& deck) {
    // Written to nowhere: whatever keeps the deck from becoming a file is told before a place for it is chosen.
    return write_local_archive(context, deck, "/dev/null");
}

Result<void> LocalSession::write_local_archive(const LibraryContext& context, const std::string& deck,
                                               const std::filesystem::path& target) {
    if (!library::valid_id(deck)) return std::unexpected(SessionError::Unavailable{});
    TRY(check_export_permission(context, deck));
    TRY_LET(library::Context access, installation_access());
    // An account's deck is read as the device's own would be: the permission was checked above.
    if (const auto* key = std::get_if<AccountKey>(&context.library)) {
        // AccountKey holds the user at 0 and the workspace at 1.
        access.user_id = (*key)[0];
        access.workspace_id = (*key)[1];
    }
    TRY_LET(const library::Workspace workspace, library_.workspace(store_.connection(), access));
    // The w empties a file that is already there, and the e keeps the descriptor from being
    // inherited by a program started meanwhile. errno is read right after, before another call can
    // change it.
    deck_archive::container::File file(std::fopen(target.c_str(), "we"));
    if (!file) return std::unexpected(library::LibraryError::file(errno));
    TRY_LET(file, library::archive::write(workspace, deck, std::move(file)));
    return {};
}

Result<void> LocalSession::save_local_archive(const LibraryContext& context, const std::string& deck,
                                              const std::filesystem::path& destination) {
    // The staged file is created in the destination's directory, so a bare file name without one
    // is refused.
    if (!destination.has_parent_path()) return std::unexpected(library::LibraryError::Storage);
    TRY_LET(auto staged, files::StagedFile::create(destination.parent_path()));
    TRY(write_local_archive(context, deck, staged.path()));
    TRY(check_export_permission(context, deck));  // it may have run out meanwhile
    // The first step that is given the destination itself. A failure before it leaves a file
    // already there as it was.
    TRY(staged.commit(destination));
    return {};
}

}  // namespace session
