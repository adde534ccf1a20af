// A small window at the right edge of a test's screen from which files can be dragged: drag_source FILE…
// It writes a line once it is there.
#include <gtk/gtk.h>

#include <cstdio>
#include <vector>

int main(int argc, char** argv) {
    gtk_init(&argc, &argv);
    static std::vector<char*> uris;
    for (int i = 1; i < argc; ++i) uris.push_back(g_filename_to_uri(argv[i], nullptr, nullptr));
    uris.push_back(nullptr);

    GtkWidget* window = gtk_window_new(GTK_WINDOW_POPUP);
    GtkWidget* handle = gtk_event_box_new();
    gtk_widget_set_size_request(handle, 100, 100);
    gtk_container_add(GTK_CONTAINER(window), handle);
    gtk_drag_source_set(handle, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
    gtk_drag_source_add_uri_targets(handle);
    const auto give = +[](GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint, gpointer) {
        gtk_selection_data_set_uris(data, uris.data());
    };
    g_signal_connect(handle, "drag-data-get", G_CALLBACK(give), nullptr);
    g_signal_connect(handle, "drag-end", G_CALLBACK(gtk_main_quit), nullptr);
    const auto tell = +[](GtkWidget*, GdkEvent*, gpointer) -> gboolean {
        std::puts("ready");
        std::fflush(stdout);
        return FALSE;
    };
    g_signal_connect(window, "map-event", G_CALLBACK(tell), nullptr);
    gtk_window_move(GTK_WINDOW(window), 1150, 20);
    gtk_widget_show_all(window);
    gtk_main();
}
