#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "config/assets.h"
#include "incident/dialog.h"
#include "window_shell/shell.h"

namespace desktop {

struct Question {
    std::string title, text, details;
    std::string stay, go_on;  // the two buttons; an empty `stay` leaves one
};

struct FileChoice {
    enum Mode { Open, Save } mode;
    std::string title;
    std::string pattern;         // such as "*.sorvela"
    std::string suggested_name;  // when saving
};

struct PrintSetup {
    enum Paper { A4, Letter } paper;
    bool landscape;
};
enum class Printed { Done, Cancelled, Failed };

// Something went wrong while no page can tell of it.
struct IncidentNotice {
    incident::Input report;
    std::string message;
    incident::Offers offers;
};

// What the application takes from its surroundings. Tests replace parts of it: a chooser or a print dialog has nobody
// to answer it there. All functions are called on the main thread, and `done` comes back on it.
struct Surroundings {
    config::Assets assets = config::Assets::embedded();
    std::function<void(window_shell::Shell&)> prepare{};  // before the first window
    decltype(window_shell::ShellSettings::new_view) new_view{};

    std::function<void(GtkWindow*, const Question&, std::function<void(bool go_on)> done)> ask{};
    std::function<void(GtkWindow*, const FileChoice&, std::function<void(std::optional<std::filesystem::path>)> done)>
        choose{};
    std::function<void(GtkWindow*, WebKitWebView*, const PrintSetup&, std::function<void(Printed)> done)> print{};
    std::function<bool(const std::string& address)> browse{};
    // Waits for the answer. Main thread, with or without windows.
    std::function<incident::Choice(const std::filesystem::path& data_directory, const IncidentNotice&)>
        present_incident{};

    // With the system's own dialogs and browser wherever a part is not given.
    Surroundings completed() &&;
};

}  // namespace desktop
