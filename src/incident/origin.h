#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace incident {

// The build and the system that a report comes from.
struct Origin {
    std::string platform;
    std::string architecture;
    std::optional<std::string> os_version;
    std::string engine_version;
    std::string app_version;
    std::optional<std::string> build_id;
    std::string channel;
    std::optional<std::uint64_t> schema_version;
    std::uint32_t protocol_version = 1;

    Json json() const;  // absent members have no key
};

// The facts are gathered on the first call and kept for the process's life.
Origin origin(std::optional<std::uint64_t> schema_version);

// Runs in every window before its page's own scripts.
std::string origin_script(std::optional<std::uint64_t> schema_version);

// VERSION_ID of an os-release file, when it has the form of a version.
std::optional<std::string> os_version(std::string_view os_release);

}  // namespace incident
