/*
 * Tells the server's time without asking it, and checks the documents that the server signed.
 * SignedLease::verify checks the signature and the owner and gives the Claims;
 * Claims::trusted_access_utc then adds the time between two Clock samples to the moment of issue.
 * The device's date is never taken as the time itself: it only serves elapsed_between to notice
 * that a clock was changed.
 */
#include "session/lease.h"

#include <sodium.h>

#include <algorithm>
#include <ctime>
#include <fstream>

#include "base/base64.h"
#include "session/records.h"

namespace session::lease {

// All three readings must succeed, or there is no sample. A negative date is refused because the
// cast to unsigned would turn it into a huge one. Fractions of a second are cut off, so 10.9 and
// 12.1 count as 2 seconds apart.
LocalResult<Clock> Clock::now() {
    Clock sample;
    std::ifstream file("/proc/sys/kernel/random/boot_id");
    timespec elapsed{};
    timespec wall{};
    if (!std::getline(file, sample.boot) || sample.boot.empty() || clock_gettime(CLOCK_BOOTTIME, &elapsed) != 0 ||
        clock_gettime(CLOCK_REALTIME, &wall) != 0 || wall.tv_sec < 0) {
        return std::unexpected(LocalError::ClockUntrusted);
    }
    sample.elapsed = static_cast<std::uint64_t>(elapsed.tv_sec);
    sample.wall = static_cast<std::uint64_t>(wall.tv_sec);
    return sample;
}

// Writes the names that decode reads. They must change together, or a stored sample can't be read
// back.
std::string Clock::text() const {
    return JsonRecord().add("boot", boot).add("elapsed", elapsed).add("wall", wall).text();
}

decode::Result<Clock> Clock::decode(const Json& value) {
    static const auto read =
        decode::record("struct Clock", decode::field("boot", &Clock::boot), decode::field("elapsed", &Clock::elapsed),
                       decode::field("wall", &Clock::wall));
    return read(value);
}

std::optional<std::uint64_t> elapsed_between(const Clock& earlier, const Clock& later) {
    constexpr std::uint64_t tolerance = 120;
    // Two empty boot ids would match each other, so an empty one is refused. The last test also
    // keeps the unsigned subtraction below from wrapping.
    if (earlier.boot.empty() || earlier.boot != later.boot || later.elapsed < earlier.elapsed) return std::nullopt;
    const std::uint64_t elapsed = later.elapsed - earlier.elapsed;
    std::uint64_t expected = 0;
    if (__builtin_add_overflow(earlier.wall, elapsed, &expected)) return std::nullopt;
    // The smaller is taken from the larger because the values are unsigned. With an earlier wall
    // time of 1,000 and 60 elapsed seconds, 1,060 is expected: a later wall time of 1,180 is 120
    // away and passes, 1,181 doesn't.
    const std::uint64_t distance = std::max(expected, later.wall) - std::min(expected, later.wall);
    return distance <= tolerance ? std::optional(elapsed) : std::nullopt;
}

bool Claims::allows(std::string_view scope) const { return std::ranges::find(scopes, scope) != scopes.end(); }

// A quota given by the server wins, even if it is zero. Otherwise an administrator gets 10 GiB,
// "pro" 1 GiB, "max" 5 GiB, and any other plan, or none, 250 MiB.
std::uint64_t Claims::download_quota_bytes() const {
    if (given_download_quota) return *given_download_quota;
    if (is_platform_admin) return 10'737'418'240;
    if (plan_id == "pro") return 1'073'741'824;
    return plan_id == "max" ? 5'368'709'120 : 262'144'000;
}

// With issued_at 10,000 and samples at 50 and 350 seconds since boot, the time is 10,300. The wait
// for the server's answer is counted in, so the estimate runs ahead rather than behind. A lease
// has already expired at the very second of expires_at.
LocalResult<std::uint64_t> Claims::trusted_access_utc(const Clock& stored, const Clock& fresh) const {
    const auto elapsed = elapsed_between(stored, fresh);
    std::uint64_t now = 0;
    if (!elapsed || __builtin_add_overflow(issued_at, *elapsed, &now))
        return std::unexpected(LocalError::ClockUntrusted);
    if (now >= expires_at) return std::unexpected(LocalError::OfflineExpired);
    return now;
}

namespace {

// The lease as it is signed.
struct LeaseDocument {
    std::string audience, user_id, workspace_id, device_id;
    std::uint64_t version = 0;
    Claims claims;

    static decode::Result<LeaseDocument> decode(const Json& value) {
        static const auto read_claims = decode::record(
            "struct Claims", decode::field("scopes", &Claims::scopes), decode::field("plan_id", &Claims::plan_id),
            decode::field("is_platform_admin", &Claims::is_platform_admin, decode::Absent::Allowed),
            decode::field("issued_at", &Claims::issued_at), decode::field("expires_at", &Claims::expires_at),
            decode::field("remaining_quota", &Claims::remaining_quota),
            decode::field("quota_revision", &Claims::quota_revision),
            decode::field("download_quota_bytes", &Claims::given_download_quota));
        static const auto read = decode::record(
            "struct LeaseDocument", decode::field("audience", &LeaseDocument::audience),
            decode::field("version", &LeaseDocument::version), decode::field("user_id", &LeaseDocument::user_id),
            decode::field("workspace_id", &LeaseDocument::workspace_id),
            decode::field("device_id", &LeaseDocument::device_id));
        TRY_LET(LeaseDocument document, read(value));
        // The claims lie beside the identity fields in the signed document, not in an object of
        // their own, so both readers get the same value.
        TRY_LET(document.claims, read_claims(value));
        return document;
    }
};

}  // namespace

LocalResult<Json> SignedLease::verified_payload(std::string_view key) const {
    const std::unexpected<LocalError> rejected(LocalError::LeaseRejected);
    const auto bytes = [](const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    const auto document = base64::decode(payload);
    const auto proof = base64::decode(signature);
    // libsodium gets bare pointers and reads fixed lengths from the key and the signature, so both
    // sizes must be right before the call.
    if (!document || !proof || key.size() != crypto_sign_PUBLICKEYBYTES || proof->size() != crypto_sign_BYTES) {
        return rejected;
    }
    // The signature covers the decoded bytes of the payload, not its base64 text. Nothing is
    // parsed before it matches.
    if (crypto_sign_verify_detached(bytes(*proof), bytes(*document), document->size(),
                                    reinterpret_cast<const unsigned char*>(key.data())) != 0) {
        return rejected;
    }
    // With a repeated key it would depend on the reader which value counts.
    auto json = Json::parse(*document, Json::RepeatedKeys::Refuse);
    if (!json) return rejected;
    return std::move(*json);
}

// Says whose lease it is, not whether it still runs: expiry needs the clock samples and is left to
// trusted_access_utc.
LocalResult<Claims> SignedLease::verify(std::string_view key, const Profile& profile) const {
    TRY_LET(const Json payload, verified_payload(key));
    auto lease = LeaseDocument::decode(payload);
    if (!lease || lease->audience != "sorvela-native" || lease->version != 1 || lease->user_id != profile.user_id ||
        lease->workspace_id != profile.workspace_id || lease->device_id != profile.device_id ||
        lease->claims.issued_at >= lease->claims.expires_at) {
        return std::unexpected(LocalError::LeaseRejected);
    }
    return std::move(lease->claims);
}

std::string SignedLease::text() const {
    return JsonRecord().add("payload", payload).add("signature", signature).text();
}

decode::Result<SignedLease> SignedLease::decode(const Json& value) {
    static const auto read = decode::record("struct SignedLease", decode::field("payload", &SignedLease::payload),
                                            decode::field("signature", &SignedLease::signature));
    return read(value);
}

}  // namespace session::lease
