/*
 * Takes a call from a window, finds its command by name, checks that this window may use it and
 * runs it on the thread its table row asks for. The handler's result goes back through the call's
 * reply, as do refusals, unreadable arguments and faults, so a caller is not left waiting.
 */
#include "commands/commands.h"

#include <algorithm>
#include <array>

#include "base/fault.h"
#include "commands/handlers.h"
#include "session/error.h"

namespace commands {

namespace {

constexpr auto Main = Windows::Main;
constexpr auto All = Windows::All;
constexpr auto Worker = Thread::Worker;

// A row holds the name a window sends, the windows allowed to send it, the thread and the handler.
// A new command needs its row and a higher count: with too small a count this doesn't compile,
// with too large a one empty rows remain at the end. The search is linear, so the order is free.
constexpr std::array<Command, 32> table{{
    {"ai_request", Main, Worker, ai_request},
    {"ai_statistics", Main, Worker, ai_statistics},
    {"archive_http", Main, Worker, archive_http},
    {"check_update", Main, Worker, check_update},
    {"desktop_started", Main, Worker, desktop_started},
    {"finish_close", All, Worker, finish_close},
    {"import_deck_archive", Main, Worker, import_deck_archive},
    {"incident_origin", All, Thread::Main, incident_origin},
    {"install_update", Main, Worker, install_update},
    {"local_library", All, Worker, local_library},
    {"open_account_page", Main, Thread::Main, open_account_page},
    {"open_sync_card_window", Main, Worker, open_sync_card_window},
    {"print_document", Main, Worker, print_document},
    {"profile_http", Main, Worker, profile_http},
    {"read_image_drop", All, Worker, read_image_drop},
    {"read_notices", Main, Worker, read_notices},
    {"render_thumbnail", Main, Worker, render_thumbnail},
    {"request_window_close", All, Thread::Main, request_window_close},
    {"save_archive_export", Main, Worker, save_archive_export},
    {"save_diagnostics", Main, Worker, save_diagnostics},
    {"save_incident", All, Worker, save_incident},
    {"send_incident", All, Worker, send_incident},
    {"session_billing", Main, Worker, session_billing},
    {"session_devices", Main, Worker, session_devices},
    {"session_login", Main, Worker, session_login},
    {"session_logout", Main, Worker, session_logout},
    {"session_revalidate", Main, Worker, session_revalidate},
    {"session_revoke_device", Main, Worker, session_revoke_device},
    {"session_status", All, Worker, session_status},
    {"sync_http", Main, Worker, sync_http},
    {"take_intents", Main, Thread::Main, take_intents},
    {"update_available", Main, Thread::Main, update_available},
}};

// Arguments that are not valid JSON are answered here, without calling the handler.
void run(const Command& command, const Caller& caller, const std::string& arguments, const window_shell::Reply& reply) {
    const bool finished = run_guarded([&] {
        const auto values = Json::parse(arguments);
        if (!values) return reply(std::unexpected("invalid arguments: " + values.error().message));
        reply(command.run(caller, Arguments(command.name, *values)));
    });
    // A fault ended the command: the caller must not wait for ever.
    if (!finished) reply(std::unexpected(session::UiError::from(session::SessionError::Unavailable{}).json()));
}

}  // namespace

// The pointer leads into the constant table, so it stays valid after the call and a worker may
// keep it. An unknown name gives null.
const Command* find(std::string_view name) {
    const auto found = std::ranges::find(table, name, &Command::name);
    return found == table.end() ? nullptr : &*found;
}

// The main window may send every command; a window named "sync-card-…" only the rows marked All,
// such as session_status but not session_login. Other windows may send none.
bool allowed(const Command& command, std::string_view window) {
    return window == "main" || (command.windows == Windows::All && window.starts_with("sync-card-"));
}

void dispatch(Desktop& desktop, window_shell::Call call) {
    const Command* command = find(call.command);
    if (!command || !allowed(*command, call.window))
        return call.reply(std::unexpected("command " + call.command + " not allowed in window " + call.window));
    // Runs in place, on the thread that called dispatch, and replies before dispatch returns.
    if (command->thread == Thread::Main) return run(*command, {desktop, call.window}, call.arguments, call.reply);
    // The call is moved into the job because its window, arguments and reply are needed after
    // dispatch has returned. The desktop is only referred to and must outlive the job.
    window_shell::Shell::work([&desktop, command, call = std::move(call)] {
        run(*command, {desktop, call.window}, call.arguments, call.reply);
    });
}

}  // namespace commands
