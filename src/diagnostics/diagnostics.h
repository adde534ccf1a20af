#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace diagnostics {

// The text when it may appear in the log: 1 to 64 bytes of "a" to "z", "0" to "9" and "_".
std::optional<std::string_view> code(std::string_view text);

// The log "desktop.log": one line for each record, and one older copy. Callers give fixed words, numbers, identifiers
// and codes only; nothing that a user typed or a server said may get here.
class Diagnostics {
public:
    explicit Diagnostics(const std::filesystem::path& data_directory) : path_(data_directory / "desktop.log") {}

    // From any thread. A record that can't be written is told on standard error and lost.
    void record(std::string_view event, Json context, Json result);

private:
    const std::filesystem::path path_;
    std::mutex lock_;
};

}  // namespace diagnostics
