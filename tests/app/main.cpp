// The application as developers and end-to-end tests run it: a WebDriver may control its pages, and the interface comes
// from dist/, so that a changed screen needs no new link.
#include <cstdlib>
#include <fstream>

#include "base/fault.h"
#include "desktop/run.h"
#include "session/transport.h"
#include "touch_screen.h"
#include "update/check.h"

namespace {

// Handed to the shell as its new_view, so every window it opens through that hook gets a view a
// driver can control.
WebKitWebView* new_controlled_view(WebKitWebContext* context, WebKitUserContentManager* content,
                                   WebKitSettings* settings) {
    webkit_settings_set_enable_developer_extras(settings, true);
    // The driver's screenshots never come without it.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_ON_DEMAND);
    // Script errors and console output of the page end up in this program's stdout, next to its
    // own.
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, true);
    // The context, the content manager and the automation flag can only be given at construction,
    // hence g_object_new with properties instead of setters afterwards. The nullptr ends the
    // property list.
    return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager", content,
                                        "settings", settings, "is-controlled-by-automation", true, nullptr));
}

// Breaks an invariant where SORVELA_FAULT says.
void fail_if(std::string_view place) {
    // An unset variable gives null, which is tested first; the comparison with the string_view is
    // then by content, so SORVELA_FAULT=main matches only the place "main".
    const char* wanted = std::getenv("SORVELA_FAULT");
    if (wanted && wanted == place) fault("a test asked for it");
}

// Runs as the prepare step of desktop::run. The signal handler and the touch callback keep the
// shell's address, so the shell has to outlive both.
void allow_automation(window_shell::Shell& shell) {
    fail_if("start");
    // Posted rather than called, so that this fault strikes in a task on the main thread later,
    // while "start" strikes during the preparation itself.
    window_shell::Shell::post([] { fail_if("main"); });
    if (const char* touches = std::getenv("SORVELA_TOUCHES")) {
        // The window is looked up each time the callback runs, not now, so "main" need not be open
        // yet.
        connect_touch_screen(touches, [&shell] { return GTK_WIDGET(shell.find("main")->view()); });
    }
    webkit_web_context_set_automation_allowed(shell.context(), true);
    // The plus turns a lambda without captures into a plain function pointer, as G_CALLBACK needs;
    // the shell therefore travels as the signal's user data.
    const auto started = +[](WebKitWebContext*, WebKitAutomationSession* session, gpointer shell) {
        const auto view = +[](WebKitAutomationSession*, gpointer shell) {
            // A driver that asks for a new view is given the one already in the main window, so it
            // controls the application's real page.
            return static_cast<window_shell::Shell*>(shell)->find("main")->view();
        };
        g_signal_connect(session, "create-web-view", G_CALLBACK(view), shell);
    };
    g_signal_connect(shell.context(), "automation-started", G_CALLBACK(started), &shell);
}

// Stands in for the user before dialogs and the browser. Each question is a line in FOLDER/asked; its answer is the
// file FOLDER/answer, which may come earlier or later and is used up.
class Answers {
public:
    explicit Answers(std::filesystem::path folder) : folder_(std::move(folder)) {}

    void note(const Json& question) const {
        // The temporary stream closes at the end of the statement, so the line is written out
        // before note returns.
        std::ofstream(folder_ / "asked", std::ios::app) << question.dump() << "\n";
    }

    // Returns at once. The main loop then looks for the answer file every 10 ms and calls done
    // with its whole text, once.
    void ask(const Json& question, std::function<void(std::string)> done) const {
        note(question);
        struct Waiting {
            std::filesystem::path answer;
            std::function<void(std::string)> done;
        };
        g_timeout_add_full(
            G_PRIORITY_DEFAULT, 10,
            [](gpointer data) -> gboolean {
                const auto& waiting = *static_cast<Waiting*>(data);
                if (!std::filesystem::exists(waiting.answer)) return G_SOURCE_CONTINUE;
                std::ifstream file(waiting.answer);
                std::string text(std::istreambuf_iterator<char>(file), {});
                // Removed before done runs, because done may ask the next question, which would
                // otherwise take this old answer.
                std::filesystem::remove(waiting.answer);
                waiting.done(std::move(text));
                return G_SOURCE_REMOVE;
            },
            new Waiting{folder_ / "answer", std::move(done)},
            [](gpointer data) { delete static_cast<Waiting*>(data); });
    }

    // Waits for the answer, keeping the main loop going.
    std::string ask_now(const Json& question) const {
        // Optional, so that an empty answer file still ends the wait. The callback may refer to
        // this local because the function doesn't return before it has run; the polling timer
        // keeps waking the blocking iteration below.
        std::optional<std::string> answer;
        ask(question, [&](std::string text) { answer = std::move(text); });
        while (!answer) g_main_context_iteration(nullptr, true);
        return *answer;
    }

private:
    std::filesystem::path folder_;
};

// Each handler holds its own copy of answers, so the caller may pass a temporary.
void answer_from(const Answers& answers, desktop::Surroundings& surroundings) {
    surroundings.ask = [answers](GtkWindow*, const desktop::Question& question, std::function<void(bool)> done) {
        // The answer must be exactly the text of the go_on button. Anything else, even that text
        // with a newline after it, counts as staying.
        answers.ask(Json{{"ask", question.text}, {"buttons", Json::array({question.stay, question.go_on})}},
                    [done, question](const std::string& answer) { done(answer == question.go_on); });
    };
    surroundings.choose = [answers](GtkWindow*, const desktop::FileChoice& choice, auto done) {
        // An empty answer file means that no file was chosen; other text is taken as the path as
        // it stands.
        answers.ask(Json{{"choose", choice.title}, {"name", choice.suggested_name}}, [done](const std::string& answer) {
            done(answer.empty() ? std::nullopt : std::optional<std::filesystem::path>(answer));
        });
    };
    surroundings.print = [answers](GtkWindow*, WebKitWebView*, const desktop::PrintSetup& setup, auto done) {
        answers.ask(
            Json{{"print", setup.paper == desktop::PrintSetup::A4 ? "a4" : "letter"}, {"landscape", setup.landscape}},
            [done](const std::string& answer) {
                done(answer == "ok" ? desktop::Printed::Done : desktop::Printed::Failed);
            });
    };
    surroundings.present_incident = [answers](const std::filesystem::path&, const desktop::IncidentNotice& notice) {
        // This handler has to return a choice, so it waits here instead of passing a callback. Any
        // answer but "restore" or "continue" closes.
        const auto answer = answers.ask_now(Json{{"incident", notice.message},
                                                 {"code", notice.report.json()["context"]["code"]},
                                                 {"restore", notice.offers.restore.has_value()},
                                                 {"meaning", notice.offers.restore},
                                                 {"report", notice.report.json()}});
        if (answer == "restore") return incident::Choice::Restore;
        return answer == "continue" ? incident::Choice::Continue : incident::Choice::Close;
    };
    surroundings.browse = [answers](const std::string& address) {
        fail_if("command");
        // Only noted: no answer is awaited, and the caller is told at once that it worked.
        answers.note(Json{{"browse", address}});
        return true;
    };
}

}  // namespace

// Everything is set up from environment variables before desktop::run takes over, including the
// servers to use.
int main(int argc, char** argv) {
    const char* interface = std::getenv("SORVELA_INTERFACE");
    desktop::Surroundings surroundings{
        .assets = config::Assets::folder(interface ? interface : SORVELA_SOURCE_DIR "/dist"),
        .prepare = allow_automation,
        .new_view = new_controlled_view,
    };
    // Unset or empty leaves the dialogs and the browser handlers as Surroundings has them by
    // default.
    if (const char* folder = std::getenv("SORVELA_ANSWERS"); folder && *folder)
        answer_from(Answers(folder), surroundings);
    // The address, the authority's certificate and the public key of a server of the tests.
    if (const char* origin = std::getenv("SORVELA_SERVER")) {
        const char* certificates = std::getenv("SORVELA_SERVER_CERTIFICATES");
        const char* key = std::getenv("SORVELA_SERVER_KEY");
        session::transport::use_server({origin, certificates ? certificates : "", key ? key : ""});
    }
    // An update server, with the tests' keys.
    const auto text = [](const char* name) {
        // A std::string must not be built from null, so an unset variable becomes an empty one.
        const char* value = std::getenv(name);
        return std::string(value ? value : "");
    };
    if (const auto origin = text("SORVELA_UPDATES"); !origin.empty())
        update::use_server({origin, text("SORVELA_UPDATES_MANIFEST_KEY"), text("SORVELA_UPDATES_PACKAGE_KEY"),
                            text("SORVELA_UPDATES_CERTIFICATES")});
    return desktop::run(argc, argv, std::move(surroundings));
}
