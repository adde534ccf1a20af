/*
 * Takes a version apart from its end: build metadata first, then the prerelease, then the three
 * numbers, and a fault in one of them refuses the whole text. The comparison relies on what
 * parsing has refused, above all on numbers without leading zeros.
 */
#include "update/version.h"

#include <algorithm>
#include <charconv>

namespace update {

namespace {

bool digits(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

bool leading_zero(std::string_view text) { return text.size() > 1 && text[0] == '0'; }

// The loop also runs with `start` at the very end, so an empty part is noticed there: "1." gives
// "1" and then an empty part, which refuses the text. An empty text is refused in the same way.
std::optional<std::vector<std::string>> identifiers(std::string_view text) {
    std::vector<std::string> found;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find('.', start), text.size());
        const std::string_view part = text.substr(start, end - start);
        const bool valid = std::ranges::all_of(part, [](char c) {
            return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-';
        });
        if (part.empty() || !valid) return std::nullopt;
        found.emplace_back(part);
        start = end + 1;
    }
    return found;
}

// Numbers rank below words. Of two numbers the longer is greater, so "9" is below "10" without a
// conversion that could overflow; at equal length the order of the texts is that of the numbers.
std::strong_ordering compare_identifiers(const std::string& left, const std::string& right) {
    const bool number = digits(left);
    if (number != digits(right)) return number ? std::strong_ordering::less : std::strong_ordering::greater;
    if (number && left.size() != right.size()) return left.size() <=> right.size();  // there are no leading zeros
    return left <=> right;
}

}  // namespace

std::optional<Version> Version::parse(std::string_view text) {
    Version version;
    version.text_ = text;
    // The plus sign is looked for before the hyphen, because metadata may contain hyphens:
    // "1.0.0+a-b" has no prerelease. The metadata is checked, but stays only in `text_`.
    const std::size_t plus = text.find('+');
    if (plus != text.npos) {
        if (!identifiers(text.substr(plus + 1))) return std::nullopt;
        text = text.substr(0, plus);
    }
    const std::size_t hyphen = text.find('-');
    if (hyphen != text.npos) {
        auto parts = identifiers(text.substr(hyphen + 1));
        // "rc.01" is refused, while "rc.0" and "rc.0a" pass: the rule is for identifiers made of
        // digits only.
        if (!parts || std::ranges::any_of(*parts, [](auto& part) { return digits(part) && leading_zero(part); }))
            return std::nullopt;
        version.prerelease_ = std::move(*parts);
        text = text.substr(0, hyphen);
    }
    const auto numbers = identifiers(text);
    if (!numbers || numbers->size() != 3) return std::nullopt;
    // from_chars() reports a number above 64 bits as an error, so it refuses the version instead
    // of wrapping round.
    for (std::size_t i = 0; i < 3; ++i) {
        const std::string& part = (*numbers)[i];
        if (!digits(part) || leading_zero(part) ||
            std::from_chars(part.data(), part.data() + part.size(), version.numbers_[i]).ec != std::errc{})
            return std::nullopt;
    }
    return version;
}

decode::Result<Version> Version::decode(const Json& value) {
    auto version = parse(value.text());
    if (!version) return decode::wrong_type(value, "semver version");
    return std::move(*version);
}

// A prerelease comes before its release: 1.0.0-rc < 1.0.0-rc.1 < 1.0.0, where the shorter list is
// less if the longer one begins with it. Versions that differ only in metadata are equal, though
// their texts differ.
std::strong_ordering Version::operator<=>(const Version& other) const {
    for (std::size_t i = 0; i < 3; ++i)
        if (const auto order = numbers_[i] <=> other.numbers_[i]; order != 0) return order;
    if (prerelease() != other.prerelease())
        return prerelease() ? std::strong_ordering::less : std::strong_ordering::greater;
    return std::lexicographical_compare_three_way(prerelease_.begin(), prerelease_.end(), other.prerelease_.begin(),
                                                  other.prerelease_.end(), compare_identifiers);
}

}  // namespace update
