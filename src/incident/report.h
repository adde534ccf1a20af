#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace incident {

// The failures that the native half reports itself.
enum class Kind { ProfileOpen, WebviewTerminated, NativePanic };

// One failure, told without any text of the learner but the comment. Every report that is kept, shown, saved or sent
// has passed one closed schema: what the schema doesn't know is refused, never repaired.
class Input {
public:
    explicit Input(Kind kind);
    // A report from the interface or from a file.
    [[nodiscard]] static std::expected<Input, std::string> try_from(Json value);
    // For the argument decoder of the commands.
    static std::expected<Input, std::string> decode(const Json& value) { return try_from(value); }

    // Codes outside the catalogue change nothing.
    [[nodiscard]] Input with_code(std::string_view code) const;
    // An empty comment takes the old one away. The error is for the learner.
    [[nodiscard]] std::expected<Input, std::string> with_comment(const std::string& comment) const;
    [[nodiscard]] Input with_time(std::chrono::system_clock::time_point moment) const;
    [[nodiscard]] Input with_schema_version(std::optional<std::uint64_t> version) const;

    std::string id() const { return std::string(value_["incidentId"].text()); }
    const Json& json() const { return value_; }

private:
    explicit Input(Json value) : value_(std::move(value)) {}
    Json value_;
};

// The largest report, in bytes of its compact text.
inline constexpr std::size_t largest_report = 8192;

}  // namespace incident
