/*
 * Translates start arguments into launches and back, and queues launches for the interface.
 * parse() and argument() read the same table, so a link handed to another process becomes the same
 * launch there. Intents guards its queue and its list of archives with one lock. For a file the
 * interface gets an id and a name to show, and archive() finds the path by that id.
 */
#include "instance/launch.h"

#include <glib.h>

#include <algorithm>
#include <array>

namespace instance {

namespace {

struct Link {
    std::string_view argument;
    Launch launch;
};

// Searched by argument and by launch, so both have to be unique in the table: a search stops at
// the first match.
const std::array<Link, 4>& links() {
    static const std::array<Link, 4> links{{
        {"--recovery", {Launch::Recovery, ""}},
        {"sorvela://open/account-return", {Launch::AccountReturn, ""}},
        {"sorvela://open/library", {Launch::Navigate, "/library"}},
        {"sorvela://open/library/cards/fixture", {Launch::Navigate, "/library/cards/fixture"}},
    }};
    return links;
}

// The interface opens archives one after another and keeps the last 16 itself; a few more allow for one being opened.
constexpr std::size_t kept_archives = 64;

std::string new_id() {
    // GLib allocates the text, so it is copied and then given back with g_free.
    char* text = g_uuid_string_random();
    std::string id = text;
    g_free(text);
    return id;
}

}  // namespace

std::expected<Launch, std::string> Launch::parse(std::span<const std::string_view> arguments) {
    if (arguments.size() > 1) return std::unexpected("Можно передать только один аргумент.");
    if (arguments.empty() || arguments[0].empty()) return Launch{};
    const std::string_view argument = arguments[0];
    const auto link = std::ranges::find(links(), argument, &Link::argument);
    if (link != links().end()) return link->launch;

    const std::filesystem::path path(argument);
    if (path.extension() != ".sorvela" || argument.find("://") != std::string_view::npos)
        return std::unexpected("Неизвестный аргумент запуска.");
    std::error_code error;
    auto absolute = std::filesystem::absolute(path, error);  // the running instance may stand in another directory
    if (error) return std::unexpected("Не удалось определить путь к файлу.");
    return Launch{File, absolute.string()};
}

std::string Launch::argument() const {
    if (kind == File) return value;
    const auto link = std::ranges::find(links(), *this, &Link::launch);
    // A launch without a row gives an empty text, which parse() reads as a start without
    // arguments.
    return link == links().end() ? "" : std::string(link->argument);
}

void Intents::add(const Launch& launch) {
    const std::lock_guard held(lock_);
    switch (launch.kind) {
    case Launch::Focus:
    case Launch::Recovery: queue_.push_back({"focus", nullptr}); break;
    case Launch::AccountReturn: queue_.push_back({"accountReturn", nullptr}); break;
    case Launch::Navigate: queue_.push_back({"navigate", launch.value}); break;
    case Launch::File: {
        const std::filesystem::path path(launch.value);
        // The 65th archive pushes out the first, whose id archive() then no longer finds.
        if (archives_.size() == kept_archives) archives_.pop_front();
        archives_.push_back({new_id(), path});
        // A file name needn't be valid UTF-8, while the display name is. The path itself is kept
        // unchanged, for opening the file.
        char* name = g_filename_display_name(path.filename().c_str());
        queue_.push_back({"file", Json{{"id", archives_.back().id}, {"name", std::string(name)}}});
        g_free(name);
        break;
    }
    }
}

Json Intents::take() {
    const std::lock_guard held(lock_);
    Json::Array taken;
    for (const auto& intent : queue_) taken.push_back(intent.json());
    // Each intent is delivered once. The archives stay, so that an id can still be looked up after
    // its intent was taken.
    queue_.clear();
    return taken;
}

std::optional<std::filesystem::path> Intents::archive(std::string_view id) {
    const std::lock_guard held(lock_);
    const auto found = std::ranges::find(archives_, id, &Archive::id);
    return found == archives_.end() ? std::nullopt : std::optional(found->path);
}

}  // namespace instance
