#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "base/decode.h"
#include "update/version.h"

namespace update {

// Errors are texts for the user.
template <typename T>
using Result = std::expected<T, std::string>;

inline constexpr const char* untrusted = "Не удалось проверить подпись и метаданные обновления.";

struct Channel {
    enum Name { Beta, Stable } name;
    static decode::Result<Channel> decode(const Json& value);
    const char* text() const { return name == Beta ? "beta" : "stable"; }
    bool operator==(const Channel&) const = default;
};

// What the release's signer says of it: the only statement about a release that is trusted.
struct Manifest {
    std::uint32_t manifest_version = 0;
    Version version;
    Channel channel{Channel::Stable};
    std::string architecture, format;
    std::string package_url, package_signature, sha256;
    std::uint64_t package_bytes = 0;
    Version minimum_client;
    std::uint64_t minimum_source_schema = 0, schema_version = 0;
    std::uint32_t protocol_version = 0;
    std::int64_t expires_at = 0;  // seconds since 1970

    // Both texts are base64; `key` has the 32 bytes of an Ed25519 key. Nothing unsigned is parsed.
    static Result<Manifest> authenticate(std::string_view manifest, std::string_view signature, std::string_view key);

    struct Running {
        Version version;
        std::uint64_t schema;
        Channel channel;
        std::int64_t now;
    };
    // Whether the release is a valid package, and one that may replace the running application.
    Result<void> compatible(const Running& running) const;
};

}  // namespace update
