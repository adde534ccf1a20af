#include "window_shell/sandbox.h"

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

}  // namespace

void try_sandbox() { trial = std::async(std::launch::async, possible).share(); }

void isolate(WebKitWebContext* context) {
    if (!trial.valid()) try_sandbox();
    if (!trial.get()) return;
    webkit_web_context_set_sandbox_enabled(context, true);
    // An installed package holds the web view's own programs.
    if (const char* package = std::getenv("APPDIR")) webkit_web_context_add_path_to_sandbox(context, package, true);
}

}  // namespace window_shell
