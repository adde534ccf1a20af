#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/decode.h"

namespace update {

// Semantic Versioning 2.0.0. Compared by precedence: build metadata plays no part.
class Version {
public:
    static std::optional<Version> parse(std::string_view text);
    static decode::Result<Version> decode(const Json& value);
    const std::string& text() const { return text_; }
    bool prerelease() const { return !prerelease_.empty(); }

    std::strong_ordering operator<=>(const Version& other) const;
    bool operator==(const Version& other) const { return (*this <=> other) == 0; }

private:
    std::string text_;
    std::uint64_t numbers_[3] = {};
    std::vector<std::string> prerelease_;  // the identifiers between the dots
};

}  // namespace update
