/*
 * Collects the licence texts under the folder that APPDIR names into one JSON object. Folders and
 * files are taken in sorted order, because a directory iterator promises none. Without APPDIR the
 * object keeps its three keys, with empty lists and an empty text.
 */
#include "update/notices.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "update/installed.h"

namespace update {

namespace {

namespace fs = std::filesystem;

std::vector<fs::path> sorted(const fs::path& folder) {
    // A folder that can't be opened gives an empty list here instead of an exception.
    std::error_code error;
    std::vector<fs::path> paths;
    for (const auto& entry : fs::directory_iterator(folder, error)) paths.push_back(entry.path());
    std::ranges::sort(paths);
    return paths;
}

}  // namespace

Json package_notices() {
    Json::Array libraries, licences;
    std::string sources;
    if (const char* package = std::getenv("APPDIR")) {
        const fs::path shared = fs::path(package) / "usr/share";
        for (const auto& folder : sorted(shared / "doc")) {
            const std::string source = folder.filename();  // "name_version", as packages/appimage/notices.mjs wrote it
            // "zlib_1.3" gives the name "zlib" and the version "1.3". A folder without an
            // underscore, such as the one that holds sources.txt, is no library.
            const auto end = source.find('_');
            if (end == source.npos) continue;
            libraries.push_back(Json{{"name", source.substr(0, end)},
                                     {"version", source.substr(end + 1)},
                                     {"text", read(folder / "copyright")}});
        }
        for (const auto& file : sorted(shared / "common-licenses"))
            licences.push_back(Json{{"name", file.filename().string()}, {"text", read(file)}});
        sources = read(shared / "doc/sorvela/sources.txt");
    }
    return Json{
        {"libraries", std::move(libraries)}, {"licences", std::move(licences)}, {"sources", std::move(sources)}};
}

}  // namespace update
