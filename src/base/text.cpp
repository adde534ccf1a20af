/*
 * Works on UTF-8 text by byte position. Trimming and collapsing decode one character at a time and
 * ask whether it is white; counting and cutting only tell continuation bytes from the rest, and
 * lowering goes through ICU's UTF-16 string. The views returned point into the caller's buffer,
 * which must outlive them.
 */
#include "base/text.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include <algorithm>

namespace text {

namespace {

// Decodes the character at `position` and moves past it.
bool next_is_white(std::string_view text, std::size_t& position) {
    auto next = static_cast<std::int32_t>(position);
    const auto size = static_cast<std::int32_t>(text.size());
    UChar32 character;
    U8_NEXT(text.data(), next, size, character);
    position = next;
    // An ill-formed sequence decodes to a negative value and counts as not white.
    return character >= 0 && u_isUWhiteSpace(character);
}

}  // namespace

std::string_view trimmed(std::string_view text) {
    // For "  ab " the first word character sets begin to 2 and the last sets end to 4.
    std::size_t begin = text.size();
    std::size_t end = 0;
    for (std::size_t position = 0; position < text.size();) {
        const std::size_t start = position;
        if (next_is_white(text, position)) continue;
        begin = std::min(begin, start);
        end = position;
    }
    return end == 0 ? std::string_view() : text.substr(begin, end - begin);
}

std::size_t length(std::string_view text) {
    return std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; });
}

std::string_view start(std::string_view text, std::size_t characters) {
    std::size_t end = 0;
    for (std::size_t passed = 0; end < text.size(); ++end) {
        const bool begins_character = (text[end] & 0xC0) != 0x80;
        // Breaks at the lead byte after the last wanted character, so no character is cut in half.
        if (begins_character && passed++ == characters) break;
    }
    return text.substr(0, end);
}

std::string collapsed(std::string_view text) {
    std::string words;
    bool between = false;
    for (std::size_t position = 0; position < text.size();) {
        const std::size_t start = position;
        if (next_is_white(text, position)) {
            // The space waits for the next word, so trailing white adds none.
            between = !words.empty();
            continue;
        }
        if (between) words += ' ';
        between = false;
        words += text.substr(start, position - start);
    }
    return words;
}

std::string lower(std::string_view text) {
    std::string result;
    icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())})
        .toLower(icu::Locale::getRoot())
        .toUTF8String(result);
    return result;
}

}  // namespace text
