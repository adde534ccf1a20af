/*
 * Shows an incident report in a modal GTK dialog, where the learner can comment on it, look at its
 * data, save it, send it or reopen a draft. Buttons and the selector only emit response codes; the
 * loop in run takes them and calls the handlers one after another on the main thread. The handlers
 * share the report on view, the path of its draft and a flag that freezes its text. Sending first
 * keeps a draft, then posts from a second thread while a progress dialog runs, and removes the
 * draft once a number has come.
 */
#include "incident/dialog.h"

#include <gtk/gtk.h>

#include <future>
#include <thread>

#include "base/fault.h"
#include "files/user_files.h"
#include "incident/delivery.h"
#include "incident/storage.h"

namespace incident {
namespace {

namespace fs = std::filesystem;

// Starts at 1 because GTK's own responses are negative, so the two kinds can't collide in the
// switch of run.
enum Response { Copy = 1, DeleteDraft, Save, Send, Restore, GoOn, DraftSelected };

GtkWidget* wrapping_label(const std::string& text) {
    GtkWidget* label = gtk_label_new(text.c_str());
    gtk_label_set_line_wrap(GTK_LABEL(label), true);
    gtk_label_set_xalign(GTK_LABEL(label), 0);
    // Both: a label that might become narrower asks for the height it would need then.
    gtk_label_set_width_chars(GTK_LABEL(label), 60);
    gtk_label_set_max_width_chars(GTK_LABEL(label), 60);
    return label;
}

// Lives for one call of present. The signals of the comment and the selector carry its address, so
// it must stay where it was built.
class Dialog {
public:
    Dialog(const std::optional<fs::path>& data, const Input& report, const std::string& message, Offers offers)
        : data_(data), initial_(report), report_(report), restore_(offers.restore.value_or("")) {
        // Before build, which fills the selector from these drafts.
        if (data_) drafts_ = recovery_drafts(*data_);
        build(message, offers);
    }
    // Destroying the window destroys the widgets inside it too, so the other pointers need no
    // release of their own.
    ~Dialog() { gtk_widget_destroy(dialog_); }
    Dialog(const Dialog&) = delete;

    // gtk_dialog_run returns at each response and leaves the window standing, so after an action
    // the loop simply waits for the next one. Going on, a confirmed restore and closing are the
    // ways out.
    Choice run() {
        while (true) {
            switch (gtk_dialog_run(GTK_DIALOG(dialog_))) {
            case Copy: copy_number(); break;
            case DeleteDraft: delete_draft(); break;
            case Save: save_to_file(); break;
            case Send: send_report(); break;
            case DraftSelected: select_draft(); break;
            case Restore:
                if (confirm_restore()) return Choice::Restore;
                break;
            case GoOn: return Choice::Continue;
            // The close button, Escape and the window's own close control end here.
            default: return Choice::Close;
            }
        }
    }

private:
    void build(const std::string& message, Offers offers) {
        dialog_ = gtk_dialog_new();
        gtk_window_set_title(GTK_WINDOW(dialog_), "Сорвела");
        gtk_window_set_modal(GTK_WINDOW(dialog_), true);
        gtk_window_set_default_size(GTK_WINDOW(dialog_), 560, -1);
        gtk_window_set_position(GTK_WINDOW(dialog_), GTK_WIN_POS_CENTER);
        // Going on comes first: it costs nothing, and a hurried click must not roll the library back.
        if (offers.go_on) gtk_dialog_add_button(GTK_DIALOG(dialog_), "Продолжить запуск", GoOn);
        if (offers.restore) gtk_dialog_add_button(GTK_DIALOG(dialog_), "Восстановить копию…", Restore);
        gtk_dialog_add_button(GTK_DIALOG(dialog_), "Закрыть", GTK_RESPONSE_CLOSE);
        // The default is never to restore. The two constants belong to different enum types, and
        // int gives the conditional one common type.
        gtk_dialog_set_default_response(GTK_DIALOG(dialog_), offers.go_on ? int{GoOn} : int{GTK_RESPONSE_CLOSE});

        GtkWidget* content = gtk_dialog_get_content_area(GTK_DIALOG(dialog_));
        gtk_box_set_spacing(GTK_BOX(content), 8);
        gtk_container_set_border_width(GTK_CONTAINER(content), 16);
        const auto add = [&](GtkWidget* widget, bool grows = false) {
            gtk_box_pack_start(GTK_BOX(content), widget, grows, grows, 0);
        };
        GtkWidget* reason = wrapping_label(message);
        gtk_label_set_selectable(GTK_LABEL(reason), true);  // it may name a folder to be opened
        add(reason);
        selector_ = gtk_combo_box_text_new();
        // Keeps the gtk_widget_show_all at the end of build from showing it: fill_selector decides
        // that, by whether there are drafts.
        gtk_widget_set_no_show_all(selector_, true);
        add(selector_);
        add(wrapping_label("Что вы делали перед ошибкой? Не указывайте личные данные."));
        comment_ = gtk_entry_new();
        // Counted in characters, not bytes: 1000 Cyrillic letters fit, though they take 2000 bytes
        // in UTF-8.
        gtk_entry_set_max_length(GTK_ENTRY(comment_), 1000);
        add(comment_);

        GtkWidget* expander = gtk_expander_new("Посмотреть данные");
        gtk_expander_set_resize_toplevel(GTK_EXPANDER(expander), true);
        GtkWidget* scrolled = gtk_scrolled_window_new(nullptr, nullptr);
        gtk_scrolled_window_set_min_content_height(GTK_SCROLLED_WINDOW(scrolled), 180);
        preview_ = gtk_text_view_new();
        gtk_text_view_set_editable(GTK_TEXT_VIEW(preview_), false);
        gtk_text_view_set_cursor_visible(GTK_TEXT_VIEW(preview_), false);
        gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(preview_), GTK_WRAP_CHAR);
        gtk_text_view_set_monospace(GTK_TEXT_VIEW(preview_), true);
        gtk_container_add(GTK_CONTAINER(scrolled), preview_);
        gtk_container_add(GTK_CONTAINER(expander), scrolled);
        add(expander, true);
        status_ = wrapping_label("");
        gtk_label_set_selectable(GTK_LABEL(status_), true);
        add(status_);

        // What can be done with the report, in a row of its own: beside the dialog's answers it would not fit a screen.
        GtkWidget* actions = gtk_box_new(GTK_ORIENTATION_HORIZONTAL, 8);
        gtk_widget_set_halign(actions, GTK_ALIGN_END);
        // These buttons stand outside GTK's action area, so nothing ties them to a response by
        // itself. Each keeps its code as data and passes it on when clicked: for Save the loop in
        // run receives 3.
        const auto action = [&](const char* text, int response) {
            GtkWidget* button = gtk_button_new_with_label(text);
            g_object_set_data(G_OBJECT(button), "response", GINT_TO_POINTER(response));
            // Captures nothing, which is what lets the plus sign turn it into the plain function
            // pointer that GTK calls. What it needs comes through the button and the user data.
            g_signal_connect(button, "clicked", G_CALLBACK(+[](GtkWidget* button, GtkDialog* dialog) {
                                 gtk_dialog_response(dialog,
                                                     GPOINTER_TO_INT(g_object_get_data(G_OBJECT(button), "response")));
                             }),
                             dialog_);
            gtk_container_add(GTK_CONTAINER(actions), button);
            return button;
        };
        copy_ = action("Скопировать", Copy);
        delete_ = action("Удалить черновик", DeleteDraft);
        save_ = action("Сохранить в файл", Save);
        send_ = action("Отправить отчёт", Send);
        add(actions);

        // Needs the text view, the status line and both buttons, so it comes after they are made.
        // Called by hand because the comment's signal isn't connected yet.
        preview();
        g_signal_connect_swapped(comment_, "changed", G_CALLBACK(+[](Dialog* self) { self->preview(); }), this);
        gtk_widget_show_all(dialog_);
        gtk_widget_grab_focus(comment_);
        // Through the loop like every other action, not from inside the selector's own signal.
        selected_ = g_signal_connect_swapped(
            selector_, "changed",
            G_CALLBACK(+[](Dialog* self) { gtk_dialog_response(GTK_DIALOG(self->dialog_), DraftSelected); }), this);
        // After the handler is connected, since filling blocks it by its id.
        fill_selector();
        // After gtk_widget_show_all, which would bring both back: there is no number to copy yet
        // and no draft to delete.
        gtk_widget_hide(copy_);
        gtk_widget_hide(delete_);
    }

    // Silently: handled like a choice of the learner's, refilling would wipe the number just shown.
    void fill_selector() {
        g_signal_handler_block(selector_, selected_);
        GtkComboBoxText* selector = GTK_COMBO_BOX_TEXT(selector_);
        gtk_combo_box_text_remove_all(selector);
        // Takes row 0, so drafts_[0] stands in row 1 and drafts_[1] in row 2; select_draft
        // subtracts the one again. Both have to keep the same order.
        gtk_combo_box_text_append_text(selector, "Новый отчёт");
        for (const Draft& draft : drafts_) {
            const std::string text = draft.legacy()
                                         ? "Восстановить технические данные прежнего отчёта"
                                         : "Отчёт от " + std::string(draft.report.json()["occurredAt"].text());
            gtk_combo_box_text_append_text(selector, text.c_str());
        }
        gtk_combo_box_set_active(GTK_COMBO_BOX(selector_), 0);
        gtk_widget_set_visible(selector_, !drafts_.empty());
        gtk_window_resize(GTK_WINDOW(dialog_), 560, 1);  // as high as its content needs now
        g_signal_handler_unblock(selector_, selected_);
    }

    // Only the accepting button counts as a yes: Escape and closing the question give other
    // responses and lead back to the dialog. The restoring itself happens after run has returned.
    bool confirm_restore() {
        GtkWidget* question = gtk_message_dialog_new(GTK_WINDOW(dialog_), GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING,
                                                     GTK_BUTTONS_NONE, "%s", "Вернуть библиотеку к копии?");
        gtk_window_set_title(GTK_WINDOW(question), "Сорвела");
        // The text goes in as an argument, not as the format, or a percent sign in it would be
        // read as a conversion.
        gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(question), "%s", restore_.c_str());
        gtk_dialog_add_button(GTK_DIALOG(question), "Отмена", GTK_RESPONSE_CANCEL);
        gtk_dialog_add_button(GTK_DIALOG(question), "Восстановить копию", GTK_RESPONSE_ACCEPT);
        gtk_dialog_set_default_response(GTK_DIALOG(question), GTK_RESPONSE_CANCEL);
        const bool confirmed = gtk_dialog_run(GTK_DIALOG(question)) == GTK_RESPONSE_ACCEPT;
        gtk_widget_destroy(question);
        return confirmed;
    }

    void tell(const std::string& text) { gtk_label_set_text(GTK_LABEL(status_), text.c_str()); }

    // What would be saved or sent now. A report that was sent once, or kept as a draft, stays as it is.
    std::expected<Input, std::string> candidate() const {
        if (frozen_) return report_;
        // The typed text goes into the returned report, not into report_, so each change of the
        // comment starts from the same report until send_report takes the result over.
        return report_.with_comment(gtk_entry_get_text(GTK_ENTRY(comment_)));
    }

    // Runs at each change of the comment. If the comment is refused, saving and sending are greyed
    // out, the reason goes to the status line and the text view keeps the last accepted report.
    void preview() {
        const auto report = candidate();
        gtk_widget_set_sensitive(save_, report.has_value());
        gtk_widget_set_sensitive(send_, report.has_value());
        if (!report) return tell(report.error());
        const std::string text = indented(report->json());
        gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(preview_)), text.c_str(), -1);
    }

    // Switches report, draft path, freeze and buttons together. A path means a draft that was
    // kept, whose comment can't be edited any more.
    void show(Input report, std::optional<fs::path> draft) {
        report_ = std::move(report);
        draft_ = std::move(draft);
        // Before the entry gets its text: that emits "changed", and the preview it sets off must
        // already know whether to take the report as it stands.
        frozen_ = draft_.has_value();
        gtk_editable_set_editable(GTK_EDITABLE(comment_), !frozen_);
        gtk_entry_set_text(GTK_ENTRY(comment_), std::string(report_.json()["comment"].text()).c_str());
        // The entry stays silent when its text is the same as before, yet the rest of the report
        // may differ.
        preview();
        gtk_widget_set_visible(delete_, draft_.has_value());
        // A report sent earlier has hidden these two and shown the copy button; this undoes it.
        gtk_widget_show(save_);
        gtk_widget_show(send_);
        gtk_widget_hide(copy_);
        number_.clear();
    }

    void select_draft() {
        const int index = gtk_combo_box_get_active(GTK_COMBO_BOX(selector_));
        // GTK answers -1 while no row is active.
        if (index < 0) return;
        if (index == 0) {
            show(initial_, std::nullopt);
            return tell("");
        }
        const Draft& draft = drafts_[static_cast<std::size_t>(index) - 1];
        show(draft.report, draft.path);
        tell(draft.legacy() ? "Восстановлены технические данные прежнего черновика." : "Открыт сохранённый отчёт.");
    }

    void copy_number() {
        if (GdkDisplay* display = gdk_display_get_default()) {
            GtkClipboard* clipboard = gtk_clipboard_get_for_display(display, GDK_SELECTION_CLIPBOARD);
            gtk_clipboard_set_text(clipboard, number_.c_str(), -1);
            gtk_clipboard_store(clipboard);  // the program may end before the number is pasted
        }
        tell("Номер отчёта " + number_ + " скопирован.");
    }

    void read_drafts() {
        drafts_ = data_ ? recovery_drafts(*data_) : std::vector<Draft>();
        fill_selector();
    }

    void delete_draft() {
        std::error_code error;
        if (draft_ && !fs::remove(*draft_, error)) return tell("Не удалось удалить черновик.");
        // Back to the new report: show drops the path of the removed file and lifts the freeze,
        // then read_drafts rebuilds the selector and puts it on row 0, which stands for that same
        // report.
        show(initial_, std::nullopt);
        read_drafts();
        tell("Черновик удалён.");
    }

    // Changes neither the report on view nor the freeze, so the learner may go on editing and save
    // again.
    void save_to_file() {
        const auto report = candidate();
        if (!report) return;
        GtkWidget* widget =
            gtk_file_chooser_dialog_new("Сохранить отчёт", GTK_WINDOW(dialog_), GTK_FILE_CHOOSER_ACTION_SAVE, "Отмена",
                                        GTK_RESPONSE_CANCEL, "Сохранить", GTK_RESPONSE_ACCEPT, nullptr);
        GtkFileChooser* chooser = GTK_FILE_CHOOSER(widget);
        // Only a local file has a name that gtk_file_chooser_get_filename can return; for others
        // it gives null.
        gtk_file_chooser_set_local_only(chooser, true);
        gtk_file_chooser_set_current_name(chooser, "sorvela-incident-report.json");
        gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
        if (gtk_dialog_run(GTK_DIALOG(widget)) == GTK_RESPONSE_ACCEPT) {
            // GLib allocates the name, so it has to go back through g_free rather than delete.
            const std::unique_ptr<char, decltype(&g_free)> chosen(gtk_file_chooser_get_filename(chooser), g_free);
            if (chosen && !save_as(*report, chosen.get())) tell("Не удалось сохранить отчёт.");
        }
        gtk_widget_destroy(widget);
    }

    // With a data directory the target must first pass external_destination, which keeps a report
    // from landing among the application's own data. A refused target and a failed write both come
    // back as false.
    bool save_as(const Input& report, const fs::path& chosen) const {
        if (!data_) return save(report, chosen).has_value();
        const auto destination = files::external_destination(chosen, *data_);
        return destination && save(report, *destination);
    }

    // Before the request goes out, so that no report is lost with the connection.
    void keep_draft() {
        if (!data_) return;
        const std::optional<fs::path> legacy = legacy_source();
        // A draft in the present form is on disk already. A legacy one goes on, to be written anew
        // under the path that belongs to its report.
        if (draft_ && !legacy) return;
        const fs::path path = draft_path(*data_, report_);
        std::error_code error;
        fs::create_directories(path.parent_path(), error);
        if (error) return;
        // A file already at this path is taken as the draft of this report and isn't written
        // again.
        if (!fs::exists(path, error)) {
            std::optional<fs::file_time_type> modified;
            if (legacy) {
                const auto time = fs::last_write_time(*legacy, error);
                if (!error) modified = time;  // an old report doesn't gain a new week
            }
            if (!write_json_with_timestamp(path, report_, modified)) return;
        }
        // Set only once the file stands, because send_report tells from it whether a draft was
        // kept. The earlier returns leave it as it was.
        draft_ = path;
        // Last, since a failed write would otherwise lose the only copy on disk.
        if (legacy) fs::remove(*legacy, error);
    }
    // Builds a Draft for the moment, just to ask it whether the path on view is a legacy one. None
    // without a draft or with one in the present form.
    std::optional<fs::path> legacy_source() const {
        return draft_ && Draft{*draft_, report_}.legacy() ? draft_ : std::nullopt;
    }

    // The order matters: the text is fixed, then kept on disk, then sent, so that the draft holds
    // exactly what went out.
    void send_report() {
        const auto report = candidate();
        if (!report) return;
        report_ = *report;
        gtk_editable_set_editable(GTK_EDITABLE(comment_), false);
        keep_draft();
        // Even if no draft could be kept: the first attempt may have reached the server although
        // no answer came, so a retry has to send the same text.
        frozen_ = true;
        gtk_widget_set_visible(delete_, draft_.has_value());
        // Waiting runs a main loop inside this call, so the selector is locked until the outcome
        // is known.
        gtk_widget_set_sensitive(selector_, false);
        tell("");
        const std::optional<std::string> number = wait_for_number();
        gtk_widget_set_sensitive(selector_, true);

        if (!number) {
            return tell(draft_ ? "Не удалось отправить отчёт. Черновик сохранён. Повторите отправку или сохраните файл."
                               : "Не удалось отправить отчёт и сохранить черновик. Повторите отправку или сохраните "
                                 "файл.");
        }
        number_ = *number;
        std::error_code ignored;
        // The server has the report now, so a file that can't be removed doesn't turn the sending
        // into a failure.
        if (draft_) fs::remove(*draft_, ignored);
        draft_.reset();
        read_drafts();
        tell("Номер отчёта " + number_);
        // Only the number is left to use; show sets the buttons anew when another report is
        // chosen.
        for (GtkWidget* widget : {delete_, send_, save_}) gtk_widget_hide(widget);
        gtk_widget_show(copy_);
    }

    // Sends on a thread of its own behind a dialog that can't be closed. None: it failed.
    std::optional<std::string> wait_for_number() {
        using Sent = std::expected<std::string, std::string>;
        std::promise<Sent> promise;
        std::future<Sent> result = promise.get_future();
        // The thread owns the promise and a copy of the report and touches nothing of the dialog,
        // so it can be detached. If it ends without a value, the destroyed promise still makes the
        // future ready, with an error, and the poll below ends in that case too.
        std::thread([promise = std::move(promise), report = report_]() mutable {
            run_guarded([&] { promise.set_value(send(report)); });
        }).detach();

        GtkWidget* progress = gtk_message_dialog_new(GTK_WINDOW(dialog_), GTK_DIALOG_MODAL, GTK_MESSAGE_INFO,
                                                     GTK_BUTTONS_NONE, "%s", "Отправляем отчёт…");
        gtk_window_set_title(GTK_WINDOW(progress), "Сорвела");
        gtk_window_set_deletable(GTK_WINDOW(progress), false);
        // gtk_true reports the event as handled, which stops GTK from destroying the window.
        g_signal_connect(progress, "delete-event", G_CALLBACK(gtk_true), nullptr);
        // Lives in this stack frame and reaches the timer by address. That holds because the
        // function goes on only after the poll has responded, and the timer removes itself in the
        // same call.
        struct Poll {
            std::future<Sent>& result;
            GtkWidget* progress;
        } poll{result, progress};
        // Runs on the main thread, from the loop inside gtk_dialog_run, where widgets may be
        // touched. An answer is noticed roughly 0.1 s late at worst.
        g_timeout_add(
            100,
            [](gpointer data) -> gboolean {
                const auto& poll = *static_cast<Poll*>(data);
                // A wait of zero seconds only asks for the state; a longer one would freeze the
                // window.
                if (poll.result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
                    return G_SOURCE_CONTINUE;
                }
                gtk_dialog_response(GTK_DIALOG(poll.progress), GTK_RESPONSE_ACCEPT);
                return G_SOURCE_REMOVE;
            },
            &poll);
        // Escape asks the dialog to close: it goes on waiting.
        while (gtk_dialog_run(GTK_DIALOG(progress)) != GTK_RESPONSE_ACCEPT) {
        }
        gtk_widget_destroy(progress);
        try {
            // Returns at once, as the poll saw the future ready. The text of an error is dropped:
            // send_report words the failure by whether a draft was kept.
            const Sent sent = result.get();
            return sent ? std::optional(*sent) : std::nullopt;
        } catch (const std::future_error&) {  // the thread ended in a fault
            return std::nullopt;
        }
    }

    // A reference, so the caller's optional must outlive the dialog; present sees to it by
    // finishing run before it returns.
    const std::optional<fs::path>& data_;
    // The report as it was handed in, to return to after a draft was viewed or deleted.
    const Input initial_;
    Input report_;
    // Empty if restoring isn't offered; then no button leads to confirm_restore, which shows it.
    const std::string restore_;
    std::vector<Draft> drafts_;
    std::optional<fs::path> draft_;  // the file of the report that is shown
    // While set, candidate ignores the entry and answers report_ unchanged.
    bool frozen_ = false;
    std::string number_;  // of the report last sent

    GtkWidget* dialog_ = nullptr;
    GtkWidget* selector_ = nullptr;
    GtkWidget* comment_ = nullptr;
    GtkWidget* preview_ = nullptr;
    GtkWidget* status_ = nullptr;
    GtkWidget* copy_ = nullptr;
    GtkWidget* delete_ = nullptr;
    GtkWidget* save_ = nullptr;
    GtkWidget* send_ = nullptr;
    // Id of the selector's "changed" handler, for blocking it.
    gulong selected_ = 0;
};

}  // namespace

Choice present(const std::optional<fs::path>& data, const Input& report, const std::string& message, Offers offers) {
    // Without a usable display the caller gets the same answer as for a closed dialog.
    if (!gtk_init_check(nullptr, nullptr)) return Choice::Close;
    // The temporary lasts until run has answered, and its destructor takes the window down before
    // the caller goes on.
    return Dialog(data, report, message, offers).run();
}

}  // namespace incident
