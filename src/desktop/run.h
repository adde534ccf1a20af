#pragma once

#include "config/assets.h"
#include "window_shell/shell.h"

namespace desktop {

// What the application takes from its surroundings. Tests replace parts of it.
struct Surroundings {
    config::Assets assets = config::Assets::embedded();
    // Set up before the first window: a driver's automation, for one.
    std::function<void(window_shell::Shell&)> prepare;
    decltype(window_shell::ShellSettings::new_view) new_view;
};

// The whole life of the process; answers its exit status.
int run(int argc, char** argv, Surroundings surroundings);

}  // namespace desktop
