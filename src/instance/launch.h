#pragma once

#include <deque>
#include <expected>
#include <filesystem>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"

namespace instance {

// What the application was started for.
struct Launch {
    enum Kind { Focus, Recovery, AccountReturn, Navigate, File };
    Kind kind = Focus;
    std::string value;  // the page to open, or the absolute path of a deck archive

    // At most one argument; an empty one is none. The error is the reason for the user.
    static std::expected<Launch, std::string> parse(std::span<const std::string_view> arguments);
    // The argument that a running instance reads back as this launch.
    std::string argument() const;

    friend bool operator==(const Launch&, const Launch&) = default;
};

// A launch as the interface learns of it.
struct Intent {
    std::string kind;
    Json value;
    Json json() const { return value.is_null() ? Json{{"kind", kind}} : Json{{"kind", kind}, {"value", value}}; }
};

// Launches wait here until the interface takes them. It never sees the path of an archive, only an id for it.
class Intents {
public:
    void add(const Launch& launch);
    Json take();  // all in order of arrival
    std::optional<std::filesystem::path> archive(std::string_view id);

private:
    struct Archive {
        std::string id;
        std::filesystem::path path;
    };
    std::mutex lock_;
    std::vector<Intent> queue_;
    std::deque<Archive> archives_;
};

}  // namespace instance
