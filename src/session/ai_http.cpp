/*
 * Turns what the interface asks of the AI into addresses for the server. A decoded AiRequest is
 * held against a fixed table of methods and paths, and its parameters are written as text,
 * percent-encoded and limited in size; what doesn't fit is refused as a whole instead of being
 * cut. The statistics query has typed fields and a fixed path, so it skips the table and shares
 * just the encoding.
 */
#include "session/ai_http.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "base/identifier.h"

namespace session::ai {

namespace {

const std::unexpected<SessionError> refused(SessionError::Unavailable{});

void encode_query_fragment(std::string& out, std::string_view text) {
    static constexpr char digits[] = "0123456789ABCDEF";
    for (const char c : text) {
        // char may be signed, and a negative value would index outside digits. The byte 0xC3
        // becomes %C3, as 0xC3 >> 4 is 12 and 0xC3 & 15 is 3.
        const auto byte = static_cast<unsigned char>(c);
        const bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
                           c == '.' || c == '_' || c == '~';
        if (plain) {
            out += c;
        } else {
            out += {'%', digits[byte >> 4], digits[byte & 15]};
        }
    }
}

struct Route {
    std::string_view method;
    std::string_view path;  // "*" stands for an operation's id
};
// The size has to grow with each new row. A size larger than the list would leave an empty Route,
// which an empty method and path would match.
constexpr std::array<Route, 15> routes{{
    {"GET", "/ai/operations"},
    {"POST", "/ai/operations"},
    {"GET", "/ai/availability"},
    {"POST", "/ai/availability"},
    {"GET", "/ai/statistics"},
    {"GET", "/ai/allowance"},
    {"POST", "/ai/recover"},
    {"POST", "/ai/request-key"},
    {"GET", "/ai/operations/*"},
    {"POST", "/ai/operations/*/check-card-links"},
    {"POST", "/ai/operations/*/discard-layout"},
    {"POST", "/ai/operations/*/layout-preview"},
    {"POST", "/ai/operations/*/confirm-layout"},
    {"POST", "/ai/operations/*/cancel"},
    {"DELETE", "/ai/operations/*/history"},
}};

bool known(std::string_view method, std::string_view path) {
    return std::ranges::any_of(routes, [&](const Route& route) {
        if (method != route.method) return false;
        const std::size_t id = route.path.find('*');
        if (id == std::string_view::npos) return path == route.path;
        const std::string_view after = route.path.substr(id + 1);
        constexpr std::size_t id_length = 26;
        return path.size() == id + id_length + after.size() && path.starts_with(route.path.substr(0, id)) &&
               path.ends_with(after) && library::valid_id(path.substr(id, id_length));
    });
}

// None: the parameter isn't sent.
Result<std::optional<std::string>> parameter(const Json& value) {
    if (value.is_null()) return std::nullopt;
    if (value.is_array() || value.is_object()) return refused;
    if (const std::string* text = value.string()) return *text;
    // true is sent as 1 and false as 0. What is left after this is a number, which goes as its
    // JSON text.
    if (const auto flag = value.boolean()) return *flag ? "1" : "0";
    return value.dump();
}

Result<void> add_query(std::string& out, std::string_view key, std::string_view value) {
    // out must already hold a first parameter, since this one starts with &. The key is appended
    // without encoding, so it has to be plain text; the limit counts the value's bytes before
    // encoding.
    if (value.size() > 128) return refused;
    out.append("&").append(key).append("=");
    encode_query_fragment(out, value);
    return {};
}

// An object, or nothing.
struct Parameters {
    Json values;
    // Refusing anything but an object here is what lets address() read the members without a
    // check.
    static decode::Result<Parameters> decode(const Json& value) {
        if (!value.is_object()) return decode::wrong_type(value, "a map");
        return Parameters{value};
    }
};
struct Received {
    std::string method;
    std::string path;
    std::optional<Parameters> params;
    std::optional<Json> body;
};

}  // namespace

decode::Result<AiRequest> AiRequest::decode(const Json& value) {
    using decode::field;
    // Built once, at the first call, and used again after that.
    static const auto reader =
        decode::record("struct AiRequest", field("method", &Received::method), field("path", &Received::path),
                       field("params", &Received::params), field("body", &Received::body));
    TRY_LET(Received received, reader(value));
    AiRequest request{std::move(received.method), std::move(received.path), std::nullopt, std::move(received.body)};
    if (received.params) request.params = std::move(received.params->values);
    return request;
}

Result<std::string> AiRequest::address() const {
    if (!known(method, path)) return refused;
    std::string address = path;
    if (params) {
        // A null parameter is skipped before the separator is used up, so a null a followed by a
        // true b gives ?b=1.
        char separator = '?';
        for (const auto& [key, value] : *params->members()) {
            TRY_LET(const auto text, parameter(value));
            if (!text) continue;
            // These limits count bytes before encoding, which can triple them. The 8192 below
            // holds for the finished address.
            if (key.size() > 128 || text->size() > 512) return refused;
            address += std::exchange(separator, '&');
            encode_query_fragment(address, key);
            address += '=';
            encode_query_fragment(address, *text);
        }
    }
    if (address.size() > 8192) return refused;
    return address;
}

decode::Result<AiStatisticsQuery> AiStatisticsQuery::decode(const Json& value) {
    using decode::field;
    static const auto reader =
        decode::record("struct AiStatisticsQuery", field("from", &AiStatisticsQuery::from),
                       field("to", &AiStatisticsQuery::to), field("status", &AiStatisticsQuery::status),
                       field("type", &AiStatisticsQuery::type), field("page", &AiStatisticsQuery::page));
    return reader(value);
}

Result<std::string> AiStatisticsQuery::address() const {
    std::string address = "/ai/statistics?scope=personal&page=" + std::to_string(page);
    TRY(add_query(address, "from", from));
    TRY(add_query(address, "to", to));
    // An unset filter is left out of the address. A value that is too long refuses the whole
    // query.
    if (status) TRY(add_query(address, "status", *status));
    if (type) TRY(add_query(address, "type", *type));
    return address;
}

}  // namespace session::ai
