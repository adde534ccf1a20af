#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/library_error.h"
#include "desktop/surroundings.h"
#include "diagnostics/diagnostics.h"
#include "instance/launch.h"
#include "session/session.h"
#include "update/installed.h"
#include "window_close/window_close.h"
#include "window_shell/shell.h"

// The application's state for the process's life, and what its parts do together. Commands get it by reference.
class Desktop {
public:
    Desktop(std::filesystem::path data_directory, desktop::Surroundings surroundings)
        : data_directory(std::move(data_directory)), surroundings(std::move(surroundings)),
          diagnostics(this->data_directory) {}
    Desktop(const Desktop&) = delete;

    const std::filesystem::path data_directory;
    const desktop::Surroundings surroundings;
    diagnostics::Diagnostics diagnostics;
    instance::Intents intents;
    // The profile, open before the first window. Online operations hold `account` for their whole run; `local` is held
    // for short steps only, never during a request.
    std::unique_ptr<Guarded<session::Session>> account;
    Guarded<session::LocalSession>* local = nullptr;
    std::atomic<std::uint64_t> schema_version = 0;  // 0: not known
    std::optional<std::uint64_t> known_schema() const {
        return schema_version ? std::optional(schema_version.load()) : std::nullopt;
    }
    std::unique_ptr<window_shell::Shell> shell;

    // Closing. `closing` refuses new commands; `operations` tells when the running ones have ended.
    window_close::WindowClose window_close;
    window_close::OperationsLock operations;
    window_close::OperationsLock printing;  // apart: a printer that never answers must not keep the window open
    std::atomic_bool closing = false;
    std::atomic_bool restore = false;  // the copy, once the profile is closed
    std::atomic_bool restart = false;  // into the update that was just installed
    Guarded<std::optional<update::StagedUpdate>> staged_update;
    std::atomic_bool downloading_update = false;

    // The files last dropped onto a window, until its page reads them.
    struct ImageDrop {
        std::string id, window;
        std::vector<std::filesystem::path> paths;
        std::chrono::steady_clock::time_point time;
    };
    Guarded<std::optional<ImageDrop>> image_drop;

    // Main thread.
    void open_main_window();
    void open_card_window(const std::string& card, const std::string& title, const Json& selection);
    void launched(const std::string& activation);  // tells the interface that an intent waits
    void request_close(const std::string& window);
    // The database turned out damaged. Says so once, and offers the latest copy, or tells how to save what is left.
    void tell_damage();
    // For a failure that nothing explains: looks once, on a worker, whether the database is damaged.
    void look_for_damage();
    void watch_sleep();

    // Any thread.
    bool finish_close(const std::string& window, std::uint32_t request, bool confirmed);  // of a card window
    // Of the main window. Waits for running commands and installs a staged update; the error is for the user.
    std::expected<bool, std::string> finish_main_close(std::uint32_t request, bool confirmed);
    void emit_to_all(const std::string& event, const Json& payload);

    // Runs `start` on the main thread and waits for the answer that it hands to `done`. Workers only.
    template <typename Answer>
    static Answer on_main(std::function<void(std::function<void(Answer)> done)> start) {
        // Shared: this thread may be gone from here before the other has left set_value().
        const auto promise = std::make_shared<std::promise<Answer>>();
        auto answer = promise->get_future();
        window_shell::Shell::post([promise, start = std::move(start)] {
            start([promise](Answer answer) { promise->set_value(std::move(answer)); });
        });
        return answer.get();
    }
    // The system's file chooser over a window. Nothing: the user cancelled.
    library::Result<std::optional<std::filesystem::path>> choose(const std::string& window,
                                                                 const desktop::FileChoice& choice);

private:
    window_shell::WindowSettings window_settings(std::string label, std::string title);
    void page_terminated(WebKitWebProcessTerminationReason reason);
    void card_page_terminated(const std::string& label, WebKitWebProcessTerminationReason reason);
    void offer_forced_close(const std::string& window);
    void close_card_window(const std::string& window);
    void call_off();
    void stay_open(const std::string& window);
    void leave();

    bool closing_cards_ = false;  // the main window waits for them
    std::atomic_bool handling_termination_ = false;
    bool damage_told_ = false;
    std::atomic_bool damage_looked_for_ = false;
};
