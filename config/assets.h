#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "window_shell/shell.h"

namespace config {

// By the extension of the key.
const char* content_type(std::string_view key);

// The interface: its pages, scripts, styles and icons, by keys such as "/index.html" and "/assets/app-1a2b3c4d5e.js".
class Assets {
public:
    static Assets embedded();                            // compiled into the executable
    static Assets folder(std::filesystem::path folder);  // a built interface on disk, read anew on each request

    // Nothing when the key is absent or its data does not decompress.
    std::optional<std::string> get(std::string_view key) const;

    // Answers a page's request. A path that names no file falls back to the start page.
    std::optional<window_shell::Asset> serve(std::string_view request_path) const;

private:
    // The policy source 'sha256-…' of every script module and of nothing else, sorted.
    std::vector<std::string> script_hashes() const;

    std::filesystem::path folder_;  // empty: embedded
};

}  // namespace config
