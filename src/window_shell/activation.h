#pragma once

#include <gtk/gtk.h>

#include <string>

// A desktop lets a window come to the front only for what its user has just done. A token proves that: whoever starts
// a program puts it into the program's environment, and it is good for one window.
namespace window_shell {

inline constexpr const char* activation_variables[] = {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"};

// The one that this process was started with; empty: none. GTK takes it away when it opens the display.
std::string given_activation();
// For a program that is started now. Main thread.
std::string new_activation(const std::string& program);
// Shows the window and brings it to the front. Main thread.
void present(GtkWindow* window, const std::string& activation);

}  // namespace window_shell
