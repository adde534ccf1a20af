// How windows close. Pages are asked first (window_close.h). The main window closes last: it waits for the card
// windows, which hold edits of their own, then for running commands, and takes the process with it.
#include "desktop/desktop.h"

using window_shell::Shell;
using window_shell::Window;

namespace {
constexpr guint question_time = 300;  // ms; windows that have nothing to ask are gone by then
}

// Asks one window to close. For the main window with cards open, it asks the cards instead and
// returns; the last card to go asks for the main window again in close_card_window.
void Desktop::request_close(const std::string& window) {
    if (closing || !shell->find(window)) return;
    if (window == "main" && shell->windows().size() > 1) {
        closing_cards_ = true;
        // The labels are gathered first, so that closing a window can't change the list while it
        // is being walked.
        std::vector<std::string> cards;
        for (const auto& open : shell->windows())
            if (open->label() != "main") cards.push_back(open->label());
        for (const auto& card : cards) request_close(card);
        // One that asks whether to save may lie behind the main window, which would then seem not to close.
        g_timeout_add(
            question_time,
            [](gpointer data) -> gboolean {
                // The timer holds a plain pointer, so the Desktop must still exist when it fires.
                auto& desktop = *static_cast<Desktop*>(data);
                for (const auto& open : desktop.shell->windows())
                    if (open->label() != "main" && desktop.window_close.pending(open->label())) open->present();
                return G_SOURCE_REMOVE;
            },
            this);
        return;
    }

    // window_close keeps the state of each request and decides the step: offer force, go on
    // waiting, or, past the next two lines, ask the page with a new number.
    const auto step = window_close.request(window);
    if (step.kind == window_close::WindowClose::Step::OfferForce) return offer_forced_close(window);
    if (step.kind == window_close::WindowClose::Step::Wait) return;
    if (!shell->find(window)->hears("desktop-close")) {  // still loading: nothing to save, and nobody to ask
        // Posted, so that the window isn't destroyed while a caller is still working with it.
        if (window != "main") return Shell::post([this, window] { close_card_window(window); });
        // On a worker, because finish_main_close waits for running operations, and the main thread
        // has to stay free for them.
        Shell::work([this, request = step.request] { (void)finish_main_close(request, true); });
        return;
    }
    // The page sends this number back as `requestId`.
    shell->find(window)->emit("desktop-close", step.request);

    struct Waiting {
        Desktop* desktop;
        std::string window;
        std::uint32_t request;
    };
    // The timer owns the Waiting object and frees it through the last argument. The label is
    // copied, since the window may be gone by then.
    g_timeout_add_full(
        G_PRIORITY_DEFAULT, std::chrono::milliseconds(window_close::answer_time).count(),
        [](gpointer data) -> gboolean {
            const auto& waiting = *static_cast<Waiting*>(data);
            // Applies to this request only: if the page has answered, or a newer request has taken
            // its place, nothing is offered.
            if (waiting.desktop->window_close.unanswered(waiting.window, waiting.request))
                waiting.desktop->offer_forced_close(waiting.window);
            return G_SOURCE_REMOVE;
        },
        new Waiting{this, window, step.request}, [](gpointer data) { delete static_cast<Waiting*>(data); });
}

void Desktop::offer_forced_close(const std::string& window) {
    Window* parent = shell->find(window);
    if (!parent) return;
    surroundings.ask(parent->widget(),
                     {"Закрытие Сорвелы", "Закрыть Сорвелу принудительно?",
                      "Окно не ответило на запрос закрытия. Несохранённые изменения могут быть потеряны.", "Остаться",
                      "Закрыть принудительно"},
                     [this, window](bool go_on) {
                         if (!go_on) return stay_open(window);
                         // Force on the main window goes through leave(), which neither waits for
                         // operations nor installs a staged update. Force on a card closes only
                         // that card.
                         window == "main" ? leave() : close_card_window(window);
                     });
}

// The close that was to bring a restore or an update doesn't come: a later one must not bring them unasked.
void Desktop::call_off() {
    restore = false;
    if (auto staged = staged_update.lock()) (*staged)->reset();
}

// One window that stays stops the whole close. closing_cards_ is cleared so that closing the last
// card later doesn't take the main window along; cards already closed stay closed.
void Desktop::stay_open(const std::string& window) {
    window_close.end(window);
    closing_cards_ = false;
    call_off();
}

void Desktop::close_card_window(const std::string& window) {
    window_close.end(window);
    if (Window* open = shell->find(window)) open->destroy();
    // With two cards open, the first to close leaves two windows and nothing follows; the second
    // leaves only the main one, which is then asked.
    if (closing_cards_ && shell->windows().size() == 1) {
        closing_cards_ = false;
        request_close("main");
    }
}

void Desktop::leave() {
    // Set before quitting, so that local_command and device_command refuse new work from here on.
    closing = true;
    shell->quit();
}

bool Desktop::finish_close(const std::string& window, std::uint32_t request, bool confirmed) {
    // An answer to a request that is no longer current gives false and changes nothing.
    if (!window_close.finish(window, request)) return false;
    Shell::post([this, window, confirmed] { confirmed ? close_card_window(window) : stay_open(window); });
    return true;
}

// Waits for running operations, so it belongs on a worker. True means that the answer was
// accepted, even if it was to stay; false, that the request is out of date.
std::expected<bool, std::string> Desktop::finish_main_close(std::uint32_t request, bool confirmed) {
    if (!window_close.finish("main", request)) return false;
    if (!confirmed) {
        call_off();
        return true;
    }
    // Whether this very call began the closing. Only then may a failure below take it back.
    const bool entered = !closing.exchange(true);
    std::optional<update::StagedUpdate> update;
    // Taken out after `closing` is set: install_update can't stage another one from then on.
    if (auto staged = staged_update.lock()) update = std::exchange(**staged, std::nullopt);

    // A lambda, so that each failure inside, including the early return in TRY, comes to the one
    // place below that undoes the closing.
    const auto close = [&]() -> std::expected<void, std::string> {
        diagnostics.record("window_close", Json::object(), Json{{"status", "waiting"}});
        const auto start = std::chrono::steady_clock::now();
        (void)window_close::wait_for_idle(printing);
        // Unlike printing, whose result is passed over, operations that don't end in time make the
        // close fail.
        const auto idle = window_close::wait_for_idle(operations);
        if (!idle) return std::unexpected("Не удалось дождаться завершения операций. Повторите закрытие.");
        // Installed only when no operation is running any more. The restart is asked for only
        // after the installation went well.
        if (update) {
            TRY(update->install());
            restart = true;
        }
        // Covers the installation too: 200 ms of waiting and 1300 ms of installing give a wait_ms
        // of 1500.
        const auto waited = std::chrono::steady_clock::now() - start;
        diagnostics.record("window_close", Json::object(),
                           Json{{"status", "ready"},
                                {"wait_ms", std::chrono::duration_cast<std::chrono::milliseconds>(waited).count()}});
        return {};
    };
    if (auto closed = close(); !closed) {
        // The application goes on running. The update was taken out above and ends with this call,
        // so it has to be fetched anew.
        call_off();
        if (entered) {
            // Lets commands in again; until this they were refused.
            closing = false;
            diagnostics.record("window_close", Json::object(), Json{{"status", "failed"}});
        }
        return std::unexpected(closed.error());
    }
    // Posted because this runs on a worker, while the shell is ended from its own loop.
    Shell::post([this] { shell->quit(); });
    return true;
}
