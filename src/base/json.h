#pragma once

#include <cstdint>
#include <expected>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// The one JSON value of the native half. Hashes, stored receipts and conflict checks depend on its exact rules:
// - 1 and 1.0 are different values; "-0" is a double; whole numbers are exact from -2^63 to 2^64-1, larger ones double;
// - object keys are kept and written in byte order; of repeated keys the last one holds;
// - dump() writes no white space, escapes only what JSON demands, and writes the shortest double that reads back.
class Json {
public:
    using Array = std::vector<Json>;
    using Object = std::map<std::string, Json, std::less<>>;

    Json() = default;
    Json(std::nullptr_t) {}
    Json(bool value) : value_(value) {}
    Json(int value) : value_(std::int64_t{value}) {}
    Json(unsigned value) : value_(std::int64_t{value}) {}
    Json(long value) : value_(std::int64_t{value}) {}
    Json(long long value) : value_(std::int64_t{value}) {}
    Json(unsigned long value) { set_unsigned(value); }
    Json(unsigned long long value) { set_unsigned(value); }
    Json(double value) : value_(value) {}
    Json(std::string value) : value_(std::move(value)) {}
    Json(std::string_view value) : value_(std::string(value)) {}
    Json(const char* value) : value_(std::string(value)) {}
    Json(Array value) : value_(std::move(value)) {}
    Json(Object value) : value_(std::move(value)) {}
    // Json{{"id", id}, {"revision", 3}} is an object. For a list write Json::array({...}).
    struct Member;
    Json(std::initializer_list<Member> members);
    template <typename T>
    Json(const std::optional<T>& value) {
        if (value) *this = Json(*value);
    }
    template <typename T>
    Json(const T*) = delete;  // a stray pointer must not turn into `true`

    static Json array(Array values = {}) { return Json(std::move(values)); }
    static Json object() { return Json(Object{}); }

    // A part that is only passed on: its text is written as it stands, and nobody can look inside. It must be JSON.
    static Json verbatim(std::string text) {
        Json value;
        value.value_ = Verbatim{std::move(text)};
        return value;
    }

    enum class RepeatedKeys { KeepLast, Refuse };
    struct ParseError {
        std::string message;
        std::size_t offset = 0;
    };
    static constexpr int max_depth = 128;
    [[nodiscard]] static std::expected<Json, ParseError> parse(std::string_view text,
                                                               RepeatedKeys repeated = RepeatedKeys::KeepLast);
    [[nodiscard]] std::string dump() const;

    bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
    bool is_bool() const { return std::holds_alternative<bool>(value_); }
    bool is_string() const { return std::holds_alternative<std::string>(value_); }
    bool is_array() const { return std::holds_alternative<Array>(value_); }
    bool is_object() const { return std::holds_alternative<Object>(value_); }
    bool is_double() const { return std::holds_alternative<double>(value_); }
    bool is_integer() const {
        return std::holds_alternative<std::int64_t>(value_) || std::holds_alternative<std::uint64_t>(value_);
    }
    bool is_number() const { return is_integer() || is_double(); }

    // Typed looks inside: none (or null) when the value is of another type. They never convert between types,
    // except number(), which reads every number as a double.
    std::optional<bool> boolean() const;
    std::optional<std::int64_t> integer() const;
    std::optional<std::uint64_t> unsigned_integer() const;
    std::optional<double> number() const;
    const std::string* string() const { return std::get_if<std::string>(&value_); }
    const Array* items() const { return std::get_if<Array>(&value_); }
    Array* items() { return std::get_if<Array>(&value_); }
    const Object* members() const { return std::get_if<Object>(&value_); }
    Object* members() { return std::get_if<Object>(&value_); }
    // The text, or "" when the value is no string.
    std::string_view text() const;
    std::optional<std::string> optional_text() const { return string() ? std::optional(*string()) : std::nullopt; }

    // Member of an object; null when this is no object or has no such key.
    const Json& operator[](std::string_view key) const;
    const Json* find(std::string_view key) const;
    bool contains(std::string_view key) const { return find(key) != nullptr; }
    // Sets a member; a value that is no object becomes an empty one first.
    Json& set(std::string_view key, Json value);
    void erase(std::string_view key);
    // Appends to a list; a value that is no list becomes an empty one first.
    void push_back(Json value);

    // Exact: 1 != 1.0. Where a number has passed through the page, compare with same_value().
    friend bool operator==(const Json&, const Json&) = default;

private:
    struct Verbatim {
        std::string text;
        friend bool operator==(const Verbatim&, const Verbatim&) = default;
    };
    void set_unsigned(std::uint64_t value);
    void write(std::string& out) const;

    std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, Array, Object, Verbatim>
        value_;
};

struct Json::Member {
    std::string key;
    mutable Json value;  // moved out of the list, which would else be copied with all it holds
};

inline Json::Json(std::initializer_list<Member> members) {
    Object object;
    for (const Member& member : members) object.insert_or_assign(member.key, std::move(member.value));
    value_ = std::move(object);
}

// The text for people to read: one member on each line, two spaces for each level.
std::string indented(const Json& value);

// Equality that takes 3 and 3.0 for the same number, at any depth.
bool same_value(const Json& left, const Json& right);

// The shortest text that reads back as the same double: "1.0", "0.00001", "1e-6", "1e16"; not finite: "null".
std::string double_text(double value);
// Appends the text as a JSON string with its quotes.
void append_json_string(std::string& out, std::string_view text);

// Writes an object whose keys keep the order given here. Some stored records are hashed in declaration order.
class JsonRecord {
public:
    JsonRecord& add(std::string_view key, const Json& value) { return add_raw(key, value.dump()); }
    JsonRecord& add_raw(std::string_view key, std::string_view json);
    // Ends the record.
    std::string text() { return std::move(text_ += '}'); }

private:
    std::string text_ = "{";
};
