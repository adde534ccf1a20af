// Commands that work on the material of this device. They fail with an error object.
#include <algorithm>

#include "base/base64.h"
#include "base/identifier.h"
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "files/user_files.h"
#include "incident/operation.h"
#include "library/downloads/roots.h"
#include "thumbnail_render/renderer.h"

namespace commands {

namespace {

// Measured on the steady clock, so setting the system time changes nothing. A drop exactly 30 s
// old is still served, one of 31 s is not.
constexpr auto drop_lifetime = std::chrono::seconds(30);

// The stage that a fault in this command is reported with.
incident::Operation stage(const library::Command& command) {
    using Command = library::Command;
    // Both bring the server's material into the library, so a fault in either is reported as the
    // same stage.
    if (std::holds_alternative<Command::Sync>(command.request) ||
        std::holds_alternative<Command::Downloads>(command.request))
        return {"sync", "apply"};
    // Only making or changing a card counts as saving one. Other edits fall through to the general
    // stage below.
    if (const auto* mutate = std::get_if<Command::Mutate>(&command.request)) {
        if (mutate->edit.is("card", "create") || mutate->edit.is("card", "update")) return {"card_save", "apply"};
    }
    return {"library_load", "read_local"};
}

// Whether open card windows, or the main window beside them, must look at their data anew.
bool changes_cards(const library::Command& command) {
    using Command = library::Command;
    // Of the sync requests only a Resolve counts; the others tell no window. A Mutate counts
    // whatever it edits.
    if (const auto* sync = std::get_if<Command::Sync>(&command.request))
        return std::holds_alternative<library::sync::Resolve>(sync->request.request);
    return std::holds_alternative<Command::Mutate>(command.request);
}

// Others use the library meanwhile. Fails where the database can't be shared, as on a full disk.
session::Result<Json> read_aside(Desktop& desktop, const session::LibraryContext& identity,
                                 const library::Command& command) {
    // Declared outside the lambda to outlive local_command, whose own share ends when it returns.
    // Without this one, closing could find the operations idle while read() below still runs.
    std::optional<window_close::OperationsLock::Hold> hold;
    TRY_LET(const auto read, local_command(desktop, [&](auto& local) {
                // Closing waits for the reading, too.
                if (auto share = desktop.operations.try_share()) hold.emplace(std::move(*share));
                // Under the session lock the reading is only prepared; what comes back is a
                // function that does it.
                return local.reading(identity, command);
            }));
    // Runs after local_command has let go of the session, so other commands can use it in the
    // meantime.
    return read();
}

// Sends the event to the open windows except the sender's. The label is copied into the posted
// task, which may run after the command has returned.
void tell_other_windows(Desktop& desktop, const std::string& sender) {
    window_shell::Shell::post([&desktop, sender] {
        for (const auto& window : desktop.shell->windows())
            if (window->label() != sender) window->emit("desktop-card-window-change", nullptr);
    });
}

}  // namespace

// Works in three steps: takes the list of hashes under the session lock, reads the files without
// it, and goes back under the lock only if a file turned out bad. The long reading thus doesn't
// hold up other commands, and in the usual case, with all files whole, nothing more is done.
void look_at_images(Desktop& desktop) {
    std::filesystem::path folder;
    const auto files = local_command(desktop, [&](auto& local) -> session::Result<std::vector<std::string>> {
        folder = local.library().images();
        TRY_LET(auto hashes, library::downloads::checked_files(local.store().connection()));
        return hashes;
    });
    if (!files) return;
    const auto whole = [&](const std::string& hash) {
        // Once closing begins, each remaining file counts as whole, so the search runs out quickly
        // without reading further.
        return desktop.closing || library::assets::verified_bytes(folder, hash);
    };
    if (std::ranges::all_of(*files, whole)) return;
    // The search above stops at the first bad file and doesn't say which it was. This pass
    // therefore goes over the files again, now with the store's connection at hand, and is refused
    // if the application is closing.
    const auto checked = local_command(desktop, [&](auto& local) -> session::Result<void> {
        TRY(library::downloads::check_files(local.store().connection(), folder, library::assets::Look::AtBytes));
        return {};
    });
    // The empty label stands for no sender: the main window is told as well.
    if (checked) tell_other_windows(desktop, "");
}

Answer local_library(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::LibraryContext>("identity"));
    TRY_LET(auto command, arguments.read<library::Command>("command"));
    Desktop& desktop = caller.desktop;
    // This, the stage and `shared` are taken now because the command is moved away below, while
    // they are needed after it has run.
    const auto diagnostic = command.diagnostic();
    const auto [operation, phase] = stage(command);
    const bool shared = changes_cards(command);

    auto answer = incident::operation(operation, phase, [&] {
        // A long reading is tried beside the session first. If that fails, for whatever reason,
        // its error is dropped and the command goes the ordinary way; read_aside took it by const
        // reference, so it is still whole.
        if (command.reads_for_long()) {
            auto answer = read_aside(desktop, identity, command);
            if (answer) return answer;
        }
        // Holds the session lock until the command is done. The move is the last use of `command`.
        return local_command(desktop, [&](auto& local) { return local.profile_library(identity, std::move(command)); });
    });
    if (!answer) {
        const auto error = session::UiError::from(answer.error());
        // Damage already found is told at once. A storage error alone proves none, so it only
        // starts a search.
        if (sql::damage_found())
            desktop.tell_damage();
        else if (error.code == "local_storage")
            desktop.look_for_damage();
        // The record takes only what diagnostics::code accepts; another code is written as
        // "unknown_error", while the page still gets the full error.
        if (diagnostic)
            desktop.diagnostics.record(diagnostic->label, diagnostic->details,
                                       Json{{"code", diagnostics::code(error.code).value_or("unknown_error")}});
        return std::unexpected(error.json());
    }
    if (diagnostic && diagnostic->record_success)
        desktop.diagnostics.record(diagnostic->label, diagnostic->details,
                                   Json{{"applied", answer->boolean()}, {"status", "ok"}});
    // Reached only on success: after a failed command the other windows are not told to look
    // again.
    if (shared) tell_other_windows(desktop, caller.window);
    return std::move(*answer);
}

Answer open_sync_card_window(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::LibraryContext>("identity"));
    // The same argument a second time, now as raw JSON: the typed value serves the check against
    // the session, this one goes to the new window as the page gave it.
    TRY_LET(const auto selected, arguments.read<Json>("identity"));
    TRY_LET(const auto card, arguments.read<std::string>("card"));
    TRY_LET(const auto program, arguments.read<std::optional<std::string>>("program"));
    const auto problem = [](const char* message) {
        return std::unexpected(Json{{"code", "local_storage"}, {"message", message}});
    };
    // Both ids are checked before they reach the store or a window. An absent program is fine and
    // means a card that is not read from a downloaded program.
    if (!library::valid_id(card) || (program && !library::valid_id(*program)))
        return problem("Не удалось открыть окно карточки.");

    Desktop& desktop = caller.desktop;
    const library::Command read =
        program ? library::Command{library::Command::Downloads{{library::downloads::ProgramCard{*program, card}}}}
                : library::Command{library::Command::Card{card}};
    // Read before the window opens: a card that can't be read gets no window, and the title is
    // needed for the heading.
    const auto stored = local_command(desktop, [&](auto& local) { return local.profile_library(identity, read); });
    if (!stored) return problem("Не удалось открыть локальную карточку.");
    const std::string_view title = (*stored)["summary"]["title"].text();
    // A title "Sum" gives the heading "Sum — Сорвела"; a card without a title is headed
    // "Карточка".
    const std::string heading = title.empty() ? "Карточка" : std::string(title) + " — Сорвела";
    const Json selection{{"identity", selected}, {"card", card}, {"program", program}};

    // Closing may have begun since the card was read, so it is looked at again on the main thread.
    // `done` is called in both cases, because on_main gets its result from it.
    const bool opened = Desktop::on_main<bool>([&](std::function<void(bool)> done) {
        if (!desktop.closing) desktop.open_card_window(card, heading, selection);
        done(!desktop.closing);
    });
    if (!opened) return problem("Не удалось открыть окно карточки.");
    return nullptr;
}

Answer read_image_drop(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto id, arguments.read<std::string>("id"));
    std::optional<Desktop::ImageDrop> drop;
    // The drop is taken out while the lock is held, so two calls with the same id can't both get
    // it. A wrong id or another window leaves it in place for the rightful caller.
    if (auto kept = caller.desktop.image_drop.lock(); kept && **kept) {
        if ((**kept)->id == id && (**kept)->window == caller.window) drop = std::exchange(**kept, std::nullopt);
    }
    // A drop that came too late has been taken out all the same. The page sees one error for late,
    // foreign and unknown drops.
    if (!drop || std::chrono::steady_clock::now() - drop->time > drop_lifetime)
        return failed(library::LibraryError::Missing);
    // The lock is released by now, so reading large files doesn't block the next drop.
    const auto images = files::read_images(drop->paths, caller.desktop.data_directory);
    if (!images) return failed(images.error());
    Json::Array answer;
    for (const auto& image : *images)
        answer.push_back(Json{{"name", image.name}, {"mime", image.mime}, {"data", base64::encode(image.bytes)}});
    return Json(std::move(answer));
}

// Works from the bundle that the page hands over and the application's assets, without entering
// the local or the account session.
Answer render_thumbnail(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto bundle, arguments.read<Json>("bundle"));
    TRY_LET(const auto cover, arguments.read<bool>("cover"));
    return thumbnail_render::render(caller.desktop.surroundings.assets, bundle, cover);
}

}  // namespace commands
