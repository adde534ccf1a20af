#include "window_shell/activation.h"

#include <gdk/gdkwayland.h>
#include <gdk/gdkx.h>

#include <cstdlib>

namespace window_shell {

std::string given_activation() {
    for (const char* name : activation_variables)
        if (const char* token = std::getenv(name); token && *token) return token;
    return "";
}

std::string new_activation(const std::string& program) {
    GdkDisplay* display = gdk_display_get_default();
    if (GDK_IS_X11_DISPLAY(display)) {
        // All that counts is the time of the last click or key. Without one the program would be kept behind.
        const guint32 time = gdk_x11_display_get_user_time(display);
        return time ? "_TIME" + std::to_string(time) : "";
    }
    if (!GDK_IS_WAYLAND_DISPLAY(display)) return "";
    GAppLaunchContext* context = G_APP_LAUNCH_CONTEXT(gdk_display_get_app_launch_context(display));
    GAppInfo* started = g_app_info_create_from_commandline("", program.c_str(), G_APP_INFO_CREATE_NONE, nullptr);
    char* token = g_app_launch_context_get_startup_notify_id(context, started, nullptr);
    std::string answer = token ? token : "";
    g_free(token);
    g_object_unref(started);
    g_object_unref(context);
    return answer;
}

void present(GtkWindow* window, const std::string& activation) {
    GdkDisplay* display = gtk_widget_get_display(GTK_WIDGET(window));
    if (!activation.empty()) {
        if (GDK_IS_X11_DISPLAY(display)) gdk_x11_display_set_startup_notification_id(display, activation.c_str());
        if (GDK_IS_WAYLAND_DISPLAY(display))
            gdk_wayland_display_set_startup_notification_id(display, activation.c_str());
    }
    gtk_window_present(window);
    // Otherwise the pointer would go on showing that a program starts.
    if (!activation.empty()) gdk_notify_startup_complete_with_id(activation.c_str());
}

}  // namespace window_shell
