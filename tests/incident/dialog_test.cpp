/*
 * Drives the real incident dialog through GTK on an invisible X server, as a learner would. Each
 * test calls need_screen before anything touches GTK, then hands present a queue of steps. A timer
 * inside the dialog's own main loop waits for a text and lets Hand find and use the visible
 * widgets. One test follows a report from a failed sending through its draft to a successful one,
 * the other the question before a restore.
 */
#include "incident/dialog.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <sys/prctl.h>

#include <deque>

#include "incident/delivery.h"
#include "incident/storage.h"
#include "support/profile.h"
#include "support/server.h"

// Fonts stay loaded until the process ends; the leak check of a sanitizer build needs to know.
extern "C" const char* __lsan_default_suppressions();
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }

namespace {

namespace fs = std::filesystem;

// A screen nobody sees, for the whole process: GTK can't change it.
class Screen {
public:
    // Xvfb picks a free display itself and writes its number into the pipe once it is ready, so
    // reading the number also waits for the start.
    Screen() {
        int output[2];
        if (pipe(output) != 0) throw std::runtime_error("no pipe");
        child_ = fork();
        if (child_ == 0) {
            // Ends the server even if the test process dies without running the destructor.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            // The copy made by dup2 stays open across exec, so Xvfb finds the pipe as descriptor
            // 3.
            dup2(output[1], 3);
            execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", "900x700x24", "-nolisten", "tcp", nullptr);
            // Leaves the child without running the exit handlers or flushing the buffers copied
            // from the parent.
            _exit(1);
        }
        // With this end left open, a server that fails to start would never bring an end of file,
        // and the read below would hang instead of throwing.
        close(output[1]);
        FILE* lines = fdopen(output[0], "r");
        int display = 0;
        if (fscanf(lines, "%d", &display) != 1) throw std::runtime_error("no screen");
        fclose(lines);
        // GTK reads these when it opens its display, so they have to be set before its first use.
        setenv("DISPLAY", (":" + std::to_string(display)).c_str(), 1);
        setenv("GDK_BACKEND", "x11", 1);
        setenv("NO_AT_BRIDGE", "1", 1);
    }
    ~Screen() { kill(child_, SIGTERM); }

private:
    pid_t child_;
};

// The first call starts the server, later ones reuse it, and it is stopped at the end of the
// process.
void need_screen() { static const Screen screen; }

// Visits the widget before its children, at every depth.
void each_widget(GtkWidget* widget, const std::function<void(GtkWidget*)>& visit) {
    visit(widget);
    if (!GTK_IS_CONTAINER(widget)) return;
    // Unlike gtk_container_foreach, this also reaches internal children. The callback takes plain
    // data only, so the visitor travels as a pointer, which stays valid because the call returns
    // before the visitor ends.
    gtk_container_forall(
        GTK_CONTAINER(widget),
        [](GtkWidget* child, gpointer data) {
            each_widget(child, *static_cast<const std::function<void(GtkWidget*)>*>(data));
        },
        const_cast<std::function<void(GtkWidget*)>*>(&visit));
}

// The learner before the open dialog.
struct Hand {
    // Goes through all top-level windows but passes on only widgets that can be drawn, so hidden
    // parts of the dialog are neither read nor pressed.
    void visible(const std::function<void(GtkWidget*)>& visit) const {
        GList* windows = gtk_window_list_toplevels();
        for (GList* at = windows; at; at = at->next) {
            each_widget(GTK_WIDGET(at->data), [&](GtkWidget* widget) {
                if (gtk_widget_is_drawable(widget)) visit(widget);
            });
        }
        // The list belongs to the caller, the windows in it don't.
        g_list_free(windows);
    }
    // Button captions are labels too, so a step can wait for a button by its text.
    std::string text() const {
        std::string all;
        visible([&](GtkWidget* widget) {
            if (GTK_IS_LABEL(widget)) all += std::string(gtk_label_get_text(GTK_LABEL(widget))) + "\n";
        });
        return all;
    }
    // The label must match exactly: "Восстановить копию…" and "Восстановить копию" are two
    // buttons. A missing or disabled button fails the test and prints what was visible.
    void press(const std::string& label) const {
        GtkWidget* found = nullptr;
        visible([&](GtkWidget* widget) {
            if (GTK_IS_BUTTON(widget) && g_strcmp0(gtk_button_get_label(GTK_BUTTON(widget)), label.c_str()) == 0) {
                found = widget;
            }
        });
        ASSERT_TRUE(found && gtk_widget_is_sensitive(found)) << label << " in\n" << text();
        gtk_button_clicked(GTK_BUTTON(found));
    }
    template <typename Widget>
    GtkWidget* only(GType type) const {
        GtkWidget* found = nullptr;
        visible([&](GtkWidget* widget) {
            if (G_TYPE_CHECK_INSTANCE_TYPE(widget, type)) found = widget;
        });
        return found;
    }
    GtkWidget* comment() const { return only<GtkEntry>(GTK_TYPE_ENTRY); }
    // Saves the whole screen, and only if the variable names a folder; an ordinary run takes no
    // pictures.
    void picture(const char* name) const {
        const char* folder = std::getenv("SORVELA_SCREENSHOTS");
        if (!folder) return;
        GdkWindow* root = gdk_get_default_root_window();
        GdkPixbuf* pixels =
            gdk_pixbuf_get_from_window(root, 0, 0, gdk_window_get_width(root), gdk_window_get_height(root));
        gdk_pixbuf_save(pixels, (std::string(folder) + "/" + name + ".png").c_str(), "png", nullptr, nullptr);
        g_object_unref(pixels);
    }
};

// Shows the dialog and does one step after the other, as soon as the text it waits for is there.
struct Step {
    // Any part of the visible text will do. An empty string is found in every text, so such a step
    // runs at the next tick.
    std::string wait_for;
    std::function<void(const Hand&)> act;
};
// The call blocks in the dialog, whose main loop runs the timer, and gives back the choice the
// learner ended with.
incident::Choice present(const fs::path& data, const incident::Input& report, incident::Offers offers,
                         std::deque<Step> steps) {
    struct Play {
        std::deque<Step> steps;
        int patience = 0;
    } play{std::move(steps)};
    // At most one step per tick, which leaves the dialog 150 ms to redraw before the next step or
    // picture.
    const guint timer = g_timeout_add(
        150,
        [](gpointer data) -> gboolean {
            auto& play = *static_cast<Play*>(data);
            const Hand hand;
            if (play.steps.empty()) return G_SOURCE_CONTINUE;
            if (hand.text().find(play.steps.front().wait_for) == std::string::npos) {
                // After 101 vain ticks, about 15 seconds, the test fails and closes the dialog,
                // which would otherwise stay open for good.
                if (++play.patience > 100) {
                    ADD_FAILURE() << "waited in vain for " << play.steps.front().wait_for << " in\n" << hand.text();
                    play.steps.clear();
                    hand.press("Закрыть");
                }
                return G_SOURCE_CONTINUE;
            }
            play.patience = 0;
            // Copied because removing the step destroys the original, and the step has to be off
            // the queue before it acts.
            const auto act = play.steps.front().act;
            play.steps.pop_front();
            act(hand);
            return G_SOURCE_CONTINUE;
        },
        &play);
    const auto choice = incident::present(data, report, "Окно Сорвелы завершилось с ошибкой.", offers);
    // The timer points to play on this stack, so it must not outlive the call.
    g_source_remove(timer);
    // Steps left over mean that the dialog closed too early.
    EXPECT_TRUE(play.steps.empty());
    return choice;
}

TEST(IncidentDialog, KeepsAReportUntilItWasSent) {
    need_screen();
    const test::TemporaryDirectory data;
    const test::TestServer server;
    const incident::Input report(incident::Kind::WebviewTerminated);
    const fs::path draft = incident::draft_path(data, report);
    // Nothing is expected to listen on port 1, so the first sending fails.
    session::transport::use_server({"https://127.0.0.1:1", server.server.certificates});

    const auto choice =
        present(data, report, {.restore = "Копия сделана вчера.", .go_on = true},
                {{"Посмотреть данные",
                  [&](const Hand& hand) {
                      gtk_entry_set_text(GTK_ENTRY(hand.comment()), "Открывал колоду");
                      gtk_expander_set_expanded(GTK_EXPANDER(hand.only<GtkExpander>(GTK_TYPE_EXPANDER)), true);
                  }},
                 {"", [&](const Hand& hand) { hand.picture("incident-new"); }},
                 {"", [&](const Hand& hand) { hand.press("Отправить отчёт"); }},
                 {"Черновик сохранён", [&](const Hand& hand) {
                      // After the failure the report lies on disk as a draft, and its comment can
                      // no longer be edited.
                      hand.picture("incident-failed");
                      EXPECT_TRUE(fs::exists(draft));
                      EXPECT_FALSE(gtk_editable_get_editable(GTK_EDITABLE(hand.comment())));
                      hand.press("Закрыть");
                  }}});
    EXPECT_EQ(choice, incident::Choice::Close);

    // The next time it is among the drafts, with its comment.
    session::transport::use_server(server.server);
    present(data, incident::Input(incident::Kind::ProfileOpen), {},
            {{"Посмотреть данные",
              [&](const Hand& hand) {
                  // Entry 1 is the saved draft; the text the next step waits for confirms that it
                  // was opened.
                  gtk_combo_box_set_active(GTK_COMBO_BOX(hand.only<GtkComboBox>(GTK_TYPE_COMBO_BOX)), 1);
              }},
             {"Открыт сохранённый отчёт.",
              [&](const Hand& hand) {
                  EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(hand.comment())), "Открывал колоду");
                  hand.picture("incident-draft");
                  hand.press("Отправить отчёт");
              }},
             {"Номер отчёта 01JGZ6W2K3M4N5P6Q7R8S9T0VA", [&](const Hand& hand) { hand.press("Скопировать"); }},
             {"скопирован", [&](const Hand& hand) {
                  hand.picture("incident-sent");
                  hand.press("Закрыть");
              }}});
    // The draft goes only once the server has accepted the report.
    EXPECT_FALSE(fs::exists(draft));

    // Carries the number from above in small letters; sending then ends with an error instead of a
    // number.
    const incident::Input report_asking = *report.with_comment("number=01jgz6w2k3m4n5p6q7r8s9t0va");
    EXPECT_EQ(incident::send(report_asking).error(), "Не удалось получить номер отчёта.");
}

// The button with the dots only opens the question. Restore is chosen by the second button, and
// cancelling returns to the first page, where the start can still go on.
TEST(IncidentDialog, RestoresOnlyWhenAskedTwice) {
    need_screen();
    const test::TemporaryDirectory data;
    const incident::Input report(incident::Kind::ProfileOpen);
    const incident::Offers offers{.restore = "Копия сделана вчера.", .go_on = true};
    const auto press = [](const char* button) { return [button](const Hand& hand) { hand.press(button); }; };
    // Both runs begin with this step; waiting for the other button's text shows that the first
    // page is up.
    const Step ask{"Продолжить запуск", press("Восстановить копию…")};
    EXPECT_EQ(present(data, report, offers,
                      {ask,
                       {"Копия сделана вчера.",
                        [](const Hand& hand) {
                            hand.picture("incident-restore");
                            hand.press("Восстановить копию");
                        }}}),
              incident::Choice::Restore);
    EXPECT_EQ(present(data, report, offers,
                      {ask, {"Копия сделана вчера.", press("Отмена")}, {"", press("Продолжить запуск")}}),
              incident::Choice::Continue);
}

}  // namespace
