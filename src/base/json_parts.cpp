#include "base/json_parts.h"

namespace {

bool is_space(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }

// Behind the string's closing quote; the text begins with the opening one.
std::size_t string_end(std::string_view text) {
    std::size_t at = 1;
    while (true) {
        const std::size_t quote = text.find('"', at);
        if (quote == std::string_view::npos) return text.size();
        std::size_t first = quote;  // of the backslashes before the quote, which an odd number escapes
        while (first > at && text[first - 1] == '\\') --first;
        at = quote + 1;
        if ((quote - first) % 2 == 0) return at;
    }
}

std::size_t value_end(std::string_view text) {
    std::size_t at = 0;
    int depth = 0;
    while (at < text.size()) {
        const char c = text[at];
        if (c == '"') {
            at += string_end(text.substr(at));
        } else if (c == '{' || c == '[') {
            ++depth;
            ++at;
            continue;
        } else if (c == '}' || c == ']') {
            if (depth == 0) return at;  // the end of what holds a number or a name
            --depth;
            ++at;
        } else if (depth == 0 && (c == ',' || is_space(c))) {
            return at;
        } else {
            ++at;
            continue;
        }
        if (depth == 0) return at;
    }
    return at;
}

}  // namespace

JsonParts::JsonParts(std::string_view whole) : rest_(whole) {
    skip_space();
    members_ = rest_.starts_with('{');
    if (!members_ && !rest_.starts_with('[')) rest_ = {};
}

void JsonParts::skip_space() {
    while (!rest_.empty() && is_space(rest_.front())) rest_.remove_prefix(1);
}

void JsonParts::take(std::size_t length, std::string_view& part) {
    part = rest_.substr(0, length);
    rest_.remove_prefix(part.size());
    skip_space();
}

bool JsonParts::next() {
    // Before a part stands the opening bracket or a comma, behind the last one the closing bracket.
    if (rest_.empty() || rest_.front() == '}' || rest_.front() == ']') return false;
    rest_.remove_prefix(1);
    skip_space();
    if (members_) {
        if (!rest_.starts_with('"')) return false;
        take(string_end(rest_), key_);
        key_ = key_.substr(1, key_.size() - 2);
        if (!rest_.empty()) rest_.remove_prefix(1);  // the colon
        skip_space();
    }
    take(value_end(rest_), value_);
    return !value_.empty();
}
