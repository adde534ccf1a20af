/*
 * Parses JSON text into a tree of values, looks up and changes its parts, and writes it back
 * compact or indented. RapidJSON's events drive Builder, which keeps a stack of open containers
 * and puts each new value into the innermost one. Reading a value as the wrong type gives an empty
 * result, whereas set and push_back replace a value of another type with a fresh container. Both
 * written forms share the same text for strings and numbers.
 */
#include "base/json.h"

#include <locale.h>

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

#define RAPIDJSON_HAS_STDSTRING 1
#include <rapidjson/error/en.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>

namespace {

// Builds the value from the parser's events. Numbers arrive as their raw text, so nothing is rounded on the way.
class Builder {
public:
    explicit Builder(Json::RepeatedKeys repeated) : repeated_(repeated) {}

    bool Null() { return place(Json()); }
    bool Bool(bool value) { return place(Json(value)); }
    // The parser's handler interface asks for these five, but with numbers passed as strings it
    // calls RawNumber instead.
    bool Int(int) { return false; }
    bool Uint(unsigned) { return false; }
    bool Int64(std::int64_t) { return false; }
    bool Uint64(std::uint64_t) { return false; }
    bool Double(double) { return false; }
    bool RawNumber(const char* text, rapidjson::SizeType length, bool) {
        const char* end = text + length;
        const std::string_view digits(text, length);
        // An integer can't hold a negative zero, so "-0" is read as a double and written back as
        // "-0.0".
        if (digits != "-0" && digits.find_first_of(".eE") == std::string_view::npos) {
            // Signed comes first, then unsigned, then double: 9223372036854775807 stays signed,
            // 9223372036854775808 becomes unsigned, and 18446744073709551616 falls through to a
            // double.
            std::int64_t whole = 0;
            if (std::from_chars(text, end, whole).ec == std::errc{}) return place(Json(whole));
            std::uint64_t large = 0;
            if (digits.front() != '-' && std::from_chars(text, end, large).ec == std::errc{}) return place(Json(large));
        }
        double value = 0;
        const auto read = std::from_chars(text, end, value);
        if (read.ec == std::errc::result_out_of_range) {
            // Too small reads as zero; too large has no value at all. The user's locale may write decimals with a
            // comma.
            static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
            // from_chars reports both extremes with the same code, but strtod_l tells them apart:
            // 1e400 gives infinity and is refused, 1e-400 gives zero. The copy supplies the
            // terminating null.
            value = strtod_l(std::string(digits).c_str(), nullptr, plain);
            if (!std::isfinite(value)) return fail("number out of range");
        }
        return place(Json(value));
    }
    bool String(const char* text, rapidjson::SizeType length, bool) { return place(Json(std::string(text, length))); }
    bool Key(const char* text, rapidjson::SizeType length, bool) {
        key_.assign(text, length);
        // Without this check, a repeated key passes and put() lets the last value win.
        if (repeated_ == Json::RepeatedKeys::Refuse && open_.back()->contains(key_)) return fail("repeated key");
        return true;
    }
    bool StartObject() { return open(Json::object()); }
    bool EndObject(rapidjson::SizeType) { return close(); }
    bool StartArray() { return open(Json::array()); }
    bool EndArray(rapidjson::SizeType) { return close(); }

    Json take() { return std::move(root_); }
    const char* problem() const { return problem_; }

private:
    // Returning false stops the parser; parse() then reports this text in place of RapidJSON's
    // general one.
    bool fail(const char* problem) {
        problem_ = problem;
        return false;
    }
    // Returns the place where the value now lives, so that open() can keep a pointer to a
    // container that is still to be filled.
    Json* put(Json value) {
        if (open_.empty()) {
            root_ = std::move(value);
            return &root_;
        }
        if (auto* items = open_.back()->items()) return &items->emplace_back(std::move(value));
        return &(open_.back()->members()->insert_or_assign(key_, std::move(value)).first->second);
    }
    bool place(Json value) {
        put(std::move(value));
        return true;
    }
    bool open(Json value) {
        // Counts the containers already open, so max_depth of them may nest and one more is
        // refused. This also bounds the recursion of write(), indent() and same_value() on parsed
        // values.
        if (open_.size() >= std::size_t{Json::max_depth}) return fail("nested too deeply");
        open_.push_back(put(std::move(value)));
        return true;
    }
    bool close() {
        open_.pop_back();
        return true;
    }

    Json::RepeatedKeys repeated_;
    Json root_;
    std::vector<Json*> open_;  // stays valid: a parent's list grows only while none of its items is open
    // One key is enough: a nested object is put in place under its key before its own keys
    // overwrite this.
    std::string key_;
    const char* problem_ = nullptr;
};

template <typename Integer>
void append_integer(std::string& out, Integer value) {
    // The longest 64-bit integers take 20 characters, sign included, so the conversion always
    // fits.
    char buffer[24];
    out.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

const Json null_value;

}  // namespace

std::expected<Json, Json::ParseError> Json::parse(std::string_view text, RepeatedKeys repeated) {
    // Iterative parsing keeps deep input off the call stack, numbers arrive as raw text for
    // RawNumber, and invalid UTF-8 is an error.
    constexpr unsigned flags =
        rapidjson::kParseIterativeFlag | rapidjson::kParseNumbersAsStringsFlag | rapidjson::kParseValidateEncodingFlag;
    Builder builder(repeated);
    rapidjson::Reader reader;
    // An empty view may hold a null pointer, which the stream must not get.
    rapidjson::MemoryStream memory(text.data() ? text.data() : "", text.size());
    // This wrapper also steps over a UTF-8 byte order mark at the start.
    rapidjson::EncodedInputStream<rapidjson::UTF8<>, rapidjson::MemoryStream> stream(memory);
    const auto result = reader.Parse<flags>(stream, builder);
    if (result.IsError()) {
        const char* message = builder.problem() ? builder.problem() : rapidjson::GetParseError_En(result.Code());
        return std::unexpected(ParseError{message, result.Offset()});
    }
    return builder.take();
}

std::string Json::dump() const {
    std::string out;
    write(out);
    return out;
}

void Json::write(std::string& out) const {
    if (const auto* text = std::get_if<std::string>(&value_)) {
        append_json_string(out, *text);
    } else if (const auto* whole = std::get_if<std::int64_t>(&value_)) {
        append_integer(out, *whole);
    } else if (const auto* members = std::get_if<Object>(&value_)) {
        out += '{';
        bool first = true;
        for (const auto& [key, member] : *members) {
            if (!first) out += ',';
            first = false;
            append_json_string(out, key);
            out += ':';
            member.write(out);
        }
        out += '}';
    } else if (const auto* items = std::get_if<Array>(&value_)) {
        out += '[';
        bool first = true;
        for (const Json& item : *items) {
            if (!first) out += ',';
            first = false;
            item.write(out);
        }
        out += ']';
    } else if (const auto* flag = std::get_if<bool>(&value_)) {
        out += *flag ? "true" : "false";
    } else if (const auto* real = std::get_if<double>(&value_)) {
        out += double_text(*real);
    } else if (const auto* large = std::get_if<std::uint64_t>(&value_)) {
        append_integer(out, *large);
    } else if (const auto* verbatim = std::get_if<Verbatim>(&value_)) {
        // Goes out as it stands, so it has to be valid JSON already.
        out += verbatim->text;
    } else {
        out += "null";
    }
}

std::optional<bool> Json::boolean() const {
    if (const auto* value = std::get_if<bool>(&value_)) return *value;
    return {};
}

std::optional<std::int64_t> Json::integer() const {
    if (const auto* value = std::get_if<std::int64_t>(&value_)) return *value;
    return {};
}

std::optional<std::uint64_t> Json::unsigned_integer() const {
    if (const auto* value = std::get_if<std::uint64_t>(&value_)) return *value;
    // Values up to INT64_MAX are normally stored signed, so a stored 5 answers here as well as in
    // integer().
    if (const auto* value = std::get_if<std::int64_t>(&value_); value && *value >= 0) {
        return static_cast<std::uint64_t>(*value);
    }
    return {};
}

std::optional<double> Json::number() const {
    if (const auto* value = std::get_if<double>(&value_)) return *value;
    if (const auto* value = std::get_if<std::int64_t>(&value_)) return static_cast<double>(*value);
    // Integers beyond 2^53 may be rounded here.
    if (const auto* value = std::get_if<std::uint64_t>(&value_)) return static_cast<double>(*value);
    return {};
}

std::string_view Json::text() const {
    const auto* value = string();
    // A value that isn't a string looks the same as an empty string. The view points into this
    // value and lasts no longer than its string.
    return value ? std::string_view(*value) : std::string_view();
}

const Json* Json::find(std::string_view key) const {
    const auto* object = members();
    if (!object) return nullptr;
    const auto found = object->find(key);
    return found == object->end() ? nullptr : &found->second;
}

const Json& Json::operator[](std::string_view key) const {
    const auto* found = find(key);
    // The shared null lets lookups be chained: value["a"]["b"] is null even when "a" is absent.
    return found ? *found : null_value;
}

Json& Json::set(std::string_view key, Json value) {
    // Whatever a value of another type held is lost.
    if (!is_object()) value_ = Object{};
    return members()->insert_or_assign(std::string(key), std::move(value)).first->second;
}

void Json::erase(std::string_view key) {
    auto* object = members();
    if (!object) return;
    if (const auto found = object->find(key); found != object->end()) object->erase(found);
}

void Json::push_back(Json value) {
    if (!is_array()) value_ = Array{};
    items()->push_back(std::move(value));
}

void Json::set_unsigned(std::uint64_t value) {
    // Keeps to the parser's choice of type, so that equal numbers are stored alike and compare
    // equal.
    if (value <= static_cast<std::uint64_t>(INT64_MAX)) {
        value_ = static_cast<std::int64_t>(value);
    } else {
        value_ = value;
    }
}

// Writes the value at the current position, without a leading or final line break. `depth` is the
// level of the closing bracket, and the contents stand one level deeper, at two spaces a level.
static void indent(std::string& out, const Json& value, std::size_t depth) {
    const auto line = [&](std::size_t level) {
        out += '\n';
        out.append(level * 2, ' ');
    };
    const char* separator = "";
    const auto next = [&] {
        // Yields nothing before the first entry and a comma before each later one.
        out += std::exchange(separator, ",");
        line(depth + 1);
    };
    if (value.is_object() && !value.members()->empty()) {
        out += '{';
        for (const auto& [key, member] : *value.members()) {
            next();
            append_json_string(out, key);
            out += ": ";
            indent(out, member, depth + 1);
        }
        line(depth);
        out += '}';
    } else if (value.is_array() && !value.items()->empty()) {
        out += '[';
        for (const Json& item : *value.items()) {
            next();
            indent(out, item, depth + 1);
        }
        line(depth);
        out += ']';
    } else {
        // Empty containers come here too and stay on one line as {} or [].
        out += value.dump();
    }
}

std::string indented(const Json& value) {
    std::string out;
    indent(out, value, 0);
    return out;
}

bool same_value(const Json& left, const Json& right) {
    if (left.is_number() && right.is_number()) {
        // Integers are compared exactly, because as doubles 9007199254740992 and 9007199254740993
        // would be equal. Mixed kinds go by their double value, so 1 equals 1.0.
        if (left.is_integer() && right.is_integer()) return left == right;
        return left.number() == right.number();
    }
    if (left.is_array() && right.is_array()) {
        const auto &a = *left.items(), &b = *right.items();
        if (a.size() != b.size()) return false;
        for (std::size_t i = 0; i < a.size(); ++i) {
            if (!same_value(a[i], b[i])) return false;
        }
        return true;
    }
    if (left.is_object() && right.is_object()) {
        const auto &a = *left.members(), &b = *right.members();
        if (a.size() != b.size()) return false;
        // Members are paired by place, which relies on equal sets of keys being iterated in the
        // same order.
        for (auto i = a.begin(), j = b.begin(); i != a.end(); ++i, ++j) {
            if (i->first != j->first || !same_value(i->second, j->second)) return false;
        }
        return true;
    }
    return left == right;
}

std::string double_text(double value) {
    if (!std::isfinite(value)) return "null";
    char buffer[32];
    // Without a precision, to_chars gives the fewest digits that read back as the same double. The
    // code below only moves the decimal point: 1500 arrives as 1.5e+03 and leaves as 1500.0.
    const auto end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::scientific).ptr;
    std::string_view text(buffer, static_cast<std::size_t>(end - buffer));
    std::string out;
    if (text.front() == '-') {
        out += '-';
        text.remove_prefix(1);
    }
    if (value == 0) return out + "0.0";

    const auto mark = text.find('e');
    int exponent = 0;
    const char* first = text.data() + mark + 1;
    // from_chars accepts a minus but no plus.
    std::from_chars(*first == '+' ? first + 1 : first, text.data() + text.size(), exponent);
    std::string digits(1, text[0]);
    // The mark is at 1 when there is a single digit, as in 1e+16; otherwise the point at 1 is left
    // out.
    if (mark > 2) digits += text.substr(2, mark - 2);

    const int count = static_cast<int>(digits.size());
    const int point = exponent + 1;  // digits before the decimal point
    // For 1500 the digits are 15 and the point is 4, so two zeros are added. The final ".0" makes
    // the text read back as a double, not an integer.
    if (count <= point && point <= 16) {
        return out + digits + std::string(static_cast<std::size_t>(point - count), '0') + ".0";
    }
    if (0 < point && point <= 16)
        return out + digits.substr(0, static_cast<std::size_t>(point)) + "." +
               digits.substr(static_cast<std::size_t>(point));
    // 0.00012 has the digits 12 and the point at -3, which gives three zeros after "0.". At 1e-6
    // the point is -5, so the exponent form below is used.
    if (-5 < point && point <= 0) return out + "0." + std::string(static_cast<std::size_t>(-point), '0') + digits;
    out += digits[0];
    if (count > 1) out += "." + digits.substr(1);
    return out + "e" + std::to_string(exponent);
}

// Whether one of eight characters is a quote, a backslash or a control character.
static bool needs_escape(const char* eight) {
    constexpr std::uint64_t ones = ~std::uint64_t{0} / 255;
    std::uint64_t word = 0;
    std::memcpy(&word, eight, sizeof word);
    // Sets a byte's top bit if the byte is below the limit: 0x0a - 0x20 wraps to 0xea, while 0x61
    // - 0x20 stays 0x41. Masking with ~bytes drops bytes from 0x80 up. A borrow can wrongly mark a
    // neighbour, but only next to a real hit, so the answer for the whole word holds.
    const auto below = [](std::uint64_t bytes, std::uint64_t limit) { return (bytes - ones * limit) & ~bytes; };
    // The xor turns a matching character into zero, the one value below 1.
    return ((below(word, 0x20) | below(word ^ ones * '"', 1) | below(word ^ ones * '\\', 1)) & ones * 0x80) != 0;
}

void append_json_string(std::string& out, std::string_view text) {
    static constexpr char hex[] = "0123456789abcdef";
    out += '"';
    std::size_t plain = 0;  // where the run of characters that need no escape begins
    // The inner loop passes over eight plain characters at a time and leaves at least one, so
    // text[i] stays in range.
    for (std::size_t i = 0; i < text.size(); ++i) {
        while (text.size() - i > 8 && !needs_escape(text.data() + i)) i += 8;
        const char c = text[i];
        // The cast keeps UTF-8 bytes from 0x80 up from counting as negative and being escaped.
        if (static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\') continue;
        out += text.substr(plain, i - plain);
        plain = i + 1;
        switch (c) {
        case '"': out += "\\\""; break;
        case '\\': out += "\\\\"; break;
        case '\b': out += "\\b"; break;
        case '\f': out += "\\f"; break;
        case '\n': out += "\\n"; break;
        case '\r': out += "\\r"; break;
        case '\t': out += "\\t"; break;
        default:
            out += "\\u00";
            out += hex[c >> 4];
            out += hex[c & 15];
        }
    }
    out += text.substr(plain);
    out += '"';
}

JsonRecord& JsonRecord::add_raw(std::string_view key, std::string_view json) {
    // A text longer than its one opening character already has an entry, so a comma is due. `json`
    // is added unescaped and must be a complete value.
    if (text_.size() > 1) text_ += ',';
    append_json_string(text_, key);
    text_ += ':';
    text_ += json;
    return *this;
}
