/*
 * Shows web pages in GTK windows and connects them with the application. Pages are served from
 * memory under an own scheme; their messages go through receive() to the owner's `call`, and each
 * answer returns through PendingReply. Work that may block runs on the pool, and post() brings its
 * results back to the main loop, where GTK and WebKit are used. The shell owns the windows, and
 * posted tasks look them up by label, since a window may be gone by then.
 */
#include "window_shell/shell.h"

#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>
#include <vector>

#include "base/fault.h"
#include "window_shell/activation.h"
#include "window_shell/sandbox.h"

namespace window_shell {

namespace {

// The page's script and the signal name in Window's constructor spell this name out themselves:
// change all three together, or messages no longer arrive.
constexpr const char* channel = "sorvelaCommand";
// In bytes of the reply's text. From this size on, an answer is followed by a malloc_trim() on a
// worker.
constexpr std::size_t large_answer = 1'000'000;

// One message is "name\narguments": the permission check needs the name only, and the arguments of some commands are
// megabytes long, so they are parsed on the worker that runs the command.
constexpr std::string_view page_api = R"js((() => {
  const channel = window.webkit.messageHandlers.sorvelaCommand
  // Half an emoji, as cutting a text leaves it, is no UTF-8: the whole edit would be refused.
  const whole = (key, value) => (typeof value === 'string' ? value.toWellFormed() : value)
  const write = args => {
    const text = JSON.stringify(args)
    return text.includes('\\ud') ? JSON.stringify(args, whole) : text
  }
  // Every answer comes as an error's text: see PendingReply.
  const send = text => channel.postMessage(text).catch(answer => answer.message)
  const invoke = async (name, args = {}) => {
    const answer = JSON.parse(await send(name + '\n' + write(args)))
    if ('error' in answer) throw answer.error
    return answer.ok
  }
  const listen = async (event, handler) => {
    const forward = e => handler(e.detail)
    window.addEventListener('native:' + event, forward)
    await send('listen\n' + event)
    return () => {
      window.removeEventListener('native:' + event, forward)
      void send('unlisten\n' + event)
    }
  }
  Object.defineProperty(window, 'sorvela', { value: Object.freeze({ label: LABEL, invoke, listen }) })
})()
)js";

// Answers a script message from whichever thread finishes the command. The answer goes as an error's text, because a
// value needs the JavaScript context that WebKit reads it in, and WebKit drops that after ten seconds without a
// message: a value of the former one would be freed twice.
struct PendingReply {
    // The reference taken in the constructor is given back by the task that send() posts, so
    // send() must run exactly once. `answered` sees to that, whichever threads compete.
    WebKitScriptMessageReply* reply;
    std::atomic_flag answered = ATOMIC_FLAG_INIT;

    explicit PendingReply(WebKitScriptMessageReply* reply) : reply(webkit_script_message_reply_ref(reply)) {}
    PendingReply(const PendingReply&) = delete;
    // Runs when the last copy of the Reply is gone, because those copies share this object.
    ~PendingReply() {
        // A command that was dropped without an answer must not leave the page waiting.
        if (!answered.test_and_set()) send(R"({"error":"the command was dropped"})");
    }

    // The first answer wins and later ones are ignored. The text is {"ok":value} or
    // {"error":value}, which `invoke` in the page unwraps into a result or an exception.
    void answer(const Answer& value) {
        if (answered.test_and_set()) return;
        send(value ? "{\"ok\":" + value->dump() + "}" : "{\"error\":" + value.error().dump() + "}");
    }

private:
    void send(std::string text) {
        // One broken byte in a stored text, and the page would get no answer at all.
        if (!g_utf8_validate(text.data(), static_cast<gssize>(text.size()), nullptr)) {
            // Broken bytes become U+FFFD. What GLib returns is a new buffer, so it is freed after
            // the copy.
            char* repaired = g_utf8_make_valid(text.data(), static_cast<gssize>(text.size()));
            text = repaired;
            g_free(repaired);
        }
        // The task takes copies of the pointer and the text and not `this`: when the destructor
        // sends, the object is gone before the main loop gets to the task.
        Shell::post([reply = reply, text = std::move(text)]() mutable {
            webkit_script_message_reply_return_error_message(reply, text.c_str());
            webkit_script_message_reply_unref(reply);
            if (text.size() < large_answer) return;
            text = std::string();
            Shell::work([] { malloc_trim(0); });  // otherwise the process stays as large as its largest answer
        });
    }
};

// Takes over the function that work() allocated, so it is deleted however the task ends.
void run_task(gpointer data, gpointer) {
    const std::unique_ptr<std::function<void()>> task(static_cast<std::function<void()>*>(data));
    run_guarded(*task);
}

// The web view's menu could reload the page or leave it in the middle of an edit. What stays is for texts.
gboolean keep_text_menu(WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult*, gpointer) {
    // The order here is the order in the menu, whatever order the web view had.
    static constexpr std::pair<WebKitContextMenuAction, const char*> kept[] = {
        {WEBKIT_CONTEXT_MENU_ACTION_CUT, "Вырезать"},
        {WEBKIT_CONTEXT_MENU_ACTION_COPY, "Копировать"},
        {WEBKIT_CONTEXT_MENU_ACTION_PASTE, "Вставить"},
        {WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL, "Выделить всё"},
        {WEBKIT_CONTEXT_MENU_ACTION_COPY_LINK_TO_CLIPBOARD, "Копировать ссылку"},
        {WEBKIT_CONTEXT_MENU_ACTION_COPY_IMAGE_TO_CLIPBOARD, "Копировать изображение"},
        {WEBKIT_CONTEXT_MENU_ACTION_INSPECT_ELEMENT, "Исследовать"},  // development builds only
    };
    std::vector<WebKitContextMenuItem*> items;
    for (const auto& [action, label] : kept) {
        for (GList* each = webkit_context_menu_get_items(menu); each; each = each->next) {
            auto* item = WEBKIT_CONTEXT_MENU_ITEM(each->data);
            if (webkit_context_menu_item_get_stock_action(item) != action) continue;
            // Actions that can't be used now are left out instead of shown grey. The replacements
            // are made while the old items still exist: remove_all() below takes those away.
            if (g_action_get_enabled(webkit_context_menu_item_get_gaction(item)))
                items.push_back(webkit_context_menu_item_new_from_stock_action_with_label(action, label));
        }
    }
    webkit_context_menu_remove_all(menu);
    for (auto* item : items) webkit_context_menu_append(menu, item);
    // True tells the web view to show no menu, which is right when nothing was kept.
    return items.empty();
}

// A window that is higher than the screen may have its title, and with it all that moves or closes it, out of reach.
// Which monitor it will come to is the desktop's choice, and some don't tell how much room their bars take.
std::pair<int, int> largest_size(GdkDisplay* display) {
    // In pixels, taken off the height of each work area: 1080 leaves 990.
    constexpr int title_and_bars = 90;
    // Width and height shrink separately to the smallest found: work areas of 1920x1080 and
    // 1280x1024 give 1280x934, which fits on both. Without a monitor there is no limit.
    std::pair<int, int> largest(G_MAXINT, G_MAXINT);
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        GdkRectangle room;
        gdk_monitor_get_workarea(gdk_display_get_monitor(display, i), &room);
        largest = {std::min(largest.first, room.width), std::min(largest.second, room.height - title_and_bars)};
    }
    return largest;
}

}  // namespace

Shell::Shell(ShellSettings settings) : settings_(std::move(settings)) {
    const auto data = (settings_.data_directory / "webview").string();
    WebKitWebsiteDataManager* manager = webkit_website_data_manager_new(
        "base-data-directory", data.c_str(), "base-cache-directory", (data + "/cache").c_str(), nullptr);
    context_ = webkit_web_context_new_with_website_data_manager(manager);
    g_object_unref(manager);
    // WebKit takes a sandbox setting only before the context's first web process, so this comes
    // before a window can be opened. It may wait for the trial that try_sandbox() began.
    isolate(context_);
    // The pages come from memory: there is nothing worth caching between them.
    webkit_web_context_set_cache_model(context_, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);

    // The handler keeps a bare pointer to the shell, which therefore must not move and must live
    // as long as requests can come.
    webkit_web_context_register_uri_scheme(
        context_, settings_.scheme.c_str(),
        [](WebKitURISchemeRequest* request, gpointer self) { static_cast<Shell*>(self)->serve(request); }, this,
        nullptr);
    // "Secure" lets pages use what WebKit reserves for secure origins, and "CORS enabled" lets
    // cross-origin requests address the scheme at all. serve() sends the header that such requests
    // need.
    WebKitSecurityManager* security = webkit_web_context_get_security_manager(context_);
    webkit_security_manager_register_uri_scheme_as_secure(security, settings_.scheme.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, settings_.scheme.c_str());
    loop_ = g_main_loop_new(nullptr, false);
}

Shell::~Shell() {
    // The windows go first: their views still use the context, and their destructors need the
    // views.
    windows_.clear();
    g_main_loop_unref(loop_);
    g_object_unref(context_);
}

// The reference stays valid when more windows are opened, because the vector moves only the
// pointers. It ends with the window.
Window& Shell::open(WindowSettings settings) {
    windows_.push_back(std::unique_ptr<Window>(new Window(*this, std::move(settings))));
    return *windows_.back();
}

Window* Shell::find(std::string_view label) const {
    const auto found =
        std::find_if(windows_.begin(), windows_.end(), [&](const auto& window) { return window->label() == label; });
    return found == windows_.end() ? nullptr : found->get();
}

void Shell::run() { g_main_loop_run(loop_); }

void Shell::quit() { g_main_loop_quit(loop_); }

// Then handles what is ready, posted tasks included, without waiting for more. A task that looks
// for a window finds none.
void Shell::close_all() {
    windows_.clear();
    while (g_main_context_iteration(nullptr, false)) {
    }
}

// Can be called from a worker. The window is looked up when the task runs; if it has closed in the
// meantime, the event is dropped.
void Shell::emit(std::string label, std::string event, Json payload) {
    post([this, label = std::move(label), event = std::move(event), payload = std::move(payload)] {
        if (Window* window = find(label)) window->emit(event, payload);
    });
}

// Default priority places the tasks beside the display's events. With the usual idle priority a
// busy window could hold them back.
void Shell::post(std::function<void()> task) {
    // Not g_main_context_invoke(): while no loop runs, at the start and the end, it would run the task on this thread.
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](gpointer data) -> gboolean {
            // The task is deleted by the last function given to GLib, which is called when the
            // source goes away, even if it never ran.
            run_guarded(*static_cast<std::function<void()>*>(data));
            return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(task)),
        [](gpointer data) { delete static_cast<std::function<void()>*>(data); });
}

void Shell::work(std::function<void()> task) {
    // No limit: tasks block on locks and on the network, and one of them must not hold up the others.
    static GThreadPool* const pool = g_thread_pool_new(run_task, nullptr, -1, false, nullptr);
    // The pool passes on a bare pointer, so the task moves to the heap; run_task() deletes it.
    g_thread_pool_push(pool, new std::function<void()>(std::move(task)), nullptr);
}

// The slash after the host matters: without it, a host that merely begins with "localhost" would
// pass too. A view that has loaded nothing yet has a null address, and that is no own page.
bool Shell::own_page(const char* uri) const {
    return uri && std::string_view(uri).starts_with(settings_.scheme + "://localhost/");
}

void Shell::serve(WebKitURISchemeRequest* request) {
    // This reference keeps the request alive on its way to the worker and back; the posted task
    // releases it at its end. The worker only fetches the asset, and WebKit's objects are made on
    // the main thread.
    g_object_ref(request);
    work([this, request, path = std::string(webkit_uri_scheme_request_get_path(request))] {
        auto asset = settings_.asset(path);
        post([this, request, asset = std::move(asset)]() mutable {
            const bool found = asset.has_value();
            // A missing asset still gets a full response, with status 500 and this text, so the
            // page's request ends.
            if (!found) asset = Asset{"asset not found", "text/plain", ""};
            // g_bytes_new() copies, so the asset may be freed while WebKit is still reading the
            // stream.
            GBytes* bytes = g_bytes_new(asset->bytes.data(), asset->bytes.size());
            GInputStream* stream = g_memory_input_stream_new_from_bytes(bytes);
            WebKitURISchemeResponse* response =
                webkit_uri_scheme_response_new(stream, static_cast<gint64>(asset->bytes.size()));
            webkit_uri_scheme_response_set_status(response, found ? 200 : 500, nullptr);
            webkit_uri_scheme_response_set_content_type(response, asset->content_type.c_str());
            SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
            soup_message_headers_append(headers, "Access-Control-Allow-Origin",
                                        (settings_.scheme + "://localhost").c_str());
            soup_message_headers_append(headers, "Cache-Control", "max-age=31536000");
            if (!asset->content_security_policy.empty())
                soup_message_headers_append(headers, "Content-Security-Policy", asset->content_security_policy.c_str());
            // The response takes over the headers, which is why they are missing among the unrefs
            // below.
            webkit_uri_scheme_response_set_http_headers(response, headers);
            webkit_uri_scheme_request_finish_with_response(request, response);
            g_object_unref(response);
            g_object_unref(stream);
            g_bytes_unref(bytes);
            g_object_unref(request);
        });
    });
}

// True means decided here, false leaves it to WebKit's default. Responses and navigation to own
// pages take the default; everything else is ignored. A web link goes to `open_link` only if it
// asked for a new window, so one that would replace the page does nothing.
bool Shell::decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) const {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;
    WebKitNavigationAction* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const std::string uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && own_page(uri.c_str())) return false;
    const bool link = uri.starts_with("https://") || uri.starts_with("http://");
    if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION && link && settings_.open_link) settings_.open_link(uri);
    webkit_policy_decision_ignore(decision);
    return true;
}

void Shell::receive(Window& window, JSCValue* message, WebKitScriptMessageReply* reply) const {
    // Shared, because a std::function must be copyable and PendingReply is not. If the owner drops
    // all copies of the answer, the destructor still replies.
    const auto pending = std::make_shared<PendingReply>(reply);
    Reply answer = [pending](const Answer& value) { pending->answer(value); };
    // Checked for each message and before its text is read: the view keeps its message handler
    // whatever page it shows.
    if (!own_page(webkit_web_view_get_uri(window.view()))) return answer(std::unexpected("not allowed on this page"));

    char* text = jsc_value_to_string(message);
    const std::string_view all = text;
    // "save\n[1]" gives the command "save" and the arguments "[1]". Without a newline the whole
    // text is the command, and the two min() keep substr() within the text.
    const auto end = std::min(all.find('\n'), all.size());
    Call call{window.label(), std::string(all.substr(0, end)), std::string(all.substr(std::min(end + 1, all.size()))),
              std::move(answer)};
    g_free(text);
    if (call.command == "listen" || call.command == "unlisten") {
        // Listeners are counted, not just noted: after two "listen" and one "unlisten" of an
        // event, 1 is left and hears() stays true. These two commands end here and never reach the
        // owner.
        window.listeners_[call.arguments] += call.command == "listen" ? 1 : -1;
        return call.reply(nullptr);
    }
    settings_.call(std::move(call));
}

Window::Window(Shell& shell, WindowSettings settings) : shell_(shell), settings_(std::move(settings)) {
    WebKitUserContentManager* content = webkit_user_content_manager_new();
    // Connected before the handler is registered, so that no message can arrive with nobody to
    // hear it.
    g_signal_connect(content, "script-message-with-reply-received::sorvelaCommand",
                     G_CALLBACK(+[](WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                                    gpointer self) -> gboolean {
                         auto& window = *static_cast<Window*>(self);
                         window.shell_.receive(window, message, reply);
                         // True tells WebKit that the reply is taken care of, even if it comes
                         // much later from another thread.
                         return true;
                     }),
                     this);
    webkit_user_content_manager_register_script_message_handler_with_reply(content, channel, nullptr);

    std::string api(page_api);
    // dump() gives a quoted and escaped text, which is a JavaScript literal too, so a label with a
    // quote can't break the script. Only the first "LABEL" is replaced.
    api.replace(api.find("LABEL"), 5, Json(settings_.label).dump());
    // Together with the top-frame setting below, this keeps the scripts out of embedded frames and
    // of pages from elsewhere.
    const std::string pages = shell.settings_.scheme + "://localhost/*";
    const char* const allowed[] = {pages.c_str(), nullptr};
    const auto add_script = [&](const std::string& source) {
        WebKitUserScript* script =
            webkit_user_script_new(source.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                   WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, allowed, nullptr);
        webkit_user_content_manager_add_script(content, script);
        webkit_user_script_unref(script);
    };
    // The API is added before the start scripts, so they can already use window.sorvela.
    add_script(api);
    for (const auto& script : settings_.start_scripts) add_script(script);

    // Pages of text and still images paint faster without a graphics context, and the first one a third of a second
    // earlier.
    WebKitSettings* options = webkit_settings_new_with_settings(
        "hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER, "enable-webgl", false,
        "javascript-can-access-clipboard", true, "enable-page-cache", false, "enable-media-stream", false,
        "enable-back-forward-navigation-gestures", false, nullptr);
    // A view from `new_view` must use the content manager it is given: the message handler and the
    // scripts hang on that, and so does the disconnecting in the destructor.
    const auto& new_view = shell.settings_.new_view;
    view_ = new_view ? new_view(shell.context_, content, options)
                     : WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", shell.context_,
                                                    "user-content-manager", content, "settings", options, nullptr));
    g_object_unref(options);
    g_object_unref(content);

    g_signal_connect(view_, "decide-policy",
                     G_CALLBACK(+[](WebKitWebView* view, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                                    gpointer self) -> gboolean {
                         return static_cast<Window*>(self)->shell_.decide(view, decision, type);
                     }),
                     this);
    // A new page knows nothing of the old one's listeners, and the old page had no chance to send
    // "unlisten". Without this, hears() would count them on.
    g_signal_connect(view_, "load-changed", G_CALLBACK(+[](WebKitWebView*, WebKitLoadEvent event, gpointer self) {
                         if (event == WEBKIT_LOAD_STARTED) static_cast<Window*>(self)->listeners_.clear();
                     }),
                     this);
    g_signal_connect(view_, "web-process-terminated",
                     G_CALLBACK(+[](WebKitWebView*, WebKitWebProcessTerminationReason reason, gpointer self) {
                         static_cast<Window*>(self)->listeners_.clear();
                         // A copy, so that the function outlives this window if the handler closes
                         // it.
                         const auto handler = static_cast<Window*>(self)->settings_.page_terminated;
                         if (handler) handler(reason);
                     }),
                     this);

    g_signal_connect(view_, "context-menu", G_CALLBACK(keep_text_menu), nullptr);
    if (settings_.files_dropped) accept_drops();

    window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    gtk_window_set_title(window_, settings_.title.c_str());
    const auto [width, height] = largest_size(gtk_widget_get_display(GTK_WIDGET(window_)));
    // The wanted size is only cut down, never raised: 1200 high on a work area of 1080 becomes
    // 990.
    gtk_window_set_default_size(window_, std::min(settings_.width, width), std::min(settings_.height, height));
    gtk_widget_set_size_request(GTK_WIDGET(view_), settings_.min_width, settings_.min_height);
    // True keeps GTK from destroying the window by itself, so the title bar's button takes the
    // same way as other requests to close.
    g_signal_connect(window_, "delete-event", G_CALLBACK(+[](GtkWidget*, GdkEvent*, gpointer self) -> gboolean {
                         static_cast<Window*>(self)->request_close();
                         return true;
                     }),
                     this);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
    webkit_web_view_load_uri(view_, (shell.settings_.scheme + "://localhost/" + settings_.page).c_str());
    gtk_widget_show_all(GTK_WIDGET(window_));
}

// The handlers hold a bare `this`, and the view or its manager may outlive the window if someone
// else has a reference. They are disconnected before the widgets go, since destroying them can
// emit signals and the manager is reached through the view.
Window::~Window() {
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view_), this);
    g_signal_handlers_disconnect_by_data(view_, this);
    gtk_widget_destroy(GTK_WIDGET(window_));
}

// Files dropped from outside go to the owner. The web view would open them in place of the page; drags that began in
// the page stay its own.
void Window::accept_drops() {
    static const GdkAtom files = gdk_atom_intern_static_string("text/uri-list");
    // A drag that began in this application has a source widget. One from outside must also offer
    // a list of files; dropped text, for example, is left to the web view.
    static const auto foreign = [](GdkDragContext* context) {
        return !gtk_drag_get_source_widget(context) && g_list_find(gdk_drag_context_list_targets(context), files);
    };
    g_signal_connect(view_, "drag-motion",
                     G_CALLBACK(+[](GtkWidget*, GdkDragContext* context, int, int, guint time, gpointer) -> gboolean {
                         if (!foreign(context)) return false;
                         // Tells the other program that a drop would be copied. Returning true
                         // ends the signal, so the web view doesn't answer as well.
                         gdk_drag_status(context, GDK_ACTION_COPY, time);
                         return true;
                     }),
                     nullptr);
    g_signal_connect(
        view_, "drag-drop",
        G_CALLBACK(+[](GtkWidget* view, GdkDragContext* context, int x, int y, guint time, gpointer self) -> gboolean {
            if (!foreign(context)) return false;
            // The web view enlarges its page with the text of the desktop, and the page counts in its own pixels.
            const double dots = gdk_screen_get_resolution(gtk_widget_get_screen(view));
            // At 120 dots per inch the scale is 1.25, and x = 250 becomes 200 in the page. GDK
            // reports -1 if no resolution is set, and then nothing is scaled.
            const double scale = dots > 0 ? dots / 96 : 1;
            static_cast<Window*>(self)->drop_x_ = static_cast<int>(std::lround(x / scale));
            static_cast<Window*>(self)->drop_y_ = static_cast<int>(std::lround(y / scale));
            // The files aren't there yet: they come with "drag-data-received" below, which is why
            // the place is stored in the window first.
            gtk_drag_get_data(view, context, files, time);
            return true;
        }),
        this);
    g_signal_connect(view_, "drag-data-received",
                     G_CALLBACK(+[](GtkWidget* view, GdkDragContext* context, int, int, GtkSelectionData* data, guint,
                                    guint time, gpointer self) {
                         if (!foreign(context)) return;
                         // Otherwise the web view's own handler would get the same data after this
                         // one.
                         g_signal_stop_emission_by_name(view, "drag-data-received");
                         std::vector<std::filesystem::path> paths;
                         char** uris = gtk_selection_data_get_uris(data);
                         for (char** uri = uris; uri && *uri; ++uri) {
                             // Gives null for what is no local file, such as a web address. Those
                             // are skipped, and the rest of the drop still counts.
                             char* path = g_filename_from_uri(*uri, nullptr, nullptr);
                             if (path) paths.emplace_back(path);
                             g_free(path);
                         }
                         g_strfreev(uris);
                         // The drag counts as successful only with at least one path, and `false`
                         // asks the source not to delete its files. It is finished before the
                         // owner is called, so the other program needn't wait for that.
                         gtk_drag_finish(context, !paths.empty(), false, time);
                         const auto& window = *static_cast<Window*>(self);
                         if (!paths.empty())
                             window.settings_.files_dropped(std::move(paths), window.drop_x_, window.drop_y_);
                     }),
                     this);
}

// The namespace is needed: a bare present() would find this method itself.
void Window::present(const std::string& activation) { window_shell::present(window_, activation); }

// With a `close_requested` the owner decides, and the window stays until destroy() is called.
// Without one it closes by itself, a little later.
void Window::request_close() {
    if (settings_.close_requested) return settings_.close_requested();
    // GTK is still handling the event that brought us here.
    Shell::post([&shell = shell_, label = settings_.label] {
        // Found again by its label, as something else may have closed it before the task runs.
        if (Window* window = shell.find(label)) window->destroy();
    });
}

void Window::reload() { webkit_web_view_reload(view_); }

// The payload's JSON is put into the script as a JavaScript expression. For "saved" the page gets
// the event "native:saved" with the payload as its `detail`. No result is asked for, so an error
// in a listener isn't reported here.
void Window::emit(std::string_view event, const Json& payload) {
    const std::string script = "window.dispatchEvent(new CustomEvent(" + Json("native:" + std::string(event)).dump() +
                               ",{detail:" + payload.dump() + "}))";
    webkit_web_view_evaluate_javascript(view_, script.data(), static_cast<gssize>(script.size()), nullptr, nullptr,
                                        nullptr, nullptr, nullptr);
}

// Looks up without creating an entry. An event whose listeners have all left stays in the map with
// 0, hence the second test.
bool Window::hears(const std::string& event) const {
    const auto found = listeners_.find(event);
    return found != listeners_.end() && found->second > 0;
}

void Window::destroy() {
    auto& windows = shell_.windows_;
    const auto found =
        std::find_if(windows.begin(), windows.end(), [&](const auto& window) { return window.get() == this; });
    if (found == windows.end()) return;
    // Taken out of the list first, so that whatever runs during the destruction no longer finds
    // the window. `gone` deletes it on return: after destroy() a caller must not touch the window
    // again.
    const auto gone = std::move(*found);
    windows.erase(found);
}

}  // namespace window_shell
