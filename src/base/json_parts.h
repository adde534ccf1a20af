#pragma once

#include <array>
#include <string_view>

// Walks through the parts of an object or a list without reading them into values, for texts that are many and mostly
// passed on. The text must be JSON, as what the database has checked is; escapes stay as they are written.
class JsonParts {
public:
    explicit JsonParts(std::string_view whole);
    bool next();                                   // false: there is no further part
    std::string_view key() const { return key_; }  // empty in a list
    std::string_view value() const { return value_; }

private:
    void skip_space();
    void take(std::size_t length, std::string_view& part);

    std::string_view rest_;
    bool members_ = false;
    std::string_view key_;
    std::string_view value_;
};

// The values of some members of an object, as they are written there; "null" for a missing one.
template <std::size_t count>
std::array<std::string_view, count> written_members(std::string_view object, const std::string_view (&keys)[count]) {
    std::array<std::string_view, count> values;
    values.fill("null");
    for (JsonParts member(object); member.next();) {
        for (std::size_t i = 0; i < count; ++i) {
            if (member.key() == keys[i]) values[i] = member.value();
        }
    }
    return values;
}

// The text of a string that holds no escapes, as ids do.
inline std::string_view unquoted(std::string_view text) {
    return text.starts_with('"') ? text.substr(1, text.size() - 2) : std::string_view();
}
