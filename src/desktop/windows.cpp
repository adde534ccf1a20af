#include <dlfcn.h>
#include <glib.h>

#include "config/context.h"
#include "desktop/desktop.h"
#include "desktop/opening.h"
#include "incident/origin.h"
#include "recovery/recovery.h"

using window_shell::Shell;
using window_shell::Window;

namespace {

std::string new_id() {
    char* text = g_uuid_string_random();
    std::string id = text;
    g_free(text);
    return id;
}

std::string termination_name(WebKitWebProcessTerminationReason reason) {
    switch (reason) {
    case WEBKIT_WEB_PROCESS_CRASHED: return "Crashed";
    case WEBKIT_WEB_PROCESS_EXCEEDED_MEMORY_LIMIT: return "ExceededMemoryLimit";
    case WEBKIT_WEB_PROCESS_TERMINATED_BY_API: return "TerminatedByApi";
    }
    return "__Unknown(" + std::to_string(static_cast<int>(reason)) + ")";
}

// Pages need EGL, and the library alone is not enough: it answers no display where no driver is installed.
bool can_draw() {
    void* library = dlopen("libEGL.so.1", RTLD_NOW);
    if (!library) return false;
    const auto display = reinterpret_cast<void* (*)(void*)>(dlsym(library, "eglGetDisplay"));
    return display && display(nullptr);
}

// Asks what the first screen shows while the page still loads the interface, which takes the answers by their questions
// (see bridge.ts). The identity is the one that bridge.ts makes of a status.
constexpr const char* first_questions = R"js({
  const asked = window.sorvelaAskedAhead = new Map()
  const ask = (command, args) => {
    const answer = window.sorvela.invoke(command, args)
    answer.catch(() => {})  // whoever takes it hears of the failure
    asked.set(JSON.stringify([command, args]), answer)
    return answer
  }
  ask('session_status').then(({ state, installation_id, context_id, profile, can_read_own }) => {
    const identity = state === 'local' ? { installation_id, context_id }
      : state === 'ready' && can_read_own && [profile.user_id, profile.workspace_id, profile.device_id]
    if (identity) ask('local_library', { identity, command: { type: 'overview' } })
  }, () => {})
})js";

}  // namespace

window_shell::WindowSettings Desktop::window_settings(std::string label, std::string title) {
    return {
        .label = label,
        .title = std::move(title),
        .width = config::window_width,
        .height = config::window_height,
        .min_width = config::window_min_width,
        .min_height = config::window_min_height,
        .start_scripts = {incident::origin_script(known_schema())},
        .close_requested = [this, label] { request_close(label); },
        .page_terminated = {},
        .files_dropped =
            [this, label](std::vector<std::filesystem::path> paths, int x, int y) {
                ImageDrop drop{new_id(), label, std::move(paths), std::chrono::steady_clock::now()};
                const Json event{{"id", drop.id}, {"x", x}, {"y", y}};
                if (auto kept = image_drop.lock()) {
                    **kept = std::move(drop);
                    shell->emit(label, "editor-image-drop", event);
                }
            },
    };
}

void Desktop::open_main_window() {
    auto settings = window_settings("main", config::product_name);
    settings.start_scripts.push_back(first_questions);
    settings.page_terminated = [this](WebKitWebProcessTerminationReason reason) { page_terminated(reason); };
    shell->open(std::move(settings));
}

void Desktop::open_card_window(const std::string& card, const std::string& title, const Json& selection) {
    const std::string label = "sync-card-" + card;
    if (Window* window = shell->find(label)) return window->present();
    auto settings = window_settings(label, title);
    settings.page_terminated = [this, label](WebKitWebProcessTerminationReason reason) {
        card_page_terminated(label, reason);
    };
    settings.start_scripts.push_back("window.sorvelaSyncCardWindow = " + selection.dump() + ";");
    shell->open(std::move(settings));
}

void Desktop::launched(const std::string& activation) {
    Window* main = shell ? shell->find("main") : nullptr;
    if (!main) return;  // the page asks for waiting intents when it starts
    main->present(activation);
    main->emit("desktop-intent", nullptr);
}

void Desktop::page_terminated(WebKitWebProcessTerminationReason reason) {
    if (closing || handling_termination_.exchange(true)) return;
    diagnostics.record("webview_terminated", Json::object(), Json{{"reason", termination_name(reason)}});
    Shell::post([this] {
        const auto report = incident::Input(incident::Kind::WebviewTerminated).with_schema_version(known_schema());
        const char* message = can_draw() ? "Окно Сорвелы завершилось с ошибкой."
                                         : "В системе нет драйвера графики (EGL), и Сорвела не может показать своё "
                                           "окно. Установите драйвер видеокарты или Mesa и запустите Сорвелу снова.";
        const auto choice =
            surroundings.present_incident(data_directory, {report, message, {.restore = {}, .go_on = true}});
        if (choice != incident::Choice::Continue) return leave();
        handling_termination_ = false;
        stay_open("main");  // the page that was asked to close is gone
        if (Window* main = shell->find("main")) main->reload();
    });
}

// The window goes on showing the last picture of its page: nothing typed into that is kept.
void Desktop::card_page_terminated(const std::string& label, WebKitWebProcessTerminationReason reason) {
    if (closing) return;
    diagnostics.record("webview_terminated", Json::object(), Json{{"reason", termination_name(reason)}});
    Shell::post([this, label] {
        Window* window = shell->find(label);
        if (!window) return;
        if (window_close.pending(label)) return close_card_window(label);
        surroundings.ask(window->widget(),
                         {"Карточка", "Окно карточки завершилось с ошибкой.",
                          "Несохранённые изменения остались в черновике. Он откроется вместе с карточкой.", "Закрыть",
                          "Открыть снова"},
                         [this, label](bool again) {
                             if (!again) return close_card_window(label);
                             if (Window* window = shell->find(label)) window->reload();
                         });
    });
}

void Desktop::tell_damage() {
    Shell::post([this] {
        if (closing || std::exchange(damage_told_, true)) return;
        const auto meaning = desktop::meaning_of_restore(data_directory);
        const std::string advice =
            meaning ? "Можно вернуться к копии: для этого Сорвела закроется и восстановит её при следующем запуске."
                    : "Сорвела ничего не удалила. Сохраните колоды, которые ещё открываются: «Экспорт колоды» в меню "
                      "колоды. Затем закройте Сорвелу, переименуйте папку\n" +
                          data_directory.string() + "\nзапустите Сорвелу снова и импортируйте сохранённые колоды.";
        const auto report = incident::Input(incident::Kind::ProfileOpen)
                                .with_schema_version(known_schema())
                                .with_code("storage_unavailable");
        const auto choice =
            surroundings.present_incident(data_directory, {report,
                                                           "Файл библиотеки повреждён: часть её не читается. " + advice,
                                                           {.restore = meaning, .go_on = true}});
        if (choice == incident::Choice::Continue) return;
        restore = choice == incident::Choice::Restore;
        request_close("main");
    });
}

void Desktop::look_for_damage() {
    if (damage_looked_for_.exchange(true)) return;
    Shell::work([this] {
        if (recovery::database_damaged(data_directory)) tell_damage();
    });
}

void Desktop::emit_to_all(const std::string& event, const Json& payload) {
    Shell::post([this, event, payload] {
        for (const auto& window : shell->windows()) window->emit(event, payload);
    });
}

library::Result<std::optional<std::filesystem::path>> Desktop::choose(const std::string& window,
                                                                      const desktop::FileChoice& choice) {
    using Chosen = std::optional<std::filesystem::path>;
    try {
        return on_main<Chosen>([&](std::function<void(Chosen)> done) {
            Window* parent = shell->find(window);
            surroundings.choose(parent ? parent->widget() : nullptr, choice, std::move(done));
        });
    } catch (const std::future_error&) {
        return std::unexpected(library::LibraryError::Storage);
    }
}

void Desktop::watch_sleep() {
    g_bus_get(
        G_BUS_TYPE_SYSTEM, nullptr,
        [](GObject*, GAsyncResult* result, gpointer self) {
            GDBusConnection* bus = g_bus_get_finish(result, nullptr);
            if (!bus) return;  // no login manager: no notices
            const auto notice = [](GDBusConnection*, const char*, const char*, const char*, const char*,
                                   GVariant* parameters, gpointer self) {
                if (!g_variant_is_of_type(parameters, G_VARIANT_TYPE("(b)"))) return;
                gboolean sleeping = false;
                g_variant_get(parameters, "(b)", &sleeping);
                static_cast<Desktop*>(self)->emit_to_all("desktop-sleep", sleeping != 0);
            };
            // The connection is kept for the process's life.
            g_dbus_connection_signal_subscribe(bus, "org.freedesktop.login1", "org.freedesktop.login1.Manager",
                                               "PrepareForSleep", "/org/freedesktop/login1", nullptr,
                                               G_DBUS_SIGNAL_FLAGS_NONE, notice, self, nullptr);
        },
        this);
}
