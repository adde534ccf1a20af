/*
 * Checks a time against a fixed pattern and adds its fields up to Unix seconds, dropping whatever
 * stands between the seconds and the Z.
 */
#include "base/utc_seconds.h"

#include <charconv>
#include <chrono>

std::optional<std::int64_t> utc_seconds(std::string_view text) {
    constexpr std::string_view form = "0000-00-00T00:00:00";
    if (text.size() <= form.size() || !text.ends_with('Z')) return std::nullopt;
    for (std::size_t i = 0; i < form.size(); ++i) {
        const bool digit = text[i] >= '0' && text[i] <= '9';
        if (form[i] == '0' ? !digit : text[i] != form[i]) return std::nullopt;
    }
    const auto number = [&](std::size_t at, std::size_t length) {
        int value = 0;
        std::from_chars(text.data() + at, text.data() + at + length, value);
        return value;
    };
    const std::chrono::sys_days day = std::chrono::year(number(0, 4)) / number(5, 2) / number(8, 2);
    // 1970-01-02T01:01:01Z gives 86400 for the day and 3661 for the time: 90061.
    return std::chrono::sys_seconds(day).time_since_epoch().count() + number(11, 2) * 3600 + number(14, 2) * 60 +
           number(17, 2);
}
