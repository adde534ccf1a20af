#include "window_shell/sandbox.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <future>

namespace window_shell {

namespace {

// The web view ends the whole application when its sandbox can't be made, and some systems and most containers forbid
// it: this tries the same in small.
bool possible() {
    // At last it starts itself, the one program that is surely there.
    char** const command = g_strsplit(
        "/usr/bin/bwrap --unshare-uts --unshare-pid --unshare-net --ro-bind / / --ro-bind /sys/class /sys/class --dev /dev "
        "--proc /proc --tmpfs /tmp -- /proc/self/exe --version",
        " ", -1);
    GSubprocessLauncher* launcher = g_subprocess_launcher_new(
        static_cast<GSubprocessFlags>(G_SUBPROCESS_FLAGS_STDOUT_SILENCE | G_SUBPROCESS_FLAGS_STDERR_SILENCE));
    GSubprocess* trial = g_subprocess_launcher_spawnv(launcher, command, nullptr);
    g_strfreev(command);
    const bool works = trial && g_subprocess_wait_check(trial, nullptr, nullptr);
    if (trial) g_object_unref(trial);
    g_object_unref(launcher);
    return works;
}

std::shared_future<bool> trial;
bool forgone = false;
std::function<void()> on_failure;
std::atomic<bool> page_started = false;

void hear_last_words(const char* domain, GLogLevelFlags level, const char* message, gpointer) {
    if (on_failure && !page_started) {
        std::fprintf(stderr, "The sandbox failed: %s\n", message);
        on_failure();
    }
    g_log_default_handler(domain, level, message, nullptr);
}

}  // namespace

void try_sandbox(std::function<void()> failed) {
    on_failure = std::move(failed);
    trial = std::async(std::launch::async, possible).share();
}

void forgo_sandbox() { forgone = true; }

void page_has_started() { page_started = true; }

void isolate(WebKitWebContext* context) {
    if (forgone) return;
    if (!trial.valid()) try_sandbox({});
    if (!trial.get()) return;
    // The web view's errors have no domain; those of GTK and GLib have, and say nothing of the sandbox.
    constexpr auto fatal = static_cast<GLogLevelFlags>(G_LOG_LEVEL_ERROR | G_LOG_FLAG_FATAL);
    if (!page_started) g_log_set_handler(nullptr, fatal, hear_last_words, nullptr);
    webkit_web_context_set_sandbox_enabled(context, true);
    // An installed package holds the web view's own programs.
    if (const char* package = std::getenv("APPDIR")) webkit_web_context_add_path_to_sandbox(context, package, true);
}

}  // namespace window_shell
