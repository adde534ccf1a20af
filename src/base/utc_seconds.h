#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// The Unix seconds of a time as the interface and the server write it: "2026-03-01T10:00:00.000Z". None for another
// form.
std::optional<std::int64_t> utc_seconds(std::string_view text);
