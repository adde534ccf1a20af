#include "desktop/run.h"

#include <filesystem>

#include "config/context.h"

namespace desktop {

int run(int argc, char** argv, Surroundings surroundings) {
    gtk_init(&argc, &argv);
    const auto data_directory = std::filesystem::path(g_get_user_data_dir()) / config::identifier;
    std::filesystem::create_directories(data_directory);

    window_shell::Shell shell({
        .scheme = config::page_scheme,
        .data_directory = data_directory,
        .asset = [&](const std::string& path) { return surroundings.assets.serve(path); },
        .call =
            [&](window_shell::Call call) {
                if (call.command == "take_intents") return call.reply(Json::array());
                call.reply(std::unexpected("the command " + call.command + " is not built yet"));
            },
        .open_link = {},
        .new_view = surroundings.new_view,
    });
    if (surroundings.prepare) surroundings.prepare(shell);
    shell.open({
        .label = "main",
        .title = config::product_name,
        .width = config::window_width,
        .height = config::window_height,
        .min_width = config::window_min_width,
        .min_height = config::window_min_height,
        .start_scripts = {},
        .close_requested = [&] { shell.quit(); },
        .page_terminated = {},
        .files_dropped = {},
    });
    shell.run();
    return 0;
}

}  // namespace desktop
