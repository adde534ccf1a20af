#include "desktop/run.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "base/fault.h"
#include "commands/commands.h"
#include "config/context.h"
#include "desktop/desktop.h"
#include "desktop/opening.h"
#include "files/problem.h"
#include "incident/operation.h"
#include "incident/origin.h"
#include "incident/storage.h"
#include "instance/instance.h"
#include "recovery/recovery.h"
#include "update/environment.h"
#include "update/installed.h"
#include "update/registration.h"
#include "window_shell/sandbox.h"

namespace desktop {

namespace {

using Problem = std::unexpected<std::string>;  // ends the start; the text is for the user

int fatal(const std::string& text) {
    const std::string message = "Не удалось запустить Сорвелу. " + text;
    std::fprintf(stderr, "%s\n", message.c_str());
    if (gtk_init_check(nullptr, nullptr)) {
        GtkWidget* dialog = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_NONE, "%s",
                                                   message.c_str());
        gtk_window_set_title(GTK_WINDOW(dialog), config::product_name);
        gtk_dialog_add_button(GTK_DIALOG(dialog), "Закрыть", GTK_RESPONSE_CLOSE);
        gtk_dialog_run(GTK_DIALOG(dialog));
    }
    return 1;
}

// Ours alone: the profile holds what the user wrote, and images inside it carry ordinary permissions.
std::expected<std::filesystem::path, std::string> prepare_data_directory() {
    const auto path = std::filesystem::path(g_get_user_data_dir()) / config::identifier;
    const auto problem = [&](const std::string& why) {
        return Problem("Каталог данных " + path.string() + ": " + why);
    };
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) return problem(files::problem_text(errno));
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return problem(files::problem_text(errno));
    if (!S_ISDIR(status.st_mode)) return problem("это не каталог.");
    if (status.st_uid != geteuid()) return problem("он принадлежит другому пользователю.");
    if (access(path.c_str(), R_OK | W_OK | X_OK) != 0) return problem(files::problem_text(errno));
    return path;
}

// For every window and dialog. Without its picture the application works as well.
void set_default_icon(const config::Assets& assets) {
    const auto picture = assets.get("/sorvela-192.png");
    if (!picture) return;
    GdkPixbufLoader* loader = gdk_pixbuf_loader_new();
    const auto* bytes = reinterpret_cast<const guchar*>(picture->data());
    const bool written = gdk_pixbuf_loader_write(loader, bytes, picture->size(), nullptr);
    const bool closed = gdk_pixbuf_loader_close(loader, nullptr);
    if (written && closed) gtk_window_set_default_icon(gdk_pixbuf_loader_get_pixbuf(loader));
    g_object_unref(loader);
}

// A fault ends a command or the process; either way the next start tells of it.
void remember_crashes(Desktop& desktop) {
    static FaultHook earlier;
    earlier = set_fault_hook([&desktop](std::string_view what) {
        incident::mark_crash(desktop.data_directory, desktop.known_schema());
        if (earlier) earlier(what);
    });
}

// Holds the id of the process whose sandbox has failed. A process keeps its id when it starts again, so the variable
// means nothing to any other.
constexpr const char* failed_sandbox = "SORVELA_FAILED_SANDBOX";

void start_without_sandbox(const instance::Launch& launch) {
    update::start_again(launch.argument(), std::string(failed_sandbox) + "=" + std::to_string(getpid()));
}

// Before there are threads: the variable is gone afterwards.
bool take_sandbox_failure() {
    const char* process = std::getenv(failed_sandbox);
    const bool failed = process && process == std::to_string(getpid());
    unsetenv(failed_sandbox);
    return failed;
}

// On a worker. Until now the sandbox might have ended the process, and left the registration half done for good.
void first_page_started() {
    window_shell::page_has_started();
    window_shell::Shell::work([] { update::register_package(g_get_user_data_dir()); });
}

std::expected<int, std::string> start(std::span<const std::string_view> arguments, Surroundings surroundings) {
    const bool sandbox_failed = take_sandbox_failure();
    TRY_LET(const auto launch, instance::Launch::parse(arguments));
    TRY_LET(const auto data_directory, prepare_data_directory());

    // Lives until the process ends: workers may still be waiting for a dialog or an answer when the last window is
    // gone.
    Desktop& desktop = *new Desktop(data_directory, std::move(surroundings).completed());
    TRY_LET(const auto instance,
            instance::Instance::claim(
                data_directory, launch, [&desktop](const instance::Launch& later, const std::string& activation) {
                    if (desktop.closing) return false;
                    desktop.intents.add(later);
                    window_shell::Shell::post([&desktop, activation] { desktop.launched(activation); });
                    return true;
                }));
    if (!instance) return 0;
    if (launch.kind != instance::Launch::Focus) desktop.intents.add(launch);

    if (!gtk_init_check(nullptr, nullptr)) return Problem("Нет доступа к экрану.");
    if (sandbox_failed) {
        window_shell::forgo_sandbox();
        desktop.diagnostics.record("sandbox", Json::object(), Json{{"status", "off"}, {"code", "start_failed"}});
    } else {
        window_shell::try_sandbox([launch] { start_without_sandbox(launch); });
    }
    set_default_icon(desktop.surroundings.assets);
    incident::current_operation = incident::Operation{"app_start", "prepare"};
    incident::origin(std::nullopt);
    remember_crashes(desktop);
    incident::watch_signals(data_directory, std::nullopt);
    const Start asked = launch.kind == instance::Launch::Recovery ? Start::RecoveryAsked : Start::Ordinary;
    if (const auto ended = open_profile(desktop, sandbox_failed ? Start::Resumed : asked)) return *ended;
    desktop.diagnostics.record("desktop_start", Json{{"version", config::version}}, Json{{"status", "ok"}});

    const bool opened = run_guarded([&] {
        desktop.shell = std::make_unique<window_shell::Shell>(window_shell::ShellSettings{
            .scheme = config::page_scheme,
            .data_directory = data_directory,
            .asset =
                [&desktop](const std::string& path) {
                    static std::once_flag first;
                    std::call_once(first, first_page_started);
                    return desktop.surroundings.assets.serve(path);
                },
            .call = [&desktop](window_shell::Call call) { commands::dispatch(desktop, std::move(call)); },
            .open_link = [&desktop](const std::string& address) { desktop.surroundings.browse(address); },
            .new_view = desktop.surroundings.new_view,
        });
        if (desktop.surroundings.prepare) desktop.surroundings.prepare(*desktop.shell);
        desktop.watch_sleep();
        desktop.open_main_window();
    });
    if (!opened) {
        const auto report =
            incident::Input(incident::Kind::WebviewTerminated).with_schema_version(desktop.known_schema());
        desktop.surroundings.present_incident(data_directory, {report, "Не удалось запустить окно Сорвелы.", {}});
        return 1;
    }
    desktop.shell->run();
    desktop.shell->close_all();
    if (auto local = desktop.local->try_lock()) (*local)->gather();

    if (desktop.restore) {
        if (!recovery::restore_later(data_directory)) return Problem("Не удалось восстановить копию.");
        desktop.restart = update::available();
    }
    if (desktop.restart) {
        instance->release();
        return Problem(update::restart());
    }
    return 0;
}

}  // namespace

int run(int argc, char** argv, Surroundings surroundings) {
    // No page is drawn by the graphics card (see Window). Without this the drivers would be loaded all the same to ask
    // what they can do, which takes a tenth of a second, and under NVIDIA's the window would stay empty.
    update::set_inner_variable("WEBKIT_DISABLE_COMPOSITING_MODE", "1");
    update::set_inner_variable("GDK_GL", "disable");
    // Quick collections leave whatever has outlived one, and whole drawings hang on it: after a long day the page would
    // be three times as large as in the morning. So each collection looks at everything.
    update::set_inner_variable("JSC_useGenerationalGC", "0");
    g_set_prgname(config::identifier);
    g_set_application_name(config::product_name);

    const std::vector<std::string_view> arguments(argv + std::min(argc, 1), argv + argc);
    const auto status = start(arguments, std::move(surroundings));
    const int code = status ? *status : fatal(status.error());
    std::fflush(nullptr);
    std::_Exit(code);  // see Desktop's lifetime
}

}  // namespace desktop
