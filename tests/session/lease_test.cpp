/*
 * Checks signed leases and export permissions: a document is signed with a key pair made on the
 * spot, then verified against the public key, the profile and, where time matters, a clock. Time
 * is counted from the issue time by the seconds since boot, while the wall clock serves to notice
 * tampering.
 */
#include "session/lease.h"

#include <gtest/gtest.h>
#include <sodium.h>

#include "base/base64.h"
#include "session/records.h"
#include "support/profile.h"

namespace {

using session::LocalError;
using session::lease::Claims;
using session::lease::Clock;
using session::lease::SignedLease;

struct Signer {
    // libsodium writes into these buffers through bare pointers, so they must have their full
    // length before the constructor makes the keys.
    std::string key = std::string(crypto_sign_PUBLICKEYBYTES, '\0');
    std::string secret = std::string(crypto_sign_SECRETKEYBYTES, '\0');

    static unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
    Signer() { crypto_sign_keypair(bytes(key), bytes(secret)); }
    SignedLease sign(std::string document) {
        std::string signature(crypto_sign_BYTES, '\0');
        // Signs the bytes before encoding. The length isn't asked for, since the buffer already
        // has the fixed size of a signature.
        crypto_sign_detached(bytes(signature), nullptr, bytes(document), document.size(), bytes(secret));
        return {base64::encode(document), base64::encode(signature)};
    }
};

}  // namespace

TEST(Lease, HoldsForItsOwnAccountAndDeviceOnly) {
    Signer server;
    const session::Profile profile{"u", "w", "d", "Имя", "a@b", "Школа"};
    // The one scope allows reading own materials and nothing else, hence no right to create below.
    const Json good = test::json("{'audience': 'sorvela-native', 'version': 1, 'user_id': 'u', 'workspace_id': 'w',"
                                 " 'device_id': 'd', 'scopes': ['materials:own:read'], 'plan_id': 'pro',"
                                 " 'is_platform_admin': false, 'issued_at': 100, 'expires_at': 200}");
    const Claims claims = test::must(server.sign(good.dump()).verify(server.key, profile));
    EXPECT_TRUE(claims.can_read_own());
    EXPECT_FALSE(claims.can_create());
    EXPECT_EQ(claims.download_quota_bytes(), 1'073'741'824u);

    // One wrong value at a time: others are foreign names, a missing list, a number given as text,
    // and an expiry of 100 that equals the issue time and leaves no lifetime.
    const std::pair<const char*, Json> changes[] = {{"audience", "another"}, {"version", 2},      {"user_id", "x"},
                                                    {"workspace_id", "x"},   {"device_id", "x"},  {"expires_at", 100},
                                                    {"scopes", nullptr},     {"issued_at", "100"}};
    for (const auto& [name, value] : changes) {
        Json changed = good;
        changed.set(name, value);
        // The changed document is signed anew with the right key, so the signature holds and the
        // refusal must come from the value.
        EXPECT_EQ(server.sign(changed.dump()).verify(server.key, profile).error(), LocalError::LeaseRejected) << name;
    }
    Signer stranger;
    EXPECT_FALSE(stranger.sign(good.dump()).verify(server.key, profile));
    SignedLease longer = server.sign(good.dump());
    // The added space leaves the JSON's meaning as it was, but the signature covers bytes, not
    // meaning.
    longer.payload = base64::encode(good.dump() + " ");
    EXPECT_FALSE(longer.verify(server.key, profile));
    EXPECT_FALSE(server.sign(good.dump()).verify("", profile));
}

TEST(Lease, IsTimedByAClockThatNobodySetBack) {
    Claims claims;
    claims.issued_at = 1000;
    claims.expires_at = 2000;
    const Clock start{"boot", 50, 5000};
    // Time is issued_at plus the seconds since boot that passed: 1000 + (60 - 50) = 1010. The wall
    // clock should then say 5010 and may be 120 off either way, so 4890 and 5130 pass while 4889
    // and 5131 don't. A boot counter that ran backwards or another boot can't be measured. At 1999
    // the lease holds, at 2000 it has expired.
    const struct {
        Clock now;
        std::expected<std::uint64_t, LocalError> time;
    } cases[] = {
        {{"boot", 60, 5010}, 1010},
        {{"boot", 60, 5130}, 1010},
        {{"boot", 60, 4890}, 1010},
        {{"boot", 60, 5131}, std::unexpected(LocalError::ClockUntrusted)},
        {{"boot", 60, 4889}, std::unexpected(LocalError::ClockUntrusted)},
        {{"boot", 49, 5000}, std::unexpected(LocalError::ClockUntrusted)},
        {{"next", 60, 5010}, std::unexpected(LocalError::ClockUntrusted)},
        {{"boot", 1049, 5999}, 1999},
        {{"boot", 1050, 6000}, std::unexpected(LocalError::OfflineExpired)},
    };
    for (const auto& [now, time] : cases) EXPECT_EQ(claims.trusted_access_utc(start, now), time) << now.text();
    EXPECT_FALSE(claims.trusted_access_utc({"", 1, 1}, {"", 1, 1}));
}

TEST(ExportPermission, HoldsForOneDeckAndAtMostADayOfTheBootClock) {
    Signer server;
    const session::Profile profile{"u", "w", "d", "", "", ""};
    // The lifetime is exactly a day: 87400 - 1000 = 86400 seconds.
    const Json good = test::json("{'audience': 'sorvela-native', 'version': 1, 'capability': 'archive_export',"
                                 "'user_id': 'u', 'workspace_id': 'w', 'device_id': 'd', 'deck_id': 'deck',"
                                 "'issued_at': 1000, 'expires_at': 87400}");
    const Clock asked{"boot", 50, 5000};
    // Gives the moment of expiry, not the time left, and turns any refusal into 0.
    const auto until = [&](const Json& claims, const Clock& now, const std::string& deck = "deck") {
        return session::archive::CachedPermission{server.sign(claims.dump()), asked}
            .valid_until(server.key, profile, deck, now)
            .value_or(0);
    };
    EXPECT_EQ(until(good, asked), 87'400U);
    EXPECT_EQ(until(good, asked, "other"), 0U);
    // After 86399 seconds it is 87399, one before the end; a second later the permission is over.
    // Both clocks move together here, so the wall clock isn't what decides.
    EXPECT_EQ(until(good, {"boot", 50 + 86'399, 5000 + 86'399}), 87'400U);
    EXPECT_EQ(until(good, {"boot", 50 + 86'400, 5000 + 86'400}), 0U);
    EXPECT_EQ(until(good, {"boot", 50, 5000 - 121}), 0U);
    EXPECT_EQ(until(good, {"next boot", 50, 5000}), 0U);
    // 87401 makes the lifetime a second longer than a day, and 1000 makes it empty; both are
    // refused although the signature is right.
    for (const char* change :
         {"{'audience': 'x'}", "{'version': 2}", "{'capability': 'x'}", "{'user_id': 'x'}", "{'workspace_id': 'x'}",
          "{'device_id': 'x'}", "{'expires_at': 87401}", "{'expires_at': 1000}", "{'issued_at': null}"}) {
        Json changed = good;
        const Json members = test::json(change);
        for (const auto& [name, value] : *members.members()) changed.set(name, value);
        EXPECT_EQ(until(changed, asked), 0U) << change;
    }
}
