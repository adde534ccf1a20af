/*
 * Reads parsed JSON into typed values and words the errors for a value that doesn't fit. The read
 * overloads check the kind of a scalar and then assign it. read_fields applies a record's table of
 * fields to an array by position or to an object by key, and each field's own reader stores the
 * value. For a tagged command, find_variant turns the tag into a place in the list of names, and
 * the caller then runs that entry's reader.
 */
#include "base/decode.h"

#include <algorithm>

namespace decode {

namespace {

template <typename T>
Result<void> read_integer(const Json& value, T& out, std::string_view expected) {
    if (!value.is_integer()) return wrong_type(value, expected);
    // A whole number may have only one of these two forms: -1 has no unsigned one, and 2^63 has no
    // signed one. So 2^63 reaches a uint64_t through `positive`, while 300 fits a uint8_t in
    // neither form and ends as an invalid value.
    const std::optional<std::int64_t> whole = value.integer();
    const std::optional<std::uint64_t> positive = value.unsigned_integer();
    if (whole && std::in_range<T>(*whole)) {
        out = static_cast<T>(*whole);
    } else if (positive && std::in_range<T>(*positive)) {
        out = static_cast<T>(*positive);
    } else {
        return std::unexpected("invalid value: " + found(value) + ", expected " + std::string(expected));
    }
    return {};
}

std::string elements(std::size_t count) { return std::to_string(count) + (count == 1 ? " element" : " elements"); }

}  // namespace

std::string found(const Json& value) {
    if (value.is_null()) return "null";
    if (value.is_bool()) return "boolean `" + value.dump() + "`";
    if (value.is_integer()) return "integer `" + value.dump() + "`";
    if (value.is_double()) return "floating point `" + value.dump() + "`";
    // dump() quotes and escapes the string, so a line break in it can't split the error text.
    if (value.is_string()) return "string " + value.dump();
    return value.is_array() ? "sequence" : "map";
}

std::unexpected<std::string> wrong_type(const Json& value, std::string_view expected) {
    return std::unexpected("invalid type: " + found(value) + ", expected " + std::string(expected));
}

Result<void> read(const Json& value, std::string& out) {
    if (!value.is_string()) return wrong_type(value, "a string");
    out = *value.string();
    return {};
}

Result<void> read(const Json& value, bool& out) {
    if (!value.is_bool()) return wrong_type(value, "a boolean");
    out = *value.boolean();
    return {};
}

Result<void> read(const Json& value, std::int64_t& out) { return read_integer(value, out, "i64"); }
Result<void> read(const Json& value, std::uint64_t& out) { return read_integer(value, out, "u64"); }
Result<void> read(const Json& value, std::uint32_t& out) { return read_integer(value, out, "u32"); }
Result<void> read(const Json& value, std::uint8_t& out) { return read_integer(value, out, "u8"); }

Result<void> read(const Json& value, Json& out) {
    out = value;
    return {};
}

Result<void> detail::read_fields(const Json& value, std::size_t skipped, std::string_view shape,
                                 std::span<const FieldView> fields) {
    if (const Json::Array* items = value.items()) {
        // Clamped, since the unsigned subtraction would wrap if the array were shorter than the
        // skipped part.
        const std::size_t given = items->size() - std::min(skipped, items->size());
        if (given > fields.size()) {
            return std::unexpected("invalid length " + std::to_string(given) + ", expected " + elements(fields.size()) +
                                   " in sequence");
        }
        // With three fields and two values given, the third field keeps its initial value if it is
        // AllowedAtEnd; otherwise, even as Allowed, it is an error.
        for (std::size_t i = 0; i < fields.size(); ++i) {
            if (i < given) {
                TRY(fields[i].read((*items)[skipped + i]));
            } else if (fields[i].absent != Absent::AllowedAtEnd) {
                return std::unexpected("invalid length " + std::to_string(given) + ", expected " + std::string(shape) +
                                       " with " + elements(fields.size()));
            }
        }
        return {};
    }
    const Json::Object* members = value.members();
    if (!members) return wrong_type(value, shape);
    // A wrong value anywhere is told before a missing field.
    for (const auto& [key, member] : *members) {
        const auto field = std::ranges::find(fields, key, &FieldView::name);
        if (field != fields.end()) TRY(field->read(member));
    }
    // Runs in table order, so of several missing fields the first one in the table is named.
    for (const FieldView& field : fields) {
        if (field.absent == Absent::Refused && !members->contains(field.name)) {
            return std::unexpected("missing field `" + std::string(field.name) + "`");
        }
    }
    return {};
}

Result<std::size_t> detail::find_variant(const Json& value, std::span<const std::string_view> names, TagIndex index,
                                         const Expected& expected) {
    const Json* tag = nullptr;
    if (const Json::Array* items = value.items()) {
        if (!items->empty()) tag = &items->front();
    } else if (value.is_object()) {
        tag = value.find("type");
    } else {
        return wrong_type(value, expected.value);
    }
    // An empty array ends here too, with the same error as an object without the key.
    if (!tag) return std::unexpected("missing field `type`");

    if (const std::string* name = tag->string()) {
        const auto at = std::ranges::find(names, *name);
        if (at != names.end()) return static_cast<std::size_t>(at - names.begin());
        std::string message = "unknown variant `" + *name + "`, expected one of ";
        for (std::size_t i = 0; i < names.size(); ++i) {
            message += (i ? ", `" : "`") + std::string(names[i]) + "`";
        }
        return std::unexpected(message);
    }
    // With three names, index 2 picks the last one and 3 is refused here. A negative number has no
    // unsigned form and so falls through to the wrong type error.
    if (index == TagIndex::Accepted && tag->unsigned_integer()) {
        if (*tag->unsigned_integer() < names.size()) return static_cast<std::size_t>(*tag->unsigned_integer());
        return std::unexpected("invalid value: " + found(*tag) + ", expected variant index 0 <= i < " +
                               std::to_string(names.size()));
    }
    return wrong_type(*tag, expected.tag);
}

}  // namespace decode
