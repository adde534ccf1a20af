/*
 * Checks the two kinds of identifier: 26-character ids are only tested, while UUIDs are also
 * rewritten into one lower-case hyphenated form.
 */
#include "base/identifier.h"

#include <glib.h>

#include <algorithm>
#include <memory>

namespace library {

bool valid_id(std::string_view text) {
    // 26 characters of five bits make 130 bits; a first character of at most 7 keeps the value
    // within 128.
    if (text.size() != 26 || text[0] < '0' || text[0] > '7') return false;
    return std::ranges::all_of(text, [](char c) {
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
        return std::string_view("0123456789ABCDEFGHJKMNPQRSTVWXYZ").contains(c);
    });
}

std::optional<std::string> canonical_uuid(std::string_view text) {
    if (text.size() == 38 && text.front() == '{' && text.back() == '}') {
        text = text.substr(1, 36);
    } else if (text.starts_with("urn:uuid:")) {
        text.remove_prefix(9);
        if (text.size() != 36) return std::nullopt;
    }
    const bool hyphenated = text.size() == 36;
    if (!hyphenated && text.size() != 32) return std::nullopt;
    std::string uuid;
    uuid.reserve(36);
    for (const char c : text) {
        // Counted in the output, so both input forms share the loop. Hyphenated input must have
        // its own hyphen here, which is consumed; plain input gets one added and goes on with the
        // same digit.
        const bool hyphen_due = uuid.size() == 8 || uuid.size() == 13 || uuid.size() == 18 || uuid.size() == 23;
        if (hyphen_due) uuid += '-';
        if (hyphen_due && hyphenated) {
            if (c != '-') return std::nullopt;
            continue;
        }
        if (!g_ascii_isxdigit(c)) return std::nullopt;
        uuid += g_ascii_tolower(c);
    }
    return uuid;
}

bool valid_operation_id(std::string_view text) { return canonical_uuid(text).has_value(); }

std::string new_operation_id() {
    const std::unique_ptr<char, decltype(&g_free)> text(g_uuid_string_random(), g_free);
    return text.get();
}

}  // namespace library
