/*
 * Turns the signed text of a release into a Manifest and judges whether the running program may
 * take it. authenticate() checks the signature over the decoded bytes and parses them only after
 * that; read() then insists on the exact set of fields. compatible() compares the values with the
 * running version, schema, channel and clock. It looks at no signature, so authenticate() has to
 * come first.
 */
#include "update/manifest.h"

#include <sodium.h>

#include <algorithm>

#include "base/base64.h"

namespace update {

namespace {

// 192 MiB. The package is held in memory, and its stated size is also the limit for the download.
constexpr std::uint64_t largest_package = 201'326'592;

const unsigned char* bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }

bool sha256_text(std::string_view text) {
    // Capital letters are refused, because the hash is later compared as text.
    return text.size() == 64 &&
           std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

// None may be missing, and there is no other.
std::optional<Manifest> read(const Json& value) {
    static const auto reader = decode::record(
        "struct Manifest", decode::field("manifestVersion", &Manifest::manifest_version),
        decode::field("version", &Manifest::version), decode::field("channel", &Manifest::channel),
        decode::field("architecture", &Manifest::architecture), decode::field("format", &Manifest::format),
        decode::field("packageUrl", &Manifest::package_url),
        decode::field("packageSignature", &Manifest::package_signature), decode::field("sha256", &Manifest::sha256),
        decode::field("packageBytes", &Manifest::package_bytes),
        decode::field("minimumClient", &Manifest::minimum_client),
        decode::field("minimumSourceSchema", &Manifest::minimum_source_schema),
        decode::field("schemaVersion", &Manifest::schema_version),
        decode::field("protocolVersion", &Manifest::protocol_version),
        decode::field("expiresAt", &Manifest::expires_at));
    // With all the known fields required, an equal count leaves no room for an unknown one.
    if (!value.is_object() || value.members()->size() != reader.fields.size()) return std::nullopt;
    auto manifest = reader(value);
    if (!manifest) return std::nullopt;
    return std::move(*manifest);
}

}  // namespace

decode::Result<Channel> Channel::decode(const Json& value) {
    const auto name = value.text();
    if (name == "stable") return Channel{Stable};
    if (name == "beta") return Channel{Beta};
    // Tells a value of the wrong type from a string that names no channel.
    if (!value.is_string()) return decode::wrong_type(value, "string or map");
    return std::unexpected("unknown variant `" + std::string(name) + "`, expected `beta` or `stable`");
}

Result<Manifest> Manifest::authenticate(std::string_view manifest, std::string_view signature, std::string_view key) {
    const std::unexpected<std::string> refused(untrusted);
    // 16,384 characters of base64 can hold up to 12,288 bytes, so the decoded content has its own,
    // tighter limit below.
    if (manifest.size() > 16'384 || signature.size() > 128) return refused;
    const auto content = base64::decode(manifest);
    const auto signed_by = base64::decode(signature);
    if (!content || !signed_by || content->size() > 8'192) return refused;
    // The lengths come first: libsodium takes bare pointers and reads a fixed 32 bytes of key and
    // 64 of signature.
    if (key.size() != crypto_sign_PUBLICKEYBYTES || signed_by->size() != crypto_sign_BYTES ||
        crypto_sign_verify_detached(bytes(*signed_by), bytes(*content), content->size(), bytes(key)) != 0)
        return refused;
    // Of a repeated key, different readers may take different values, so such a text is refused
    // even if signed.
    const auto json = Json::parse(*content, Json::RepeatedKeys::Refuse);
    auto read_manifest = json ? read(*json) : std::nullopt;
    if (!read_manifest) return refused;
    return std::move(*read_manifest);
}

Result<void> Manifest::compatible(const Running& running) const {
    // These faults make the manifest itself unacceptable, while those below mean a proper release
    // that doesn't suit this program or its data. The user gets a different message for each. A
    // manifest counts as expired from the very second of expires_at.
    const bool valid = manifest_version == 1 && channel == running.channel && architecture == "x86_64" &&
                       format == "appimage" && running.now < expires_at && sha256_text(sha256) && package_bytes >= 1 &&
                       package_bytes <= largest_package;
    if (!valid) return std::unexpected(untrusted);
    // The stable channel takes no prereleases. With a running schema of 12, a release that reads
    // from 10 and brings 14 fits; one that needs at least 13, or brings only 11, doesn't. An equal
    // version passes and is left to the caller.
    const bool fitting = !(channel.name == Channel::Stable && version.prerelease()) && version >= running.version &&
                         minimum_client <= running.version && minimum_source_schema <= running.schema &&
                         schema_version >= running.schema && protocol_version == 1;
    if (!fitting) return std::unexpected("Обновление несовместимо с этой версией профиля.");
    return {};
}

}  // namespace update
