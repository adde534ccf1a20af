// Two windows to measure side by side:
//   bench_page bare           a web view with a one-line page, as WebKitGTK gives it
//   bench_page application    the application, on the profile in XDG_DATA_HOME
// Each ends when its first screen is painted, or runs the page script in BENCH_SCRIPT first and prints what it answers.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "desktop/run.h"

namespace {

// Looks for the screen once a frame, then waits two more frames so that what it found has been
// painted. The page script stands in an async function of its own, so it can use await, return its
// answer and call bare. An empty script answers "undefined". If the selector matches nothing, the
// wait goes on and the program does not end.
constexpr const char* report = R"js((async () => {
  const frame = () => new Promise(requestAnimationFrame)
  while (!document.querySelector(BENCH_SCREEN)) await frame()
  await frame()
  await frame()
  const bare = text => webkit.messageHandlers.bare.postMessage(text)
  const answer = await (async () => { BENCH_SCRIPT })()
  webkit.messageHandlers.done.postMessage(String(answer))
})())js";

// Puts the environment variable of that name in place of its first mention in the text, or the
// fallback if it is not set. The name must occur in the text: otherwise find returns npos and
// replace throws.
void replace(std::string& text, const std::string& name, const std::string& fallback) {
    const char* value = std::getenv(name.c_str());
    text.replace(text.find(name), name.size(), value ? value : fallback);
}

// What a process has written for itself, in kB. Whether the libraries it reads are its own depends on what else runs.
long private_memory(const std::filesystem::path& process) {
    // The kernel adds up all mappings of the process in this file. If it cannot be opened, for
    // example because the process has ended, the loop does not run and the sum is 0.
    std::ifstream file(process / "smaps_rollup");
    long sum = 0;
    for (std::string line; std::getline(file, line);) {
        // atol skips the blanks after the colon and stops before the unit, so "Private_Dirty:
        // 1234 kB" adds 1234.
        if (line.starts_with("Private_Dirty:")) sum += std::atol(line.c_str() + line.find(':') + 1);
    }
    return sum;
}

// Of a process's web process, which may stand behind the programs of its sandbox.
long web_memory(const std::filesystem::path& process) {
    long web = 0;
    // With an error code, a process that has ended by now gives an empty walk and counts as 0,
    // where the other constructor would throw.
    std::error_code gone;
    // Linux lists children under the thread that started them, so all threads have to be asked.
    for (const auto& thread : std::filesystem::directory_iterator(process / "task", gone)) {
        std::ifstream children(thread.path() / "children");
        for (std::string id; children >> id;) {
            const std::filesystem::path child = "/proc/" + id;
            std::string name;
            std::getline(std::ifstream(child / "comm") >> std::ws, name);
            // A web process is counted and its own children are not looked at; any other process
            // adds nothing itself but is searched further down. The test is for a prefix because
            // the kernel cuts names in comm to 15 characters.
            web += name.starts_with("WebKitWeb") ? private_memory(child) : web_memory(child);
        }
    }
    return web;
}

// Two numbers in kB with a space between: this process first, then its web processes.
std::string memory() {
    return std::to_string(private_memory("/proc/self")) + " " + std::to_string(web_memory("/proc/self"));
}

// Prepares a content manager before its view loads anything: three message handlers and the script
// that uses them. The plus before each lambda turns it into a plain function pointer, which
// G_CALLBACK needs.
void measure(WebKitUserContentManager* content, const std::string& screen) {
    g_signal_connect(content, "script-message-received::done",
                     G_CALLBACK(+[](WebKitUserContentManager*, WebKitJavascriptResult* result, gpointer) {
                         std::puts(jsc_value_to_string(webkit_javascript_result_get_js_value(result)));
                         // _Exit does not flush the standard streams, so without this the answer
                         // could be lost when the output goes to a pipe. It also skips destructors
                         // and exit handlers, so the time to shut down is not measured.
                         std::fflush(stdout);
                         std::_Exit(0);
                     }),
                     nullptr);
    webkit_user_content_manager_register_script_message_handler(content, "done");
    g_signal_connect(content, "script-message-with-reply-received::bare",
                     G_CALLBACK(+[](WebKitUserContentManager*, JSCValue* value, WebKitScriptMessageReply* reply,
                                    gpointer) -> gboolean {
                         // Sends the value back as it came, which lets a page script measure the
                         // bare cost of a message and its reply.
                         webkit_script_message_reply_return_value(reply, value);
                         return true;
                     }),
                     nullptr);
    webkit_user_content_manager_register_script_message_handler_with_reply(content, "bare", nullptr);
    g_signal_connect(content, "script-message-with-reply-received::memory",
                     G_CALLBACK(+[](WebKitUserContentManager*, JSCValue* value, WebKitScriptMessageReply* reply,
                                    gpointer) -> gboolean {
                         // The answer must be made in the context of the page that asked. It is
                         // released here once it has been handed to the reply.
                         JSCValue* answer = jsc_value_new_string(jsc_value_get_context(value), memory().c_str());
                         webkit_script_message_reply_return_value(reply, answer);
                         g_object_unref(answer);
                         return true;
                     }),
                     nullptr);
    webkit_user_content_manager_register_script_message_handler_with_reply(content, "memory", nullptr);
    std::string source = report;
    // The screen goes into the script as an expression, so the selector brings its own quotes, in
    // BENCH_SCREEN as well.
    replace(source, "BENCH_SCREEN", screen);
    replace(source, "BENCH_SCRIPT", "");
    webkit_user_content_manager_add_script(
        content, webkit_user_script_new(source.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                        WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_END, nullptr, nullptr));
}

int run_bare() {
    gtk_init(nullptr, nullptr);
    WebKitUserContentManager* content = webkit_user_content_manager_new();
    measure(content, "'p'");
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size(GTK_WINDOW(window), 1080, 850);
    GtkWidget* view = webkit_web_view_new_with_user_content_manager(content);
    gtk_container_add(GTK_CONTAINER(window), view);
    gtk_widget_show_all(window);
    // Loaded last, when the script is already in place, since a script is injected as a document
    // loads.
    webkit_web_view_load_html(WEBKIT_WEB_VIEW(view), "<p>Сорвела", nullptr);
    gtk_main();
    // A measured run leaves through _Exit in the done handler. Getting here means that the main
    // loop ended without an answer, which counts as a failure.
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc > 1 && std::string(argv[1]) == "bare") return run_bare();
    desktop::Surroundings surroundings;
    // The application asks for its view here. The handlers and the script are added to its own
    // content manager before the view exists, so its first page already runs the script.
    surroundings.new_view = [](WebKitWebContext* context, WebKitUserContentManager* content, WebKitSettings* settings) {
        measure(content, "'[data-screen=library] .material-tile'");
        // The view is given the application's context, content manager and settings as it is made,
        // because WebKit does not let the first two be changed afterwards.
        return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager",
                                            content, "settings", settings, nullptr));
    };
    // The argument count is given as 1, so the mode word is not passed on to the application as an
    // argument.
    return desktop::run(1, argv, std::move(surroundings));
}
