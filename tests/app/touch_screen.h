#pragma once

#include <gtk/gtk.h>

#include <filesystem>
#include <functional>

// From now on fingers are the only pointer. They touch the target as the file says, which is used up: a line for each
// moment, with the places of all fingers then ("x y x y"), an empty one when all have left.
void connect_touch_screen(std::filesystem::path touches, std::function<GtkWidget*()> target);
