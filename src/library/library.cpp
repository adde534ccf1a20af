#include "library/library.h"

#include <sys/stat.h>

#include <cerrno>

#include "files/staged_file.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/installation.h"
#include "library/rows.h"
#include "library/search.h"
#include "library/snapshot.h"

namespace library {

namespace {

template <typename... Cases>
struct Overloaded : Cases... {
    using Cases::operator()...;
};

Result<Json> found_cards(sql::Connection& connection, std::int64_t scope, const SearchRequest& request) {
    if (scope != 0) TRY(search::rebuild_if_needed(connection, scope));
    TRY_LET(auto cards, search_cards(connection, scope, request));
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    return Json{{"cards", std::move(cards)}, {"revision", revision}};
}

}  // namespace

Result<Library> Library::open(sql::Connection& connection, const std::filesystem::path& data_directory) {
    Library library(data_directory / "assets-v1");
    std::error_code ignored;
    if (!std::filesystem::is_directory(library.assets_, ignored)) {
        if (::mkdir(library.assets_.c_str(), 0777) != 0) return std::unexpected(LibraryError::file(errno));
        TRY(files::sync_directory(data_directory));
    }
    TRY(library.recover(connection));
    TRY(library.check_download_files(connection));
    return library;
}

Result<void> Library::recover(sql::Connection& connection) const { return assets::recover(connection, assets_); }

Result<Json> Library::run(sql::Connection& connection, const Context& context, Command command) {
    TRY_LET(const auto workspace,
            connection.first_integer("SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?",
                                     context.user_id, context.workspace_id));
    const std::int64_t scope = workspace.value_or(0);  // 0 matches no row: a library nobody wrote to reads as empty
    const LibraryError forbidden = LibraryError::Forbidden;
    // Synchronisation, downloads and programs need an account, which this version can't sign in to.
    const LibraryError without_account = LibraryError::Forbidden;
    return std::visit(
        Overloaded{
            [&](const Command::Sync&) -> Result<Json> { return std::unexpected(without_account); },
            [&](const Command::Downloads&) -> Result<Json> { return std::unexpected(without_account); },
            [&](const Command::Program&) -> Result<Json> { return std::unexpected(without_account); },
            [&](const Command::Learning& learning) {
                return learning::run(connection, scope, context, learning.request);
            },
            [&](const Command::Review& review) { return review::run(connection, scope, context, review.request); },
            [&](const Command::Thumbnails& images) {
                return thumbnails(connection, scope, context.download_quota, images.request);
            },
            [&](Command::Snapshot) { return snapshot(connection, scope); },
            [&](const Command::ExcludeInstallerDeck& deck) -> Result<Json> {
                TRY(exclude_installer_deck(connection, context, scope, deck.id));
                return Json();
            },
            [&](const Command::Card& card) { return open_card(connection, scope, card.id); },
            [&](const SearchRequest& request) { return found_cards(connection, scope, request); },
            [&](Command::RebuildSearch) -> Result<Json> {
                if (workspace) TRY(search::rebuild(connection, scope));
                return Json();
            },
            // The session serves drafts before it comes here, unless the library may not be edited.
            [&](const Command::SaveDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](const Command::ReadDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](const Command::DiscardDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](Command::Mutate& edit) -> Result<Json> {
                if (!context.can_create) return std::unexpected(forbidden);
                auto answer = mutate(connection, context, edit.operation, std::move(edit.change));
                // A failed edit may have stored images that now belong to nothing.
                if (!answer) (void)recover(connection);
                return answer;
            },
        },
        command.request);
}

Result<Json> Library::open_card(sql::Connection& connection, std::int64_t scope, const std::string& id) const {
    auto card = card_projection(connection, scope, id, false);
    if (!card && card.error() == LibraryError::Missing) {
        TRY_LET(const bool installed, installation::owns_scope(connection, scope));
        if (installed) return card;
        // An account shows the installation profile's onboarding deck until it has its own; no other card of it.
        TRY_LET(const auto onboarding, installation::onboarding_fallback(connection, scope));
        if (!onboarding) return card;
        card = card_projection(connection, onboarding->scope, id, false);
        if (card && (*card)["bundle"]["deckId"].text() != INSTALLER_DECK_ID) {
            return std::unexpected(LibraryError::Missing);
        }
    }
    if (!card) return card;
    return hydrate(std::move(*card));
}

}  // namespace library
