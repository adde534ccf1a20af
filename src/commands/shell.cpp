// The application's own commands: closing, launches, updates, the web site and printing. They fail with a plain text.
#include "browser/browser.h"
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "incident/storage.h"
#include "recovery/recovery.h"
#include "update/check.h"
#include "update/notices.h"

namespace commands {

// Only begins the close. The answer is null whether or not the window will go; the page's decision
// comes back through finish_close.
Answer request_window_close(const Caller& caller, const Arguments&) {
    caller.desktop.request_close(caller.window);
    return nullptr;
}

Answer finish_close(const Caller& caller, const Arguments& arguments) {
    // The number that went out with the event "desktop-close". It ties the answer to one request,
    // so a late answer to an earlier one has no effect.
    TRY_LET(const auto request, arguments.read<std::uint32_t>("requestId"));
    TRY_LET(const auto confirmed, arguments.read<std::optional<bool>>("confirmed"));
    Desktop& desktop = caller.desktop;
    // Without `confirmed`, absent or null, the page only says that it has heard the question and
    // hasn't decided yet.
    if (!confirmed) return desktop.window_close.acknowledge(caller.window, request);
    // A card window is closed in a posted task and the answer comes at once. The main window's
    // answer takes as long as the running operations do, so this command can't run on the main
    // thread.
    if (caller.window != "main") return desktop.finish_close(caller.window, request, *confirmed);
    TRY_LET(const bool current, desktop.finish_main_close(request, *confirmed));
    return current;
}

Answer take_intents(const Caller& caller, const Arguments&) { return caller.desktop.intents.take(); }

Answer desktop_started(const Caller& caller, const Arguments&) {
    incident::watch_signals(caller.desktop.data_directory, caller.desktop.known_schema());
    // The start counts as finished only when this mark is set. If that fails, the images are not
    // looked at either.
    if (!recovery::mark_started(caller.desktop.data_directory))
        return std::unexpected("Не удалось завершить запуск профиля.");
    // Reads every downloaded file, so it runs on a worker, and the page gets its answer without
    // waiting.
    window_shell::Shell::work([&desktop = caller.desktop] { look_at_images(desktop); });
    return nullptr;
}

// The page names what it wants to see, and browser::address builds the address from it; an error
// there ends the command before the browser is asked.
Answer open_account_page(const Caller& caller, const Arguments& arguments) {
    browser::Page page;
    TRY_LET(page.page, arguments.read<std::string>("page"));
    TRY_LET(page.selection, arguments.read<std::optional<Json>>("selection"));
    TRY_LET(page.deck, arguments.read<std::optional<std::string>>("deck"));
    TRY_LET(page.slug, arguments.read<std::optional<std::string>>("slug"));
    TRY_LET(const std::string address, browser::address(page));
    if (!caller.desktop.surroundings.browse(address))
        return std::unexpected("Не удалось открыть браузер по умолчанию.");
    return nullptr;
}

Answer print_document(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::LibraryContext>("identity"));
    TRY_LET(const auto paper, arguments.read<std::string>("paper"));
    TRY_LET(const auto landscape, arguments.read<bool>("landscape"));
    // Compared exactly: "A4" is refused as well. The choice below relies on this, since it takes
    // whatever isn't "a4" for Letter.
    if (paper != "a4" && paper != "letter") return std::unexpected("Неизвестный формат бумаги.");
    const desktop::PrintSetup setup{paper == "a4" ? desktop::PrintSetup::A4 : desktop::PrintSetup::Letter, landscape};

    Desktop& desktop = caller.desktop;
    // An identity that the session turns down prints nothing. Only the message is passed on,
    // because the commands of this file fail with a plain text.
    if (const auto open = local_command(desktop, [&](auto& local) { return local.check(identity); }); !open)
        return std::unexpected(session::UiError::from(open.error()).message);
    const auto hold = desktop.printing.try_share();  // pages that have yet to reach the printer would be lost
    const auto printed = Desktop::on_main<desktop::Printed>([&](std::function<void(desktop::Printed)> done) {
        // The window may have closed before the main thread came to this. `done` must be called
        // even so, or the command would have no result; the page is told nothing went wrong.
        const auto* window = desktop.shell->find(caller.window);
        if (!window) return done(desktop::Printed::Cancelled);
        // `done` goes along with the print job, and this command ends when it is called.
        desktop.surroundings.print(window->widget(), window->view(), setup, std::move(done));
    });
    if (printed == desktop::Printed::Failed) return std::unexpected("Не удалось напечатать документ.");
    return nullptr;  // cancelling is the user's right, not a failure
}

// Whose work the application carries, and on what terms: the interface's part is built into it.
Answer read_notices(const Caller& caller, const Arguments&) {
    Json notices = update::package_notices();
    // The text is put in as it stands, so the asset must itself be valid JSON. Without the asset
    // the list is empty.
    notices.set("interface", Json::verbatim(caller.desktop.surroundings.assets.get("/notices.json").value_or("[]")));
    return notices;
}

Answer update_available(const Caller&, const Arguments&) { return update::available(); }

Answer check_update(const Caller&, const Arguments& arguments) {
    TRY_LET(const auto channel, arguments.read<update::Channel>("channel"));
    TRY_LET(const auto release, update::check(channel));
    // Null means that there is nothing newer to offer; a failed check has already returned its
    // error above.
    return release ? Json(release->version.text()) : Json();
}

// Fetches the update and asks the window to close, as the user would: the close installs it.
Answer install_update(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto channel, arguments.read<update::Channel>("channel"));
    TRY_LET(const auto version, arguments.read<std::string>("version"));
    Desktop& desktop = caller.desktop;
    // Sets the flag and looks at its old value in one step, so only one of two simultaneous calls
    // goes on. The guard stands after this line on purpose: a refused call must not clear the flag
    // of the running one.
    if (desktop.downloading_update.exchange(true)) return std::unexpected("Загрузка обновления уже выполняется.");
    struct Guard {
        std::atomic_bool& flag;
        ~Guard() { flag = false; }
    } const guard{desktop.downloading_update};
    // Done before the lock below is taken, because closing needs that lock and a download may be
    // long.
    TRY_LET(auto update, update::download(channel, version));
    {
        auto staged = desktop.staged_update.lock();
        if (!staged) return std::unexpected("poisoned lock: another task failed inside");
        // Looked at under the lock that finish_main_close takes after it has set `closing`. So
        // either `closing` is seen here, or that close comes to the lock later and finds this
        // update. An update already staged is not replaced.
        if (desktop.window_close.pending(caller.window) || **staged || desktop.closing)
            return std::unexpected("Сорвела уже закрывается.");
        **staged = std::move(update);
    }
    // The lock is released by now, which call_off needs if the user decides to stay; the update is
    // then dropped.
    window_shell::Shell::post([&desktop, window = caller.window] { desktop.request_close(window); });
    return nullptr;
}

}  // namespace commands
