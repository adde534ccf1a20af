// Decks as files: import and export through a file that the user chooses.
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "files/user_files.h"
#include "incident/operation.h"

namespace commands {

// The file comes from an intent or, without one, from the dialog. Null means that the user chose
// nothing.
Answer import_deck_archive(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::LibraryContext>("identity"));
    TRY_LET(const auto intent, arguments.read<std::optional<std::string>>("intent"));
    Desktop& desktop = caller.desktop;

    std::optional<std::filesystem::path> path;
    if (intent) {
        path = desktop.intents.archive(*intent);
        // An intent without an archive ends here; the dialog is not offered in its place.
        if (!path) return failed(library::LibraryError::Missing);
    } else {
        auto chosen =
            desktop.choose(caller.window, {desktop::FileChoice::Open, "Открыть архив колоды", "*.sorvela", ""});
        if (!chosen) return failed(chosen.error());
        if (!*chosen) return nullptr;
        path = std::move(*chosen);
    }
    // The operation begins once the path is known, so the time spent in the dialog is not part of
    // it.
    auto answer = incident::operation("archive_import", "apply", [&] {
        return local_command(desktop, [&](auto& local) { return local.import_archive(identity, *path); });
    });
    if (!answer) return failed(answer.error());
    return std::move(*answer);
}

// Saves either an export prepared by the server or a local deck. True means the file was written,
// false that no destination was chosen.
Answer save_archive_export(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::LibraryContext>("identity"));
    TRY_LET(const auto server_export, arguments.read<std::optional<std::string>>("export"));
    TRY_LET(const auto deck, arguments.read<std::optional<std::string>>("localDeck"));
    // An export that a server prepared belongs to an account.
    const auto* account = std::get_if<session::AccountKey>(&identity.library);
    // A server export needs an account library, anything else needs a deck. The lambdas below
    // dereference these values relying on this check. If both are given, the server export wins
    // and the deck is ignored.
    if (server_export ? !account : !deck) return failed(library::LibraryError::Forbidden);

    Desktop& desktop = caller.desktop;
    if (!server_export) {
        // Asked before the dialog, so that nobody picks a file for an export that is then refused.
        const auto permitted =
            local_command(desktop, [&](auto& local) { return local.check_local_archive_export(identity, *deck); });
        if (!permitted) return failed(permitted.error());
    }
    const auto chosen = desktop.choose(
        caller.window, {desktop::FileChoice::Save, "Сохранить архив колоды", "*.sorvela", "Колода.sorvela"});
    if (!chosen) return failed(chosen.error());
    if (!*chosen) return false;
    // The name is settled first, so the check sees the path that will really be written.
    const auto destination =
        files::external_destination(files::named_as_deck_archive(**chosen), desktop.data_directory);
    if (!destination) return failed(destination.error());

    const auto download = [&](auto& session) {
        return session.download_archive(*account, *server_export, *destination);
    };
    const auto write = [&](auto& local) { return local.save_local_archive(identity, *deck, *destination); };
    // Only the chosen lambda runs, so the other one's empty values are never touched.
    const auto saved = server_export ? device_command(desktop, download) : local_command(desktop, write);
    if (!saved) return failed(saved.error());
    return true;
}

}  // namespace commands
