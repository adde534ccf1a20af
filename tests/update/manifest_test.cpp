/*
 * Checks the chain that an update passes: version order, a manifest's signature and form, its fit
 * with the running client, and the package's own signature. Keys are made afresh in the tests, so
 * every signature is real. The manifest tests start from one valid offer and change a single
 * thing, so that a refusal has one cause.
 */
#include "update/manifest.h"

#include <gtest/gtest.h>
#include <sodium.h>

#include <array>

#include "base/base64.h"
#include "update/package_signature.h"

namespace {

using update::Channel;
using update::Manifest;
using update::Version;

// A new Ed25519 pair for each object; `open` is the public half. Two objects therefore never
// accept each other's signatures.
struct Key {
    std::string open = std::string(crypto_sign_PUBLICKEYBYTES, '\0');
    std::string secret = std::string(crypto_sign_SECRETKEYBYTES, '\0');
    Key() {
        crypto_sign_keypair(reinterpret_cast<unsigned char*>(open.data()),
                            reinterpret_cast<unsigned char*>(secret.data()));
    }
    std::string sign(std::string_view text) const {
        std::string signature(crypto_sign_BYTES, '\0');
        crypto_sign_detached(reinterpret_cast<unsigned char*>(signature.data()), nullptr,
                             reinterpret_cast<const unsigned char*>(text.data()), text.size(),
                             reinterpret_cast<const unsigned char*>(secret.data()));
        return signature;
    }
};

// Valid at the edge for the client used below: packageBytes is the largest size accepted, and
// expiresAt is one past that client's clock of 1000.
Json offer() {
    return {{"manifestVersion", 1},        {"version", "0.3.11"},
            {"channel", "stable"},         {"architecture", "x86_64"},
            {"format", "appimage"},        {"packageUrl", "https://updates.example.org/Sorvela.AppImage"},
            {"packageSignature", "s"},     {"sha256", std::string(64, 'a')},
            {"packageBytes", 201'326'592}, {"minimumClient", "0.3.10"},
            {"minimumSourceSchema", 23},   {"schemaVersion", 23},
            {"protocolVersion", 1},        {"expiresAt", 1001}};
}

// Replaces the member, or adds it when the offer has none of that name, as with "more".
std::string offer_with(const char* member, Json value) {
    Json changed = offer();
    changed.set(member, std::move(value));
    return changed.dump();
}

TEST(UpdateVersion, IsComparedByPrecedence) {
    // Numeric parts compare as numbers, so 2 comes before 11, and numbers come before words. A
    // longer list of parts follows its own beginning, and a release follows its pre-releases.
    const std::array ascending{"0.3.9",        "0.3.10-1",    "0.3.10-2",      "0.3.10-11", "0.3.10-a.b",
                               "0.3.10-alpha", "0.3.10-rc.1", "0.3.10-rc.1.0", "0.3.10",    "0.10.0"};
    const auto parse = [](const char* text) { return Version::parse(text).value(); };
    for (std::size_t i = 1; i < ascending.size(); ++i)
        EXPECT_LT(parse(ascending[i - 1]), parse(ascending[i])) << ascending[i];
    // Build metadata has no weight in the comparison.
    EXPECT_EQ(parse("0.3.10+build.5"), parse("0.3.10"));
    // Among these are leading zeros, empty parts, a trailing space and a number too large for 64
    // bits.
    for (const char* text : {"", "1", "1.2", "1.2.3.4", "v1.2.3", "01.2.3", "1.2.3-", "1.2.3-01", "1.2.3+", "1.2.-3",
                             "99999999999999999999.0.0", "1.2.3 "})
        EXPECT_FALSE(Version::parse(text)) << text;
}

TEST(UpdateManifest, CountsOnlyWithItsSignature) {
    const Key key;
    // Signs whatever text it is given, so a refusal through it comes from the content and not from
    // the signature.
    const auto read = [&](const std::string& text) {
        return Manifest::authenticate(base64::encode(text), base64::encode(key.sign(text)), key.open);
    };
    const std::string text = offer().dump();
    const auto manifest = read(text);
    ASSERT_TRUE(manifest);
    EXPECT_EQ(manifest->version.text(), "0.3.11");

    // Signed by another key, then changed after signing.
    EXPECT_FALSE(Manifest::authenticate(base64::encode(text), base64::encode(Key().sign(text)), key.open));
    EXPECT_FALSE(Manifest::authenticate(base64::encode(text + " "), base64::encode(key.sign(text)), key.open));
    EXPECT_TRUE(read(text + "\n"));
    // Padding with spaces brings the text to exactly 8192 bytes, the most that is read; the next
    // line has one more.
    EXPECT_TRUE(read(text + std::string(8'192 - text.size(), ' ')));
    EXPECT_FALSE(read(text + std::string(8'193 - text.size(), ' ')));
    EXPECT_FALSE(read(text + "{}"));
    EXPECT_FALSE(read(offer_with("more", 1)));
    EXPECT_FALSE(read(offer_with("channel", "nightly")));
    EXPECT_FALSE(read(offer_with("packageBytes", -1)));
    EXPECT_FALSE(read(offer_with("expiresAt", 1.5)));
    // substr(1) drops the opening brace, so "format" stands in front and again in its place. Even
    // the same value is refused.
    EXPECT_FALSE(read("{\"format\":\"appimage\"," + text.substr(1)));  // twice
    Json less = offer();
    less.erase("sha256");
    EXPECT_FALSE(read(less.dump()));
}

// Each case is well formed and signed, so authenticate accepts it and only compatible can object.
// A channel of "beta" gets this far, while "nightly" above does not.
TEST(UpdateManifest, FitsTheRunningApplicationOrTellsWhy) {
    // The first message is for a manifest that is wrong in itself, expired or for another platform
    // or channel; the second is for versions and schemas that do not suit this client.
    const std::string invalid = update::untrusted, unfit = "Обновление несовместимо с этой версией профиля.";
    const struct {
        const char* name;
        Json value;
        std::string error;
    } cases[] = {
        {"version", "0.3.11", ""},
        {"manifestVersion", 2, invalid},
        {"channel", "beta", invalid},
        {"architecture", "aarch64", invalid},
        {"format", "deb", invalid},
        {"expiresAt", 1000, invalid},
        {"sha256", std::string(64, 'A'), invalid},
        {"sha256", std::string(63, 'a'), invalid},
        {"packageBytes", 0, invalid},
        {"packageBytes", 201'326'593, invalid},
        {"version", "0.4.0-rc.1", unfit},
        {"version", "0.3.10+build.5", ""},
        {"version", "0.3.9", unfit},
        {"minimumClient", "0.3.11", unfit},
        {"minimumSourceSchema", 24, unfit},
        {"schemaVersion", 22, unfit},
        {"protocolVersion", 2, unfit},
    };
    const Key key;
    for (const auto& [name, value, error] : cases) {
        const std::string text = offer_with(name, value);
        const auto manifest = Manifest::authenticate(base64::encode(text), base64::encode(key.sign(text)), key.open);
        ASSERT_TRUE(manifest) << text;
        // The client is at 0.3.10 with schema 23. An offer of equal precedence, 0.3.10+build.5,
        // passes, an older one does not, and expiresAt 1000 has already expired at time 1000.
        const auto fits = manifest->compatible({Version::parse("0.3.10").value(), 23, Channel{Channel::Stable}, 1000});
        EXPECT_EQ(fits ? "" : fits.error(), error) << name << " " << value.dump();
    }
}

// Builds minisign keys and signature files by hand and checks them against version 0.3.11.
TEST(PackageSignature, CoversThePackageAndItsVersion) {
    const Key key, other;
    const std::string id = "12345678", package = "the package";
    const std::string open =
        base64::encode("untrusted comment: minisign public key\n" + base64::encode("Ed" + id + key.open) + "\n");
    // The first signature covers the 64-byte BLAKE2b digest of the package, the second covers the
    // first signature followed by the trusted comment. That ties the version in the comment to
    // this package.
    const auto sign = [&](const Key& by, const std::string& comment) {
        std::string digest(64, '\0');
        crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(),
                           reinterpret_cast<const unsigned char*>(package.data()), package.size(), nullptr, 0);
        const std::string made = by.sign(digest);
        return "untrusted comment: signature\n" + base64::encode("ED" + id + made) + "\ntrusted comment: " + comment +
               "\n" + base64::encode(by.sign(made + comment)) + "\n";
    };
    const auto accepted = [&](const std::string& file, const std::string& bytes = "the package") {
        return update::package_signed(bytes, base64::encode(file), open, "0.3.11");
    };
    const std::string good = sign(key, "timestamp:1\tversion:0.3.11");
    EXPECT_TRUE(accepted(good));
    EXPECT_FALSE(accepted(good, "another package"));
    // The file has the expected key id, so only the signature itself can give the other key away.
    EXPECT_FALSE(accepted(sign(other, "version:0.3.11")));
    // 0.3.1 is the beginning of the wanted version and 0.3.110 begins with it, so a comparison of
    // prefixes would let one of them through.
    EXPECT_FALSE(accepted(sign(key, "version:0.3.1")));
    EXPECT_FALSE(accepted(sign(key, "version:0.3.110")));
    // The comment now names the wanted version, but the second signature was made over 0.3.10.
    std::string changed = sign(key, "version:0.3.10");
    changed.replace(changed.find("0.3.10"), 6, "0.3.11");
    EXPECT_FALSE(accepted(changed));
    EXPECT_FALSE(accepted("untrusted comment: signature\n"));
}

}  // namespace
