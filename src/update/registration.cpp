/*
 * Copies the package's menu entries, file types and icons into the user's data folder, with the
 * entries pointing at the AppImage, and then has the desktop's tools read them. The databases are
 * rebuilt only when a file was written; the icon cache is checked each time, as it can become
 * outdated without that.
 */
#include "update/registration.h"

#include <glib.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "files/staged_file.h"
#include "update/environment.h"
#include "update/installed.h"

namespace update {

namespace {

namespace fs = std::filesystem;

// Writes it whole, so that no menu ever reads half of an entry. False: it was there, or can't be written.
bool write_new(const fs::path& path, const std::string& content) {
    std::error_code error;
    if (read(path) == content) return false;
    fs::create_directories(path.parent_path(), error);
    auto staged = files::StagedFile::create(path.parent_path());
    return staged && staged->write(content) && staged->commit(path);
}

// The package's own entries name no place. Without the file there, an entry disappears from the menu.
std::string with_program(const std::string& entry, const std::string& path) {
    // The Exec key has its own quoting: backslash, quote, backtick and dollar get a backslash, and
    // a percent sign is doubled, since it would begin a field code. A path /a b/50% becomes "/a
    // b/50%%".
    std::string word = "\"";
    for (const char c : path) {
        if (c == '\\' || c == '"' || c == '`' || c == '$') word += '\\';
        if (c == '%') word += '%';
        word += c;
    }
    word += '"';

    constexpr const char* group = G_KEY_FILE_DESKTOP_GROUP;
    const std::unique_ptr<GKeyFile, decltype(&g_key_file_free)> file(g_key_file_new(), g_key_file_free);
    // An entry that can't be parsed is returned as it came.
    if (!g_key_file_load_from_data(file.get(), entry.data(), entry.size(), G_KEY_FILE_NONE, nullptr)) return entry;
    char* command = g_key_file_get_string(file.get(), group, G_KEY_FILE_DESKTOP_KEY_EXEC, nullptr);
    const std::string old = command ? command : "";
    g_free(command);
    // Only the first word is replaced: " %U" stays of "program %U". Without a space, find() gives
    // npos, which is cut to the length, and nothing is appended.
    word += old.substr(std::min(old.find(' '), old.size()));
    g_key_file_set_string(file.get(), group, G_KEY_FILE_DESKTOP_KEY_EXEC, word.c_str());
    // TryExec holds a plain path and no command line, so it gets the path without the quoting.
    g_key_file_set_string(file.get(), group, G_KEY_FILE_DESKTOP_KEY_TRY_EXEC, path.c_str());
    char* text = g_key_file_to_data(file.get(), nullptr, nullptr);
    std::string changed = text;
    g_free(text);
    return changed;
}

// Waits until the tool ends. Neither its exit status nor an error is asked for, so a system
// without the tool simply goes on.
void run(std::vector<std::string> command) {
    auto variables = outer_environment();
    auto arguments = pointers(command), environment = pointers(variables);
    const auto flags =
        static_cast<GSpawnFlags>(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL);
    g_spawn_sync(nullptr, arguments.data(), environment.data(), flags, nullptr, nullptr, nullptr, nullptr, nullptr,
                 nullptr);
}

// Another program may have left a list of all icons, and menus believe it as long as it is newer than its folder.
void refresh_icons(const fs::path& theme) {
    std::error_code error;
    const fs::path cache = theme / "icon-theme.cache";
    const auto listed = fs::last_write_time(cache, error);
    if (error) return;
    const auto newest = fs::last_write_time(theme / "192x192/apps/ru.sorvela.desktop.png", error);
    // Acts only on a cache that menus believe and that may lack the icon: folder 10:00, cache
    // 10:05, icon 10:10. A cache newer than the icon may stay, and one older than its folder is
    // ignored by menus anyway.
    if (error || listed > newest || listed < fs::last_write_time(theme, error)) return;
    // The newer folder time alone makes menus pass over the old cache, even if the tool below
    // can't be started.
    fs::last_write_time(theme, fs::file_time_type::clock::now(), error);
    run({"gtk-update-icon-cache", "--quiet", "--force", "--ignore-theme-index", theme});
}

}  // namespace

void register_package(const fs::path& data_folder) {
    const auto installed = appimage_path();
    const char* package = std::getenv("APPDIR");
    if (!installed || !package) return;
    const fs::path shared = fs::path(package) / "usr/share";
    std::error_code error;
    bool changed = false;
    for (const char* folder :
         {"applications", "mime/packages", "icons/hicolor/192x192/apps", "icons/hicolor/scalable/apps"})
        for (const auto& file : fs::directory_iterator(shared / folder, error)) {
            std::string content = read(file.path());
            if (file.path().extension() == ".desktop") content = with_program(std::move(content), *installed);
            // `|=` calls write_new() for each file; `||` would skip the files that follow the
            // first change.
            changed |= write_new(data_folder / folder / file.path().filename(), content);
        }
    refresh_icons(data_folder / "icons/hicolor");
    if (!changed) return;
    run({"update-mime-database", data_folder / "mime"});
    run({"update-desktop-database", data_folder / "applications"});
}

}  // namespace update
