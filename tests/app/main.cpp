// The application as developers and end-to-end tests run it: a WebDriver may control its pages, and the interface comes
// from dist/, so that a changed screen needs no new link.
#include <cstdlib>

#include "desktop/run.h"

namespace {

WebKitWebView* new_controlled_view(WebKitWebContext* context, WebKitUserContentManager* content,
                                   WebKitSettings* settings) {
    webkit_settings_set_enable_developer_extras(settings, true);
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, true);
    return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager", content,
                                        "settings", settings, "is-controlled-by-automation", true, nullptr));
}

void allow_automation(window_shell::Shell& shell) {
    webkit_web_context_set_automation_allowed(shell.context(), true);
    const auto started = +[](WebKitWebContext*, WebKitAutomationSession* session, gpointer shell) {
        const auto view = +[](WebKitAutomationSession*, gpointer shell) {
            return static_cast<window_shell::Shell*>(shell)->find("main")->view();
        };
        g_signal_connect(session, "create-web-view", G_CALLBACK(view), shell);
    };
    g_signal_connect(shell.context(), "automation-started", G_CALLBACK(started), &shell);
}

}  // namespace

int main(int argc, char** argv) {
    const char* interface = std::getenv("SORVELA_INTERFACE");
    return desktop::run(argc, argv,
                        {.assets = config::Assets::folder(interface ? interface : SORVELA_SOURCE_DIR "/dist"),
                         .prepare = allow_automation,
                         .new_view = new_controlled_view});
}
