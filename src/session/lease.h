#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/decode.h"
#include "session/error.h"

namespace session {
struct Profile;
}

// What lets an account work without a connection: a lease signed by the server, timed by a clock that can't be set
// back unnoticed.
namespace session::lease {

// One look at the clocks. Only samples of the same boot can be compared.
struct Clock {
    std::string boot;
    std::uint64_t elapsed = 0;  // seconds since boot, sleep included
    std::uint64_t wall = 0;     // Unix seconds

    [[nodiscard]] static LocalResult<Clock> now();

    std::string text() const;
    static decode::Result<Clock> decode(const Json& value);
};

// Seconds from one sample to a later one. None: another boot, a boot clock that went back, or a wall clock that was set
// meanwhile (by more than two minutes).
std::optional<std::uint64_t> elapsed_between(const Clock& earlier, const Clock& later);

// What an account may do, and until when without a connection.
struct Claims {
    std::vector<std::string> scopes;
    std::optional<std::string> plan_id;
    bool is_platform_admin = false;
    std::uint64_t issued_at = 0;   // Unix seconds by the server's clock
    std::uint64_t expires_at = 0;  // the end of work without a connection
    std::optional<Json> remaining_quota;
    std::optional<std::int64_t> quota_revision;
    std::optional<std::uint64_t> given_download_quota;

    bool can_create() const { return allows("materials:own:create"); }
    bool can_read_own() const { return allows("materials:own:read"); }
    std::uint64_t download_quota_bytes() const;
    // The server's present time, as far as this device can tell without asking. `stored` was sampled just before the
    // lease was asked for.
    [[nodiscard]] LocalResult<std::uint64_t> trusted_access_utc(const Clock& stored, const Clock& fresh) const;

private:
    bool allows(std::string_view scope) const;
};

// A document that the server signed: a lease, or a permission of the same form.
struct SignedLease {
    std::string payload;  // both base64
    std::string signature;

    // The signed document. `key` is the server's public one.
    [[nodiscard]] LocalResult<Json> verified_payload(std::string_view key) const;
    // Of a lease for this account on this device, and no other.
    [[nodiscard]] LocalResult<Claims> verify(std::string_view key, const Profile& profile) const;

    std::string text() const;
    static decode::Result<SignedLease> decode(const Json& value);
};

}  // namespace session::lease
