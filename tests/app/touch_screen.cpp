// A touch screen for the driven application, where the machine has none.
#include "touch_screen.h"

#include <dlfcn.h>

#include <deque>
#include <fstream>
#include <sstream>
#include <vector>

namespace {

bool present = false;

// play_frame keeps its state here between ticks: frames holds lines read but not yet played, and
// fingers the places from the last line played, which the next line is compared with.
struct Screen {
    std::filesystem::path file;
    std::function<GtkWidget*()> target;
    std::deque<std::string> frames;
    std::vector<std::pair<double, double>> fingers;
};

// Takes a place relative to the widget's window and adds the window's origin to get the root
// coordinates. The widget must be realized, since it has no window before that.
void send(GtkWidget* widget, GdkEventType type, std::size_t finger, std::pair<double, double> at) {
    GdkWindow* window = gtk_widget_get_window(widget);
    GdkDevice* device = gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_display_get_default()));
    int left = 0;
    int top = 0;
    gdk_window_get_origin(window, &left, &top);
    GdkEvent* event = gdk_event_new(type);
    // gdk_event_free drops a reference to the window, so the event needs one of its own.
    event->touch.window = GDK_WINDOW(g_object_ref(window));
    event->touch.time = static_cast<guint32>(g_get_monotonic_time() / 1000);
    event->touch.x = at.first;
    event->touch.y = at.second;
    event->touch.x_root = at.first + left;
    event->touch.y_root = at.second + top;
    // Tells the fingers apart from begin to end. Adding one keeps finger 0 from becoming a null
    // sequence.
    event->touch.sequence = reinterpret_cast<GdkEventSequence*>(finger + 1);
    event->touch.emulating_pointer = finger == 0;
    gdk_event_set_device(event, device);
    gdk_event_set_source_device(event, device);
    gtk_main_do_event(event);
    gdk_event_free(event);
}

gboolean play_frame(gpointer data) {
    auto& screen = *static_cast<Screen*>(data);
    if (screen.frames.empty()) {
        std::ifstream file(screen.file);
        for (std::string line; std::getline(file, line);) screen.frames.push_back(line);
        // A missing file gives no lines either, so the timer tries again on the next tick. A blank
        // line does count as a frame and lifts all fingers.
        if (screen.frames.empty()) return G_SOURCE_CONTINUE;
    }
    std::istringstream places(screen.frames.front());
    screen.frames.pop_front();
    std::vector<std::pair<double, double>> fingers;
    for (std::pair<double, double> at; places >> at.first >> at.second;) fingers.push_back(at);
    GtkWidget* widget = screen.target();
    // Fingers are matched by their position in the line. After "1 1 5 5", the line "5 5" moves
    // finger 0 to 5,5 and ends finger 1 at its last place. A finger that stays put sends nothing.
    for (std::size_t i = 0; i < std::max(fingers.size(), screen.fingers.size()); ++i) {
        if (i >= fingers.size())
            send(widget, GDK_TOUCH_END, i, screen.fingers[i]);
        else if (i >= screen.fingers.size())
            send(widget, GDK_TOUCH_BEGIN, i, fingers[i]);
        else if (fingers[i] != screen.fingers[i])
            send(widget, GDK_TOUCH_UPDATE, i, fingers[i]);
    }
    screen.fingers = std::move(fingers);
    // Gone once played, which is what the test waits for.
    if (screen.frames.empty()) std::filesystem::remove(screen.file);
    return G_SOURCE_CONTINUE;
}

template <class Function>
Function original(const char* name) {
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The toolkit's own functions, which the web view asks what is connected.
extern "C" GdkSeatCapabilities gdk_seat_get_capabilities(GdkSeat* seat) {
    // RTLD_NEXT skips this definition and finds the toolkit's; a plain call by name would come
    // back here.
    static const auto real = original<decltype(&gdk_seat_get_capabilities)>("gdk_seat_get_capabilities");
    return present ? GDK_SEAT_CAPABILITY_TOUCH : real(seat);
}

extern "C" GdkInputSource gdk_device_get_source(GdkDevice* device) {
    static const auto real = original<decltype(&gdk_device_get_source)>("gdk_device_get_source");
    const GdkInputSource source = real(device);
    return present && source == GDK_SOURCE_MOUSE ? GDK_SOURCE_TOUCHSCREEN : source;
}

void connect_touch_screen(std::filesystem::path touches, std::function<GtkWidget*()> target) {
    present = true;
    // The timer owns the screen in effect: play_frame keeps itself scheduled, so its data has to
    // outlive this call.
    g_timeout_add(12, play_frame, new Screen{std::move(touches), std::move(target), {}, {}});
}
