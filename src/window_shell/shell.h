#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <expected>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Windows that show web pages of the application and let them call named commands. This layer knows pages, windows and
// threads; what the commands do, and who may call them, is decided by its owner.
//
// Every page of the application's own scheme finds, before its first script runs:
//
//   window.sorvela = {
//     label: string                                   the window's label
//     invoke(name: string, args?: object): Promise    the command's JSON answer, or a rejection with its error value
//     listen(event: string, handler: (payload) => void): Promise<() => void>     the answer stops listening
//   }
//
// Threads: everything here belongs to the main thread, except Shell::post, Shell::work, Window events by label
// (Shell::emit) and Reply, which any thread may use.
namespace window_shell {

using Answer = std::expected<Json, Json>;
using Reply = std::function<void(const Answer&)>;  // only the first call counts

struct Call {
    std::string window;     // label, taken from the web view, never from the message
    std::string command;    // as the page sent it
    std::string arguments;  // JSON text, not parsed yet
    Reply reply;
};

struct Asset {
    std::string bytes;
    std::string content_type;
    std::string content_security_policy;  // empty: no such header
};

struct WindowSettings {
    std::string label;
    std::string title;
    std::string page = "index.html";
    int width = 800, height = 600;
    int min_width = 0, min_height = 0;
    std::vector<std::string> start_scripts;  // run before the page's own

    std::function<void()> close_requested;  // the window stays open until destroy()
    std::function<void(WebKitWebProcessTerminationReason)> page_terminated;
    std::function<void(std::vector<std::filesystem::path>, int x, int y)> files_dropped;
};

class Shell;

class Window {
public:
    ~Window();
    const std::string& label() const { return settings_.label; }
    GtkWindow* widget() const { return window_; }
    WebKitWebView* view() const { return view_; }

    void present(const std::string& activation = "");  // see activation.h
    void request_close();                              // as if the user had closed it
    void reload();
    void emit(std::string_view event, const Json& payload);
    bool hears(const std::string& event) const;  // whether its page listens; one that is loading doesn't yet
    void destroy();                              // the object is gone afterwards

private:
    friend class Shell;
    Window(Shell& shell, WindowSettings settings);
    void accept_drops();

    Shell& shell_;
    WindowSettings settings_;
    GtkWindow* window_ = nullptr;
    WebKitWebView* view_ = nullptr;
    std::map<std::string, int> listeners_;  // by event
    int drop_x_ = 0, drop_y_ = 0;
};

struct ShellSettings {
    std::string scheme;                                                  // pages live at scheme://localhost/
    std::filesystem::path data_directory;                                // local storage and the like
    std::function<std::optional<Asset>(const std::string& path)> asset;  // called on a worker
    std::function<void(Call)> call;                                      // called on the main thread
    std::function<void(const std::string& url)> open_link;               // http and https links that want a window
    // Builds the web view of a window; a test program can hand out views that a driver may control.
    std::function<WebKitWebView*(WebKitWebContext*, WebKitUserContentManager*, WebKitSettings*)> new_view;
};

class Shell {
public:
    explicit Shell(ShellSettings settings);
    ~Shell();
    Shell(const Shell&) = delete;

    Window& open(WindowSettings settings);
    Window* find(std::string_view label) const;
    const std::vector<std::unique_ptr<Window>>& windows() const { return windows_; }
    WebKitWebContext* context() const { return context_; }

    void run();  // returns after quit()
    void quit();
    void close_all();  // ends the pages in order, so that their storage is written

    void emit(std::string label, std::string event, Json payload);  // a window that is gone hears nothing

    static void post(std::function<void()> task);  // runs it on the main thread, later
    static void work(std::function<void()> task);  // runs it on a worker, where it may block

private:
    friend class Window;
    bool own_page(const char* uri) const;
    void serve(WebKitURISchemeRequest* request);
    bool decide(WebKitWebView* view, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) const;
    void receive(Window& window, JSCValue* message, WebKitScriptMessageReply* reply) const;

    ShellSettings settings_;
    WebKitWebContext* context_ = nullptr;
    GMainLoop* loop_ = nullptr;
    std::vector<std::unique_ptr<Window>> windows_;
};

}  // namespace window_shell
