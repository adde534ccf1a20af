/*
 * Turns a Json value into one canonical text and hashes text with SHA-256. `payload` calls
 * `canonical`, where `append` walks the value recursively and hands strings, doubles, arrays and
 * objects to their helpers, which add to one shared output string; `bytes` then digests the
 * result. The form is passed down the whole way, because the two forms differ in escapes, number
 * notation and key order. `legacy_payload` needs no Json value and works on the text of the file
 * itself.
 */
#include "deck_archive/hash.h"

#include <sodium.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

namespace deck_archive::hash {

namespace {

// `out` already holds the text before this string, so the search for separators begins at `start`.
void append_string(std::string& out, std::string_view text, Form form) {
    const std::size_t start = out.size();
    append_json_string(out, text);
    if (form == Form::Previous) return;
    // U+2028 and U+2029 end a line in old JavaScript.
    for (const auto& [raw, escaped] : {std::pair("\u2028", "\\u2028"), std::pair("\u2029", "\\u2029")}) {
        // Both separators take three bytes in UTF-8. The escape put in is plain ASCII and can't
        // match again, so the search may go on from the same place.
        for (std::size_t at = out.find(raw, start); at != std::string::npos; at = out.find(raw, at)) {
            out.replace(at, 3, escaped);
        }
    }
}

void append_double(std::string& out, double value, Form form) {
    // Zero goes first because `value < 0` below is false for -0 and would lose its sign.
    if (value == 0) {
        out += std::signbit(value) && form == Form::Current ? "-0" : "0";
        return;
    }
    // The shortest digits, "d.ddde±xx", taken apart and set anew.
    std::array<char, 32> buffer;
    // The shortest form of a double has at most 17 digits, a point and an exponent such as
    // "e-308", 23 characters in all, so the buffer can't overflow.
    const char* end =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), std::abs(value), std::chars_format::scientific).ptr;
    const std::string_view text(buffer.data(), end - buffer.data());
    const std::size_t mark = text.find('e');
    std::string digits(text.substr(0, mark));
    std::erase(digits, '.');
    // 1234.5 arrives as "1.2345e+03" and leaves digits "12345", count 5 and exponent 3.
    const auto count = static_cast<int>(digits.size());
    int exponent = 0;
    const std::size_t first_digit = mark + 2;  // past the sign, which from_chars takes only as a minus
    std::from_chars(text.data() + first_digit, end, exponent);
    if (text[mark + 1] == '-') exponent = -exponent;

    if (value < 0) out += '-';
    // The forms change to exponent notation at different sizes: 1e17 is "1.0e+17" in the current
    // form and "100000000000000000" in the previous one, which turns to "1e+21" only at that size.
    const bool positional = form == Form::Current ? exponent >= -4 && exponent <= 16 : exponent >= -6 && exponent <= 20;
    if (!positional) {
        out += digits[0];
        if (count > 1) {
            out += '.';
            out += digits.substr(1);
        } else if (form == Form::Current) {
            out += ".0";
        }
        out += exponent < 0 ? "e-" : "e+";
        out += std::to_string(std::abs(exponent));
    } else if (exponent < 0) {
        // 0.05 has digits "5" and exponent -2, so one zero goes between the point and the digits.
        out += "0." + std::string(-exponent - 1, '0') + digits;
    } else if (count <= exponent + 1) {
        // A whole number gets no ".0": 1200 has digits "12" and exponent 3, so two zeros are
        // added.
        out += digits + std::string(exponent + 1 - count, '0');
    } else {
        out += digits.substr(0, exponent + 1) + '.' + digits.substr(exponent + 1);
    }
}

// UTF-8 sorts by code point; UTF-16 code units put the surrogates before U+E000 to U+FFFF.
bool utf16_less(std::string_view left, std::string_view right) {
    const auto [a, b] = std::ranges::mismatch(left, right);
    // When one text begins with the other, the shorter comes first. Equal texts answer false, as a
    // sort needs.
    if (a == left.end() || b == right.end()) return a == left.end() && b != right.end();
    const auto x = static_cast<unsigned char>(*a);
    const auto y = static_cast<unsigned char>(*b);
    // The first difference of two valid texts stands in a lead byte when either is above U+FFFF and the other isn't.
    if ((x >= 0xF0) != (y >= 0xF0)) {
        // Lead bytes 0xEE and 0xEF stand for U+E000 to U+FFFF, which UTF-16 puts after the
        // surrogates. U+FF5E (EF BD 9E) is below U+1F600 (F0 9F 98 80) by bytes, yet 0xD83D is
        // below 0xFF5E, so the order turns round. Lower lead bytes keep their byte order.
        const unsigned char other = x >= 0xF0 ? y : x;
        if (other >= 0xEE) return x >= 0xF0;
    }
    return x < y;
}

// Declared ahead, since arrays and objects call it for the values inside them.
void append(std::string& out, const Json& value, Form form);

void append_array(std::string& out, const auto& elements, Form form) {
    out += '[';
    bool first = true;
    for (const auto& element : elements) {
        if (!first) out += ',';
        first = false;
        // The elements are Json values of a real array, or pointers when `array_shaped` has picked
        // them from an object.
        if constexpr (std::is_pointer_v<std::decay_t<decltype(element)>>) {
            append(out, *element, form);
        } else {
            append(out, element, form);
        }
    }
    out += ']';
}

// The values of an object whose keys are exactly 0, 1, … n-1, in that order.
std::optional<std::vector<const Json*>> array_shaped(const Json::Object& members) {
    // With n members, finding the n names "0" to n-1 leaves no room for another key. The lookup by
    // number also gives the right order where text order would put "10" before "2".
    std::vector<const Json*> elements;
    for (std::size_t i = 0; i < members.size(); ++i) {
        const auto member = members.find(std::to_string(i));
        if (member == members.end()) return std::nullopt;
        elements.push_back(&member->second);
    }
    return elements;
}

// The value of a key that the previous form sorts by number: "0" to "4294967294" in plain notation.
std::optional<std::uint32_t> index_key(std::string_view key) {
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(key.data(), key.data() + key.size(), value);
    if (error != std::errc() || end != key.data() + key.size() || value == 4'294'967'295u) return std::nullopt;
    // "007" parses as 7 but isn't plain notation, so it counts as an ordinary text key.
    if (key != std::to_string(value)) return std::nullopt;
    return value;
}

void append_object(std::string& out, const Json::Object& members, Form form) {
    if (form == Form::Current) {
        // {"0":a,"1":b} gets the same text as [a,b]. An empty object passes too and becomes "[]".
        if (const auto elements = array_shaped(members)) return append_array(out, *elements, form);
    }
    std::vector<const Json::Object::value_type*> ordered;
    for (const auto& member : members) ordered.push_back(&member);
    if (form == Form::Previous) {
        std::ranges::sort(ordered, [](const auto* left, const auto* right) {
            const auto left_index = index_key(left->first);
            const auto right_index = index_key(right->first);
            // Index keys come first, by value, and the rest follow in UTF-16 order: "b", "10",
            // "a", "2" become "2", "10", "a", "b".
            if (left_index && right_index) return *left_index < *right_index;
            if (left_index || right_index) return left_index.has_value();
            return utf16_less(left->first, right->first);
        });
    }
    out += '{';
    for (const auto* member : ordered) {
        if (member != ordered.front()) out += ',';
        append_string(out, member->first, form);
        out += ':';
        append(out, member->second, form);
    }
    out += '}';
}

void append(std::string& out, const Json& value, Form form) {
    if (const std::string* text = value.string()) {
        append_string(out, *text, form);
    } else if (value.is_double()) {
        append_double(out, *value.number(), form);
    } else if (const Json::Array* items = value.items()) {
        append_array(out, *items, form);
    } else if (const Json::Object* members = value.members()) {
        append_object(out, *members, form);
    } else {
        // What is none of the kinds above is written by `dump`, alike in both forms.
        out += value.dump();
    }
}

}  // namespace

std::string bytes(std::string_view data) {
    std::array<unsigned char, crypto_hash_sha256_BYTES> digest;
    crypto_hash_sha256(digest.data(), reinterpret_cast<const unsigned char*>(data.data()), data.size());
    std::string text = "sha256:";
    for (const unsigned char byte : digest) {
        // The high half of the byte comes first: 0xA7 gives "a7".
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::string canonical(const Json& value, Form form) {
    std::string text;
    append(text, value, form);
    return text;
}

std::string payload(const Json& value, Form form) { return bytes(canonical(value, form)); }

std::string legacy_payload(std::string_view text) {
    std::string stripped;
    stripped.reserve(text.size());
    bool in_string = false;
    bool escaped = false;
    for (const char c : text) {
        // White space inside a string is content and stays: {"a b": 1} becomes {"a b":1}.
        if (!in_string && (c == ' ' || c == '\t' || c == '\n' || c == '\r')) continue;
        stripped += c;
        // The character after a backslash is taken as it is, so an escaped quote doesn't end the
        // string, and the second of two backslashes doesn't escape the quote that follows.
        if (escaped) {
            escaped = false;
        } else if (c == '"') {
            in_string = !in_string;
        } else {
            escaped = c == '\\' && in_string;
        }
    }
    return bytes(stripped);
}

}  // namespace deck_archive::hash
