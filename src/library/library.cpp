/*
 * Opens the image directory and hands each command of the interface to the area that carries it
 * out. Library::run first turns the context into a Workspace, whose scope is 0 if the database has
 * no row for it, and then visits the request. Searches and single cards are handled by the helpers
 * here, because they may also have to look into the installation profile's scope for the
 * onboarding deck.
 */
#include "library/library.h"

#include <sys/stat.h>

#include <cerrno>

#include "base/overloaded.h"
#include "files/staged_file.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/downloads/downloads.h"
#include "library/downloads/roots.h"
#include "library/edit.h"
#include "library/installation.h"
#include "library/onboarding.h"
#include "library/program/program.h"
#include "library/search.h"
#include "library/snapshot.h"
#include "library/sync/sync.h"

namespace library {

namespace {

Result<Json> found_cards(sql::Connection& connection, std::int64_t scope, const SearchRequest& request) {
    // Has to precede the search, which would otherwise read an outdated index. Scope 0 means that
    // there is no workspace row, and so no index to rebuild.
    if (scope != 0) TRY(search::rebuild_if_needed(connection, scope));
    TRY_LET(auto cards, search_cards(connection, scope, request));
    TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
    Json answer{{"cards", std::move(cards)}, {"revision", revision}};
    // Goes on only for a search without a deck or in the installer deck itself, and not for a
    // picker.
    if (request.picker.value_or(false) || request.deck.value_or(installer_deck_id) != installer_deck_id) return answer;

    // An account's lists show the installation profile's onboarding deck, which nothing in it may refer to.
    TRY_LET(const auto onboarding, installation::onboarding_fallback(connection, scope));
    // If the fallback is this very scope, its cards are in `cards` already and would be listed
    // twice.
    if (!onboarding || onboarding->scope == scope) return answer;
    TRY(search::rebuild_if_needed(connection, onboarding->scope));
    // The other scope can hold more decks than this one, so the copy of the request is narrowed to
    // the installer deck, also when the original named none.
    SearchRequest in_deck = request;
    in_deck.deck = installer_deck_id;
    TRY_LET(auto borrowed, search_cards(connection, onboarding->scope, in_deck));
    answer.set("borrowed", std::move(borrowed));
    return answer;
}

Result<Json> open_card(const Workspace& workspace, const std::string& id) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    auto card = card_projection(connection, scope, id, false);
    // Only a missing card leads to the fallback; any other error is answered as it is.
    if (!card && card.error() == LibraryError::Missing) {
        TRY_LET(const bool installed, installation::owns_scope(connection, scope));
        if (installed) return card;
        // An account shows the installation profile's onboarding deck until it has its own; no other card of it.
        TRY_LET(const auto onboarding, installation::onboarding_fallback(connection, scope));
        if (!onboarding) return card;
        card = card_projection(connection, onboarding->scope, id, false);
        // A card from another deck of the profile is reported as missing, the same as an id that
        // doesn't exist.
        if (card && (*card)["bundle"]["deckId"].text() != installer_deck_id) {
            return std::unexpected(LibraryError::Missing);
        }
    }
    if (!card) return card;
    return with_images(workspace.images, std::move(*card));
}

}  // namespace

// mkdir makes just the last level, so `data_directory` must exist already. A failed look at the
// directory counts as its absence, and mkdir then supplies the error to report.
Result<Library> Library::open(sql::Connection& connection, const std::filesystem::path& data_directory) {
    Library library(data_directory / "assets-v1");
    std::error_code ignored;
    if (!std::filesystem::is_directory(library.images_, ignored)) {
        if (::mkdir(library.images_.c_str(), 0777) != 0) return std::unexpected(LibraryError::file(errno));
        // Flushes the parent directory, which holds the new entry; without it a power loss could
        // undo the creation.
        TRY(files::sync_directory(data_directory));
    }
    TRY(assets::recover(connection, library.images_, assets::Unused::SetAside));
    TRY(downloads::check_files(connection, library.images_, assets::Look::AtSize));
    return library;
}

// A context without a row is no error: it gets scope 0, which later code has to expect. Each
// workspace is given the same `promised_`, so what one command notes there is seen by the next.
Result<Workspace> Library::workspace(sql::Connection& connection, const Context& context) const {
    TRY_LET(const auto scope,
            connection.first_integer("SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?",
                                     context.user_id, context.workspace_id));
    return Workspace{connection, images_, scope.value_or(0), context, promised_};
}

// The command is taken by value so that edits, unsaved work and download requests can be moved out
// of it.
Result<Json> Library::run(sql::Connection& connection, const Context& context, Command command) const {
    TRY_LET(const Workspace workspace, this->workspace(connection, context));
    const std::int64_t scope = workspace.scope;
    const LibraryError forbidden = LibraryError::Forbidden;
    // std::visit needs a handler for each alternative and one return type for them all. A new kind
    // of command therefore doesn't compile until it is handled here, and a handler that returns a
    // bare Json or an unexpected must spell out Result<Json>.
    return std::visit(
        Overloaded{
            [&](const Command::Sync& exchange) { return sync::run(workspace, exchange.request); },
            [&](Command::Downloads& downloads) { return downloads::run(workspace, std::move(downloads.request)); },
            [&](const Command::Program& program) { return program::run(connection, scope, context, program.request); },
            [&](const Command::Learning& learning) {
                return learning::run(connection, scope, context, learning.request);
            },
            [&](const Command::Review& review) { return review::run(connection, scope, context, review.request); },
            [&](const Command::Thumbnails& images) { return thumbnails::run(workspace, images.request); },
            [&](Command::Snapshot) { return snapshot(connection, scope); },
            [&](Command::Overview) { return overview(connection, scope); },
            [&](Command::Version) -> Result<Json> { return version(connection); },
            [&](const Command::ExcludeInstallerDeck& deck) -> Result<Json> {
                TRY(onboarding::exclude(workspace, deck.id));
                return Json();
            },
            [&](const Command::Card& card) { return open_card(workspace, card.id); },
            [&](UnsavedWork& work) { return merge_unsaved_work(connection, scope, std::move(work)); },
            [&](const SearchRequest& request) { return found_cards(connection, scope, request); },
            [&](Command::RebuildSearch) -> Result<Json> {
                // Rebuilds without asking whether it is needed, unlike the search in found_cards.
                if (scope != 0) TRY(search::rebuild(connection, scope));
                return Json();
            },
            // The session serves drafts before it comes here, unless the library may not be edited.
            [&](const Command::SaveDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](const Command::ReadDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](const Command::DiscardDraft&) -> Result<Json> { return std::unexpected(forbidden); },
            [&](Command::Mutate& mutate) -> Result<Json> {
                // Checked before anything is moved out of the command or stored. The edit's own
                // error is what gets answered below; the result of the recovery is dropped.
                if (!context.can_edit) return std::unexpected(forbidden);
                auto answer = edit(workspace, mutate.operation, std::move(mutate.edit));
                // A failed edit may have stored images that now belong to nothing.
                if (!answer) (void)assets::recover(connection, images_);
                return answer;
            },
        },
        command.request);
}

}  // namespace library
