#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// Reads the typed requests of the interface out of JSON. A request is written down once, as a table of its fields:
//
//     struct Stage { std::string id; std::int64_t after = 0; Page page; };
//     decode::record("struct variant Command::Stage",
//                    decode::field("id", &Stage::id), decode::field("after", &Stage::after), …)
//
// An object is read by key (unknown keys are skipped), an array by position. The error is one line of text.
namespace decode {

template <typename T>
using Result = std::expected<T, std::string>;

// The found value as error texts name it: "null", "integer `5`", "string \"x\"", "sequence", "map".
std::string found(const Json& value);
std::unexpected<std::string> wrong_type(const Json& value, std::string_view expected);

Result<void> read(const Json& value, std::string& out);
Result<void> read(const Json& value, bool& out);
Result<void> read(const Json& value, std::int64_t& out);
Result<void> read(const Json& value, std::uint64_t& out);
Result<void> read(const Json& value, std::uint32_t& out);
Result<void> read(const Json& value, std::uint8_t& out);
Result<void> read(const Json& value, Json& out);  // any value
template <typename T>
Result<void> read(const Json& value, std::optional<T>& out);
template <typename T>
Result<void> read(const Json& value, std::vector<T>& out);

// A type of its own reads itself: static Result<T> decode(const Json&).
template <typename T>
requires requires(const Json& value) { T::decode(value); }
Result<void> read(const Json& value, T& out) {
    TRY_LET(out, T::decode(value));
    return {};
}

template <typename T>
Result<void> read(const Json& value, std::optional<T>& out) {
    out.reset();
    return value.is_null() ? Result<void>{} : read(value, out.emplace());
}

template <typename T>
Result<void> read(const Json& value, std::vector<T>& out) {
    if (!value.is_array()) return wrong_type(value, "a sequence");
    out.clear();
    for (const Json& item : *value.items()) TRY(read(item, out.emplace_back()));
    return {};
}

template <typename T, std::size_t size>
Result<void> read(const Json& value, std::array<T, size>& out) {
    if (!value.is_array()) return wrong_type(value, "an array of length " + std::to_string(size));
    if (value.items()->size() != size) {
        return std::unexpected("invalid length " + std::to_string(value.items()->size()) +
                               ", expected an array of length " + std::to_string(size));
    }
    for (std::size_t i = 0; i < size; ++i) TRY(read((*value.items())[i], out[i]));
    return {};
}

enum class Absent {
    Refused,
    Allowed,       // in an object; an array must still hold a value, null for none
    AllowedAtEnd,  // also off the end of an array
};

template <typename Record>
struct Field {
    std::string_view name;
    Absent absent;
    std::function<Result<void>(Record&, const Json&)> read;
};

// An optional member may be absent; any other needs the key unless `absent` says that its initial value will do.
template <typename Record, typename T>
Field<Record> field(std::string_view name, T Record::*member, Absent absent = Absent::Refused) {
    return {name, absent, [member](Record& record, const Json& value) { return decode::read(value, record.*member); }};
}
template <typename Record, typename T>
Field<Record> field(std::string_view name, std::optional<T> Record::*member, Absent absent = Absent::Allowed) {
    return {name, absent, [member](Record& record, const Json& value) { return decode::read(value, record.*member); }};
}

namespace detail {
struct FieldView {
    std::string_view name;
    Absent absent;
    std::function<Result<void>(const Json&)> read;
};
Result<void> read_fields(const Json& value, std::size_t skipped, std::string_view shape,
                         std::span<const FieldView> fields);
}  // namespace detail

// `shape` names the record in errors: "struct Page", "struct variant Command::Card".
// `skipped` is the number of leading elements of the array form that aren't fields (the tag of a command).
template <typename Record>
struct RecordReader {
    std::string_view shape;
    std::vector<Field<Record>> fields;

    Result<Record> operator()(const Json& value, std::size_t skipped = 0) const {
        Record record{};
        std::vector<detail::FieldView> views;
        views.reserve(fields.size());
        for (const Field<Record>& field : fields) {
            views.push_back({field.name, field.absent, [&](const Json& json) { return field.read(record, json); }});
        }
        TRY(detail::read_fields(value, skipped, shape, views));
        return record;
    }
};

template <typename Record, typename... Rest>
RecordReader<Record> record(std::string_view shape, Field<Record> first, Rest... rest) {
    return {shape, {std::move(first), std::move(rest)...}};
}

// One command of a tagged family: {"type": name, …fields} or [name, fields…].
template <typename Command>
struct Variant {
    std::string_view name;
    std::function<Result<Command>(const Json&)> read;
};

template <typename Command, typename Record>
Variant<Command> variant(std::string_view name, RecordReader<Record> reader) {
    return {name, [reader = std::move(reader)](const Json& value) -> Result<Command> {
                TRY_LET(Record record, reader(value, 1));
                return Command{std::move(record)};
            }};
}
// A command without fields: whatever else its object holds is ignored.
template <typename Command, typename Record>
Variant<Command> variant(std::string_view name) {
    return {name, [](const Json& value) -> Result<Command> {
                if (value.is_array()) TRY(detail::read_fields(value, 1, "", {}));
                return Command{Record{}};
            }};
}

enum class TagIndex { Refused, Accepted };  // whether the tag may also be the command's place in the list

// How errors name a value and its tag when they are of another type.
struct Expected {
    std::string_view value = "a tagged command";
    std::string_view tag = "a command name";
};

namespace detail {
Result<std::size_t> find_variant(const Json& value, std::span<const std::string_view> names, TagIndex index,
                                 const Expected& expected);
}

template <typename Command>
Result<Command> tagged(const Json& value, const std::vector<Variant<Command>>& variants,
                       TagIndex index = TagIndex::Refused, const Expected& expected = {}) {
    std::vector<std::string_view> names;
    names.reserve(variants.size());
    for (const Variant<Command>& variant : variants) names.push_back(variant.name);
    TRY_LET(const std::size_t found, detail::find_variant(value, names, index, expected));
    return variants[found].read(value);
}

}  // namespace decode
