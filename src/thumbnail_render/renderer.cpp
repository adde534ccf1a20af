/*
 * Turns a card into a PNG by having a hidden web page draw it and photographing that page.
 * render() runs on a worker: it wraps the card in a script, posts it as a job to the main thread
 * and blocks until a snapshot or a null comes back, then encodes the picture itself. On the main
 * thread a single Renderer holds one job at a time and takes it through start(), dispatch(),
 * receive(), photograph() and finish(). Timeouts and a lost web process end in finish() too. Each
 * job has a random token, by which late callbacks find out that their job is gone.
 */
#include "thumbnail_render/renderer.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <future>
#include <memory>
#include <string>
#include <utility>

#include "base/base64.h"
#include "window_shell/sandbox.h"

namespace thumbnail_render {

namespace {

using window_shell::Answer;
using window_shell::Shell;

constexpr const char* scheme = "sorvela-thumbnail";
constexpr const char* page = "sorvela-thumbnail://localhost/thumbnail.html";
constexpr const char* channel = "thumbnail";
// The view is a square of this side, so upright and wide cards both fit. encode() divides by it to
// find the scale of the screen.
constexpr int view_side = 360;  // no image is larger

// Must stay below caller_limit: at 18 seconds the job is ended on the main thread, which leaves
// its caller two more seconds to receive the null.
constexpr auto job_limit = std::chrono::seconds(18);
constexpr auto caller_limit = std::chrono::seconds(20);

std::unexpected<Json> failed() { return std::unexpected(Json("Не удалось отрисовать миниатюру карточки.")); }

// What was photographed; none: the card couldn't be drawn.
using Snapshot = std::shared_ptr<cairo_surface_t>;

struct Job {
    std::string token;
    std::string script;  // hands the card to the page
    // To be called once for a job: it fulfils a promise, and a second set_value() would throw.
    std::function<void(Snapshot)> reply;
};

// Main thread. Made for the first image and kept for the life of the process: loading the page costs far more than a
// picture does.
class Renderer {
public:
    explicit Renderer(const config::Assets& assets);

    void start(Job job);

private:
    void dispatch();
    void finish(const std::string& token, Snapshot snapshot);
    void receive(const Json& message);
    void photograph();
    void give_up(const std::string& token);
    void page_lost();
    static bool decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);

    const config::Assets& assets_;
    WebKitWebView* view_;
    // Filled from start() to finish(), also while the card still waits for the page to load. As
    // long as it is filled, start() refuses other cards.
    std::optional<Job> job_;
    bool loaded_ = false;  // the page takes cards
};

// What an asynchronous step needs when it ends: by then its job may have given way to another.
struct Step {
    // A plain pointer is enough, because the one Renderer is never deleted.
    Renderer* renderer;
    std::string token;
};

// For the caller's thread: the main one has windows to serve.
Answer encode(cairo_surface_t* snapshot, Size size) {
    // The image is measured in the pixels of the answer, whatever the screen's scale. If it can't
    // be made, cairo hands out an error surface, and the context made from it carries the error to
    // the check below.
    cairo_surface_t* image = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, size.width, size.height);
    cairo_t* context = cairo_create(image);
    // On a screen of double scale the photograph has twice the pixels.
    const double scale = static_cast<double>(cairo_image_surface_get_width(snapshot)) / view_side;
    // A photograph 720 pixels wide gives 720 / 360 = 2, so cairo paints it at half size and one
    // unit of the page is one pixel of the image. Only the top left part of the view, as large as
    // the image, is kept.
    cairo_surface_set_device_scale(snapshot, scale, scale);
    cairo_set_source_surface(context, snapshot, 0, 0);
    cairo_paint(context);
    // Cairo's errors stick to the context, so this one check covers all the steps above.
    const bool painted = cairo_status(context) == CAIRO_STATUS_SUCCESS;
    cairo_destroy(context);

    GdkPixbuf* pixels = painted ? gdk_pixbuf_get_from_surface(image, 0, 0, size.width, size.height) : nullptr;
    cairo_surface_destroy(image);
    if (!pixels) return failed();
    char* png = nullptr;
    gsize length = 0;
    const bool saved = gdk_pixbuf_save_to_buffer(pixels, &png, &length, "png", nullptr, nullptr);
    g_object_unref(pixels);
    if (!saved) return failed();
    Json answer{{"base64", base64::encode({png, length})},
                {"height", size.height},
                {"mimeType", "image/png"},
                {"width", size.width}};
    g_free(png);
    return answer;
}

// The page and what it is made of; nothing else of the interface.
void serve(const config::Assets& assets, WebKitURISchemeRequest* request) {
    std::string_view path = webkit_uri_scheme_request_get_path(request);
    while (path.starts_with('/')) path.remove_prefix(1);
    const bool allowed = path == "thumbnail.html" || path.starts_with("assets/") || path.starts_with("svg/");
    // The key has exactly one leading slash, however many the address had: "//thumbnail.html" is
    // looked up as "/thumbnail.html".
    const std::string key = "/" + std::string(path);
    const auto bytes = allowed ? assets.get(key) : std::nullopt;
    if (!bytes) {
        GError* error = g_error_new_literal(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "Resource not found");
        webkit_uri_scheme_request_finish_error(request, error);
        return g_error_free(error);
    }
    // WebKit reads the stream after this function has returned, so it gets bytes of its own. The
    // stream holds the bytes and the request holds the stream; the two unrefs below drop only our
    // references.
    GBytes* copy = g_bytes_new(bytes->data(), bytes->size());
    GInputStream* stream = g_memory_input_stream_new_from_bytes(copy);
    webkit_uri_scheme_request_finish(request, stream, static_cast<gint64>(bytes->size()), config::content_type(key));
    g_object_unref(stream);
    g_bytes_unref(copy);
}

// The scheme and the message handler have to be in place before the page is loaded at the end.
// Otherwise its address could not be served, or its "loaded" message could be missed and cards
// would wait until they time out.
Renderer::Renderer(const config::Assets& assets) : assets_(assets) {
    WebKitWebContext* context = webkit_web_context_new_ephemeral();
    window_shell::isolate(context);
    WebKitSecurityManager* security = webkit_web_context_get_security_manager(context);
    // WebKit gives a custom scheme neither of these rights by itself: to count as a secure origin,
    // and to be the target of cross-origin requests.
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme);
    webkit_web_context_register_uri_scheme(
        context, scheme,
        +[](WebKitURISchemeRequest* request, gpointer self) { serve(static_cast<Renderer*>(self)->assets_, request); },
        this, nullptr);

    WebKitUserContentManager* content = webkit_user_content_manager_new();
    view_ = WEBKIT_WEB_VIEW(
        g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager", content, nullptr));
    webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(view_),
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    g_signal_connect(view_, "decide-policy",
                     G_CALLBACK(+[](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                                    gpointer) -> gboolean { return decide(decision, type); }),
                     nullptr);
    // Comes when the process crashes and also when give_up() ends it, so page_lost() is the one
    // place that loads the page again.
    g_signal_connect(view_, "web-process-terminated",
                     G_CALLBACK(+[](WebKitWebView*, WebKitWebProcessTerminationReason, gpointer self) {
                         static_cast<Renderer*>(self)->page_lost();
                     }),
                     this);
    // The part after the colons must equal `channel`. The signal is connected before the handler
    // is registered, so no message can come in unheard.
    g_signal_connect(content, "script-message-received::thumbnail",
                     G_CALLBACK(+[](WebKitUserContentManager*, WebKitJavascriptResult* result, gpointer self) {
                         // The page has to post JSON as a string: an object would turn into
                         // "[object Object]", fail to parse and be dropped.
                         char* text = jsc_value_to_string(webkit_javascript_result_get_js_value(result));
                         const auto message = Json::parse(text);
                         g_free(text);
                         if (message) static_cast<Renderer*>(self)->receive(*message);
                     }),
                     this);
    webkit_user_content_manager_register_script_message_handler(content, channel);
    // The view keeps its own references to both.
    g_object_unref(content);
    g_object_unref(context);

    // An offscreen window lets the view be laid out and drawn without appearing on the desktop. It
    // is never destroyed, and its size gives the view the side that encode() counts on.
    GtkWidget* window = gtk_offscreen_window_new();
    gtk_window_set_default_size(GTK_WINDOW(window), view_side, view_side);
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view_));
    gtk_widget_show_all(window);
    webkit_web_view_load_uri(view_, page);
}

// Refuses at once with a null while another card is in work. If the page isn't loaded yet, the
// card stays in job_ until receive() hears "loaded".
void Renderer::start(Job job) {
    if (job_) return job.reply(nullptr);
    job_ = std::move(job);
    if (loaded_) dispatch();
    // The time runs from here, so waiting for the page counts as well. The timer isn't cancelled
    // when the job ends early; give_up() then finds another token or no job. dispatch() only
    // queues its work, so job_ is still filled when the token is copied below.
    g_timeout_add_full(
        G_PRIORITY_DEFAULT, std::chrono::milliseconds(job_limit).count(),
        [](gpointer data) -> gboolean {
            const auto& step = *static_cast<Step*>(data);
            step.renderer->give_up(step.token);
            return G_SOURCE_REMOVE;
        },
        new Step{this, job_->token}, [](gpointer data) { delete static_cast<Step*>(data); });
}

void Renderer::dispatch() {
    if (!job_) return;
    // The web view enlarges pages with the text of the desktop, but a picture has its size.
    const double dots = gdk_screen_get_resolution(gtk_widget_get_screen(GTK_WIDGET(view_)));
    webkit_web_view_set_zoom_level(view_, dots > 0 ? 96 / dots : 1);
    webkit_web_view_evaluate_javascript(
        view_, job_->script.data(), static_cast<gssize>(job_->script.size()), nullptr, nullptr, nullptr,
        [](GObject* view, GAsyncResult* result, gpointer data) {
            const std::unique_ptr<Step> step(static_cast<Step*>(data));
            JSCValue* value = webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
            // No value means that the script failed. A value says only that the event was sent;
            // the page reports the drawing itself through receive().
            if (!value) return step->renderer->finish(step->token, nullptr);
            g_object_unref(value);
        },
        new Step{this, job_->token});
}

// A late answer belongs to a job that is gone.
void Renderer::finish(const std::string& token, Snapshot snapshot) {
    if (!job_ || job_->token != token) return;
    // `token` may be a reference into job_, as receive() passes it, so it must not be read from
    // here on. The slot is emptied before the reply, which therefore finds the renderer free.
    const Job job = std::move(*job_);
    job_.reset();
    job.reply(std::move(snapshot));
}

void Renderer::receive(const Json& message) {
    // Comes after each load, so a card that arrived too early, or outlived a lost page, is sent
    // now.
    if (message["loaded"].boolean() == true) {
        loaded_ = true;
        return dispatch();
    }
    // Anything about an earlier card is ignored. For the current one, whatever isn't "ready"
    // counts as a failure.
    if (!job_ || message["token"].text() != job_->token) return;
    if (message["ready"].boolean() == true) return photograph();
    finish(job_->token, nullptr);
}

// The job stays in job_ until the snapshot arrives, so no other card can change the page in
// between.
void Renderer::photograph() {
    webkit_web_view_get_snapshot(
        view_, WEBKIT_SNAPSHOT_REGION_VISIBLE, WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr,
        [](GObject* view, GAsyncResult* result, gpointer data) {
            const std::unique_ptr<Step> step(static_cast<Step*>(data));
            cairo_surface_t* snapshot = webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
            // The shared pointer takes over the surface, and its last holder destroys it.
            step->renderer->finish(step->token, snapshot ? Snapshot(snapshot, cairo_surface_destroy) : nullptr);
        },
        new Step{this, job_->token});
}

// A page that doesn't answer is busy with a card nobody waits for any more, maybe for hours: the next card gets a new
// one.
void Renderer::give_up(const std::string& token) {
    if (!job_ || job_->token != token) return;
    // While the page is still loading, only the card is given up and the loading goes on. After a
    // termination both page_lost() and the line below may call finish(); the first one answers,
    // the other finds the token gone.
    if (loaded_) webkit_web_view_terminate_web_process(view_);
    finish(token, nullptr);
}

void Renderer::page_lost() {
    // A card that waits for the page can wait for the new one.
    if (std::exchange(loaded_, false) && job_) finish(std::string(job_->token), nullptr);
    webkit_web_view_load_uri(view_, page);
}

bool Renderer::decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) {
    // False leaves the decision on responses to WebKit. The other two kinds, navigation and new
    // window, both carry a navigation action, which the cast below needs.
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;
    WebKitNavigationAction* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const std::string_view uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    // The comparison is with the whole address, so links, redirects and new windows lead nowhere.
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && uri == page) {
        webkit_policy_decision_use(decision);
    } else {
        webkit_policy_decision_ignore(decision);
    }
    return true;
}

std::string new_token() {
    char* text = g_uuid_string_random();
    std::string token = text;
    g_free(text);
    return token;
}

}  // namespace

Size image_size(const Json& bundle, bool cover) {
    const Json& card = bundle["document"]["card"];
    double width = card["width"].number().value_or(0);
    double height = card["height"].number().value_or(0);
    // Sides that are missing or no numbers have become 0 above and end up here too.
    if (!std::isfinite(width) || !std::isfinite(height) || width <= 0 || height <= 0) {
        // The page draws such a card on a standard sheet.
        width = 900;
        height = 1340;
        if (card["orientation"] == Json("landscape")) std::swap(width, height);
    }
    if (cover) return Size{300, 201};
    // The tighter limit wins. For 900 by 1340 the factors are 360 / 1340 = 0.269 and 200 / 900 =
    // 0.222, so the image is 200 by 298. Small cards are enlarged the same way.
    const double scale = std::min(360 / std::max(width, height), 200 / std::min(width, height));
    // A very narrow card keeps at least one pixel: 10000 by 10 is scaled by 0.036, and its short
    // side of 0.36 would round to 0.
    const auto side = [&](double length) { return static_cast<int>(std::max(1.0, std::round(length * scale))); };
    return Size{side(width), side(height)};
}

Answer render(const config::Assets& assets, const Json& bundle, bool cover) {
    const Size size = image_size(bundle, cover);
    const std::string token = new_token();
    // The page gets the same size that encode() later cuts out of the photograph.
    const Json detail{
        {"bundle", bundle}, {"cover", cover}, {"height", size.height}, {"token", token}, {"width", size.width}};
    std::string script = "window.dispatchEvent(new CustomEvent('sorvela-thumbnail',{detail:" + detail.dump() + "}));";

    // Shared, for the picture may come when its caller no longer waits.
    const auto answer = std::make_shared<std::promise<Snapshot>>();
    auto waiting = answer->get_future();
    Shell::post([&assets, answer, job = Job{token, std::move(script), {}}]() mutable {
        // Made on the main thread by the first job and kept, so the assets of that first call
        // serve all later ones.
        static Renderer* const renderer = new Renderer(assets);
        job.reply = [answer](Snapshot snapshot) { answer->set_value(std::move(snapshot)); };
        renderer->start(std::move(job));
    });
    if (waiting.wait_for(caller_limit) != std::future_status::ready) return failed();
    const Snapshot snapshot = waiting.get();
    return snapshot ? encode(snapshot.get(), size) : Answer(failed());
}

}  // namespace thumbnail_render
