// The system's dialogs.
#include <gtk/gtkunixprint.h>

#include <memory>

#include "browser/browser.h"
#include "desktop/surroundings.h"

namespace desktop {

namespace {

template <typename Answer>
using Done = std::function<void(Answer)>;

// GTK dialogs answer by a signal; the dialog and the callback are gone after the first answer.
template <typename Answer, typename Native, typename Read>
void answer_once(Native* dialog, Done<Answer> done, Read read) {
    // Owned by the signal connection, which deletes it through the destroy notification when the
    // handler goes. So ask and choose can return long before the user answers.
    struct Waiting {
        Done<Answer> done;
        Read read;
    };
    g_signal_connect_data(
        dialog, "response", G_CALLBACK(+[](Native* dialog, int response, gpointer data) {
            const auto& waiting = *static_cast<Waiting*>(data);
            // A copy, because Waiting is tied to the dialog that is destroyed before the callback
            // runs.
            const auto done = waiting.done;
            // The answer has to be read before the dialog goes: a file chooser is asked for its
            // path here.
            auto answer = waiting.read(dialog, response);
            // GTK itself holds on to a top-level widget, so only gtk_widget_destroy ends it.
            // GtkFileChooserNative is a plain object, and dropping the reference that its
            // constructor gave is enough.
            if constexpr (std::is_same_v<Native, GtkWidget>) {
                gtk_widget_destroy(dialog);
            } else {
                g_object_unref(dialog);
            }
            // Last, so that the callback may open another dialog with this one already out of the
            // way.
            done(std::move(answer));
        }),
        new Waiting{std::move(done), std::move(read)},
        [](gpointer data, GClosure*) { delete static_cast<Waiting*>(data); }, static_cast<GConnectFlags>(0));
}

// Returns at once; the answer comes through `done`. Only the go_on button gives true. Escape or
// closing the window sends a different response and counts as false, even when go_on is the only
// button.
void ask(GtkWindow* parent, const Question& question, Done<bool> done) {
    // The text goes through "%s" so that a percent sign in it is shown and not read as a format.
    GtkWidget* dialog = gtk_message_dialog_new(parent, GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION, GTK_BUTTONS_NONE, "%s",
                                               question.text.c_str());
    gtk_window_set_title(GTK_WINDOW(dialog), question.title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", question.details.c_str());
    if (!question.stay.empty()) gtk_dialog_add_button(GTK_DIALOG(dialog), question.stay.c_str(), GTK_RESPONSE_CANCEL);
    gtk_dialog_add_button(GTK_DIALOG(dialog), question.go_on.c_str(), GTK_RESPONSE_ACCEPT);
    // Enter takes the cautious way: with both buttons it means staying, and it accepts only when
    // there is nothing else to press.
    gtk_dialog_set_default_response(GTK_DIALOG(dialog),
                                    question.stay.empty() ? GTK_RESPONSE_ACCEPT : GTK_RESPONSE_CANCEL);
    answer_once<bool>(dialog, std::move(done),
                      [](GtkWidget*, int response) { return response == GTK_RESPONSE_ACCEPT; });
    gtk_widget_show_all(dialog);
    gtk_window_present(GTK_WINDOW(dialog));
}

// Where files are looked for and saved: decks come from the browser, and then where the last one was. Without it the
// dialog begins with recent files, of which a new user has none.
std::filesystem::path& files_folder() {
    // Null when the system has no download folder configured; then the home folder serves. GLib
    // owns the string, so it is not freed.
    static const char* const downloads = g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD);
    static std::filesystem::path folder(downloads ? downloads : g_get_home_dir());
    return folder;
}

// Shows the dialog and returns; `done` gets the path later, or nothing if the user cancelled or
// the choice has no local file name.
void choose(GtkWindow* parent, const FileChoice& choice, Done<std::optional<std::filesystem::path>> done) {
    const bool save = choice.mode == FileChoice::Save;
    GtkFileChooserNative* dialog = gtk_file_chooser_native_new(
        choice.title.c_str(), parent, save ? GTK_FILE_CHOOSER_ACTION_SAVE : GTK_FILE_CHOOSER_ACTION_OPEN,
        save ? "Сохранить" : "Открыть", "Отмена");
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(dialog);
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(dialog), true);
    // The result is read as a file name, which a remote location may not have.
    gtk_file_chooser_set_local_only(chooser, true);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
    gtk_file_chooser_set_current_folder(chooser, files_folder().c_str());
    if (save) gtk_file_chooser_set_current_name(chooser, choice.suggested_name.c_str());
    GtkFileFilter* filter = gtk_file_filter_new();
    // The pattern is also its own label: "*.zip" would be listed as "*.zip". The chooser takes
    // over the new filter, so nothing releases it here.
    gtk_file_filter_set_name(filter, choice.pattern.c_str());
    gtk_file_filter_add_pattern(filter, choice.pattern.c_str());
    gtk_file_chooser_add_filter(chooser, filter);
    answer_once<std::optional<std::filesystem::path>>(
        dialog, std::move(done),
        [](GtkFileChooserNative* dialog, int response) -> std::optional<std::filesystem::path> {
            if (response != GTK_RESPONSE_ACCEPT) return std::nullopt;
            char* name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog));
            if (!name) return std::nullopt;
            // Copies the characters, so that the string GTK allocated can be freed right after.
            std::filesystem::path path(name);
            g_free(name);
            // Only an accepted choice moves the starting folder. After /home/u/decks/a.zip the
            // next dialog, for opening or saving, begins in /home/u/decks.
            files_folder() = path.parent_path();
            return path;
        });
    // The dialog's reference stays with answer_once, which drops it on the response; releasing it
    // here would end the dialog while it is shown.
    gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
}

// A landscape page as a paper of that shape. Printers let the web view turn what it prints, and it turns landscape
// pages out of their sheet: all of them would be empty.
GtkPageSetup* upright(GtkPageSetup* page) {
    // Either way the caller gets a setup of its own. The one passed in belongs to the print dialog
    // and would not outlast it.
    if (gtk_page_setup_get_orientation(page) != GTK_PAGE_ORIENTATION_LANDSCAPE) return gtk_page_setup_copy(page);
    constexpr auto unit = GTK_UNIT_MM;
    GtkPaperSize* real = gtk_page_setup_get_paper_size(page);
    const char* known = gtk_paper_size_get_ppd_name(real);
    // The printer has to take the same paper as ever. It finds "a4" as well as "A4", for which GTK would use its own
    // size.
    char* name = g_ascii_strdown(known ? known : gtk_paper_size_get_name(real), -1);
    // Width and height are asked with the orientation applied. Landscape A4 gives about 842 by 595
    // points, so the new paper is wide by itself and the setup below can keep its default,
    // portrait.
    GtkPaperSize* paper = gtk_paper_size_new_from_ppd(name, name, gtk_page_setup_get_paper_width(page, GTK_UNIT_POINTS),
                                                      gtk_page_setup_get_paper_height(page, GTK_UNIT_POINTS));
    g_free(name);
    GtkPageSetup* answer = gtk_page_setup_new();
    gtk_page_setup_set_paper_size(answer, paper);
    gtk_paper_size_free(paper);
    // Setting the paper does not bring margins along, so they are carried over one by one,
    // including the zeros that print() has set.
    gtk_page_setup_set_top_margin(answer, gtk_page_setup_get_top_margin(page, unit), unit);
    gtk_page_setup_set_bottom_margin(answer, gtk_page_setup_get_bottom_margin(page, unit), unit);
    gtk_page_setup_set_left_margin(answer, gtk_page_setup_get_left_margin(page, unit), unit);
    gtk_page_setup_set_right_margin(answer, gtk_page_setup_get_right_margin(page, unit), unit);
    return answer;
}

// As the web view's own dialog, but the answer can be changed before it prints.
bool choose_printer(GtkWindow* parent, GtkPageSetup*& page, GtkPrintSettings*& settings) {
    GtkWidget* widget = gtk_print_unix_dialog_new(nullptr, parent);
    GtkPrintUnixDialog* dialog = GTK_PRINT_UNIX_DIALOG(widget);
    // What the web view does by itself, for any printer.
    gtk_print_unix_dialog_set_manual_capabilities(
        dialog, static_cast<GtkPrintCapabilities>(GTK_PRINT_CAPABILITY_PAGE_SET | GTK_PRINT_CAPABILITY_COPIES |
                                                  GTK_PRINT_CAPABILITY_COLLATE | GTK_PRINT_CAPABILITY_REVERSE |
                                                  GTK_PRINT_CAPABILITY_SCALE | GTK_PRINT_CAPABILITY_NUMBER_UP |
                                                  GTK_PRINT_CAPABILITY_NUMBER_UP_LAYOUT));
    // Lets the user change paper and orientation in this same dialog, which is why the page setup
    // is read back below.
    gtk_print_unix_dialog_set_embed_page_setup(dialog, true);
    gtk_print_unix_dialog_set_page_setup(dialog, page);
    gtk_print_unix_dialog_set_settings(dialog, settings);
    // Runs a nested main loop until the user answers. Unlike ask and choose, this one blocks, and
    // other events are handled meanwhile.
    const bool wanted = gtk_dialog_run(GTK_DIALOG(widget)) == GTK_RESPONSE_OK;
    if (wanted) {
        // Both pointers belong to the caller and are replaced in place: the old reference is
        // dropped, a new one handed over. On cancel they stay as they were, so the caller releases
        // them the same way in both cases. This must precede the destruction of the dialog, which
        // owns the page setup that upright() copies.
        g_object_unref(page);
        page = upright(gtk_print_unix_dialog_get_page_setup(dialog));
        g_object_unref(settings);
        settings = gtk_print_unix_dialog_get_settings(dialog);
    }
    gtk_widget_destroy(widget);
    return wanted;
}

// Reports Cancelled before it returns; otherwise the outcome arrives later, from the operation's
// "finished" signal.
void print(GtkWindow* parent, WebKitWebView* view, const PrintSetup& setup, Done<Printed> done) {
    GtkPageSetup* page = gtk_page_setup_new();
    GtkPaperSize* paper = gtk_paper_size_new(setup.paper == PrintSetup::A4 ? GTK_PAPER_NAME_A4 : GTK_PAPER_NAME_LETTER);
    gtk_page_setup_set_paper_size_and_default_margins(page, paper);
    gtk_page_setup_set_orientation(page,
                                   setup.landscape ? GTK_PAGE_ORIENTATION_LANDSCAPE : GTK_PAGE_ORIENTATION_PORTRAIT);
    gtk_paper_size_free(paper);
    // The pages bring their own margins: a sheet laid out for the paper must not be scaled down to what others leave.
    for (const auto set_margin : {gtk_page_setup_set_top_margin, gtk_page_setup_set_bottom_margin,
                                  gtk_page_setup_set_left_margin, gtk_page_setup_set_right_margin})
        set_margin(page, 0, GTK_UNIT_MM);
    GtkPrintSettings* settings = gtk_print_settings_new();
    // The settings repeat orientation and paper, so that the two objects given to the dialog
    // agree.
    gtk_print_settings_set_orientation(settings, gtk_page_setup_get_orientation(page));
    gtk_print_settings_set_paper_size(settings, gtk_page_setup_get_paper_size(page));

    const bool wanted = choose_printer(parent, page, settings);
    WebKitPrintOperation* operation = webkit_print_operation_new(view);
    webkit_print_operation_set_page_setup(operation, page);
    webkit_print_operation_set_print_settings(operation, settings);
    // The operation holds references of its own by now.
    g_object_unref(page);
    g_object_unref(settings);
    if (!wanted) {
        g_object_unref(operation);
        return done(Printed::Cancelled);
    }

    // Shared by the two handlers below: "failed" only notes the outcome, and "finished" reports
    // it.
    struct Job {
        Done<Printed> done;
        Printed outcome = Printed::Done;  // "finished" follows "failed"
    };
    const auto job = std::make_shared<Job>(Job{std::move(done)});
    // Each connection gets its own heap-allocated shared_ptr, freed by `drop` along with its
    // handler. The Job lasts until the last of them is gone.
    const auto keep = [&] { return new std::shared_ptr<Job>(job); };
    const auto drop = [](gpointer data, GClosure*) { delete static_cast<std::shared_ptr<Job>*>(data); };
    g_signal_connect_data(operation, "failed", G_CALLBACK(+[](WebKitPrintOperation*, GError*, gpointer data) {
                              (*static_cast<std::shared_ptr<Job>*>(data))->outcome = Printed::Failed;
                          }),
                          keep(), drop, static_cast<GConnectFlags>(0));
    g_signal_connect_data(operation, "finished", G_CALLBACK(+[](WebKitPrintOperation* operation, gpointer data) {
                              // A local share keeps the Job alive even if releasing the operation
                              // takes the handlers and their shares with it.
                              const auto job = *static_cast<std::shared_ptr<Job>*>(data);
                              if (!job->done) return;  // some failures finish twice
                              // Emptying job->done makes a second "finished" return above, so the
                              // operation is released once and the caller hears one answer.
                              const auto done = std::exchange(job->done, nullptr);
                              g_object_unref(operation);
                              done(job->outcome);
                          }),
                          keep(), drop, static_cast<GConnectFlags>(0));
    // Prints without a dialog of its own, using the setup and settings given above. The handlers
    // are connected first so that no signal is missed.
    webkit_print_operation_print(operation);
}

incident::Choice present_incident(const std::filesystem::path& data_directory, const IncidentNotice& notice) {
    return incident::present(data_directory, notice.report, notice.message, notice.offers);
}

}  // namespace

// Fills in only what the caller left empty, so any of these functions can be replaced from
// outside. It consumes the object: call it on a temporary or a moved value.
Surroundings Surroundings::completed() && {
    if (!ask) ask = desktop::ask;
    if (!choose) choose = desktop::choose;
    if (!print) print = desktop::print;
    if (!browse) browse = browser::open;
    if (!present_incident) present_incident = desktop::present_incident;
    return std::move(*this);
}

}  // namespace desktop
