/*
 * Checks the two kinds of identifier by their form alone, without looking anything up, and makes
 * fresh operation ids. These are random UUIDs in the hyphenated form, one of the forms that
 * valid_operation_id accepts.
 */
#include "library/identifier.h"

#include <glib.h>

#include <algorithm>
#include <memory>

namespace library {

// Twenty-six digits of five bits make 130, so the first may be at most 7 to stay within 128 bits.
// Either case passes; I, L, O and U don't.
bool valid_id(std::string_view text) {
    if (text.size() != 26 || text[0] < '0' || text[0] > '7') return false;
    return std::ranges::all_of(text, [](char c) {
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
        return std::string_view("0123456789ABCDEFGHJKMNPQRSTVWXYZ").contains(c);
    });
}

bool valid_operation_id(std::string_view text) {
    const auto hexadecimal = [](char c) { return g_ascii_isxdigit(c) != 0; };
    if (text.size() == 32) return std::ranges::all_of(text, hexadecimal);
    if (text.size() == 38 && text.front() == '{' && text.back() == '}') {
        text = text.substr(1, 36);
    } else if (text.starts_with("urn:uuid:")) {
        text.remove_prefix(9);
    }
    if (text.size() != 36) return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (hyphen ? text[i] != '-' : !hexadecimal(text[i])) return false;
    }
    return true;
}

std::string new_operation_id() {
    const std::unique_ptr<char, decltype(&g_free)> text(g_uuid_string_random(), g_free);
    return text.get();
}

}  // namespace library
