/*
 * Builds the site address for a requested page and opens addresses in a browser. A page's
 * parameters are checked before they enter the path, and a refusal is a message for the user.
 * Opening tries the desktop's handler for the scheme first and xdg-open after it; both go through
 * the same launcher, which prepares the environment and collects the child process.
 */
#include "browser/browser.h"

#include <gio/gio.h>
#include <sys/wait.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "base/identifier.h"
#include "config/context.h"
#include "update/environment.h"
#include "window_shell/activation.h"

namespace browser {

namespace {

using Result = std::expected<std::string, std::string>;

// No extra characters are let through, so an & in the value becomes %26 and can't begin another
// query parameter. GLib allocates the text, hence the copy and the g_free.
std::string escaped(std::string_view value) {
    char* text = g_uri_escape_bytes(reinterpret_cast<const guint8*>(value.data()), value.size(), nullptr);
    std::string answer = text;
    g_free(text);
    return answer;
}

bool one_of(std::string_view value, std::initializer_list<std::string_view> values) {
    return std::ranges::find(values, value) != values.end();
}

// Plan, interval and resource must match fixed words, so they enter the query as they are. The
// offer is free text: it is limited to 128 bytes and escaped.
Result billing(const Json& selection) {
    const auto refused = std::unexpected("Вариант покупки не поддерживается.");
    const std::string_view kind = selection["kind"].text();
    if (kind == "plan") {
        const auto plan = selection["plan"].text(), interval = selection["interval"].text();
        if (!one_of(plan, {"pro", "max"}) || !one_of(interval, {"month", "year"})) return refused;
        return "/profile/billing?plan=" + std::string(plan) + "&interval=" + std::string(interval);
    }
    if (kind == "resource") {
        const auto resource = selection["resource"].text(), offer = selection["offer"].text();
        if (!one_of(resource, {"ai", "storage"}) || offer.empty() || offer.size() > 128) return refused;
        return "/profile/billing?resource=" + std::string(resource) + "&offer=" + escaped(offer);
    }
    return refused;
}

// The slug enters the path unescaped. Without slashes, dots or percent signs it stays a single
// path segment.
bool valid_slug(std::string_view slug) {
    const auto allowed = [](char c) { return g_ascii_isalnum(c) || c == '-' || c == '_'; };
    return !slug.empty() && slug.size() <= 200 && std::ranges::all_of(slug, allowed);
}

Result path(const Page& page) {
    if (page.page == "registration" || page.page == "restore") return "/" + page.page;
    if (page.page == "catalog") return "/marketplace";
    if (page.page == "billing") {
        if (!page.selection) return "/profile/billing";
        return billing(*page.selection);
    }
    if (page.page == "deck") {
        if (!page.deck || !library::valid_id(*page.deck)) return std::unexpected("Некорректная колода.");
        return "/library/decks/" + *page.deck;
    }
    if (page.page == "program") {
        if (!page.slug || !valid_slug(*page.slug)) return std::unexpected("Некорректная программа.");
        return "/marketplace/programs/" + *page.slug;
    }
    return std::unexpected("Страница не поддерживается.");
}

// True means that the process was started; how it ends is not reported.
bool start(std::vector<std::string> command) {
    auto variables = update::outer_environment();
    // A browser that is running already would stay behind our window.
    const std::string activation = window_shell::new_activation(command.front());
    for (const char* name : window_shell::activation_variables)
        if (!activation.empty()) variables.push_back(std::string(name) + "=" + activation);
    auto arguments = update::pointers(command), environment = update::pointers(variables);
    GPid child = 0;
    const auto flags = static_cast<GSpawnFlags>(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD |
                                                G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL);
    const bool started =
        g_spawn_async(nullptr, arguments.data(), environment.data(), flags, nullptr, nullptr, &child, nullptr);
    // With DO_NOT_REAP_CHILD the exit status is left to us. The detached thread waits for it, so
    // no zombie stays behind and the caller isn't held up.
    if (started) std::thread([child] { waitpid(child, nullptr, 0); }).detach();
    return started;
}

// The command line of the desktop's handler for web links, with the address put in.
std::vector<std::string> default_browser(const std::string& address) {
    GAppInfo* app = g_app_info_get_default_for_uri_scheme(address.starts_with("https:") ? "https" : "http");
    if (!app) return {};
    std::vector<std::string> command;
    int count = 0;
    char** words = nullptr;
    const char* line = g_app_info_get_commandline(app);
    // Splits by shell quoting rules without running a shell. The address is added later as a word
    // of its own, so shell characters in it have no effect.
    if (line && g_shell_parse_argv(line, &count, &words, nullptr)) {
        bool placed = false;
        for (int i = 0; i < count; ++i) {
            const std::string_view word = words[i];
            const bool field = word.size() == 2 && word[0] == '%';
            if (!field) command.emplace_back(word);
            // Every two-character word that begins with % is dropped, and the first one for a URL
            // or file becomes the address: "viewer %i %U" gives "viewer" and the address. The
            // exchange comes last in the condition, so other codes don't use up the place.
            if (field && one_of(word, {"%u", "%U", "%f", "%F"}) && !std::exchange(placed, true))
                command.push_back(address);
        }
        if (!placed) command.push_back(address);
        g_strfreev(words);
    }
    g_object_unref(app);
    return command;
}

}  // namespace

std::expected<std::string, std::string> address(const Page& page) {
    auto answer = path(page);
    if (answer) answer->insert(0, config::site);
    return answer;
}

bool open(const std::string& address) {
    // Checked before any command is built, so a file path, another scheme or something that looks
    // like an option never reaches the browser's command line.
    if (!address.starts_with("https://") && !address.starts_with("http://")) return false;
    const auto command = default_browser(address);
    // xdg-open runs when there is no usable handler and also when the handler could not be
    // started.
    return (!command.empty() && start(command)) || start({"xdg-open", address});
}

}  // namespace browser
