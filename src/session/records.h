#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "session/lease.h"

// The account session's small documents: some come from the server, some stay in the vault or the database.
// text() writes the keys in declaration order, not sorted, because stored receipts are named by the hash of that text.
namespace session {

struct Profile {
    std::string user_id;
    std::string workspace_id;
    std::string device_id;
    std::string name;
    std::string email;
    std::string workspace_name;

    std::string text() const;
    static decode::Result<Profile> decode(const Json& value);
    friend bool operator==(const Profile&, const Profile&) = default;
};

// User, workspace and device: how the interface names an account's library.
using AccountKey = std::array<std::string, 3>;

struct Identity {
    std::string user;
    std::string workspace;
    std::string device;

    static Identity of(const Profile& profile) { return {profile.user_id, profile.workspace_id, profile.device_id}; }
    bool matches(const Profile& profile) const { return *this == of(profile); }
    bool matches_key(const AccountKey& key) const { return key == AccountKey{user, workspace, device}; }

    std::string text() const;
    static decode::Result<Identity> decode(const Json& value);
    friend bool operator==(const Identity&, const Identity&) = default;
};

// A token refresh whose answer hasn't been accepted yet. A repeated attempt must send the same request id.
struct Pending {
    std::string id;  // UUID, lower-case and hyphenated
    lease::Clock clock;

    std::string text() const;
    static decode::Result<Pending> decode(const Json& value);
};

namespace archive {
// The server's permission to make a deck's archive on this device.
struct CachedPermission {
    lease::SignedLease signed_permission;
    lease::Clock clock;  // just before it was asked for

    // Unix seconds by the server's clock. None: it doesn't hold now, or not for this deck and account.
    std::optional<std::uint64_t> valid_until(std::string_view key, const Profile& profile, const std::string& deck,
                                             const lease::Clock& now) const;

    std::string text() const;
    static decode::Result<CachedPermission> decode(const Json& value);
};
struct CachedPermissions {
    std::map<std::string, CachedPermission> by_deck;

    static decode::Result<CachedPermissions> decode(const Json& value);
};
}  // namespace archive

struct Active {
    std::string id;  // of the account's receipt in the store
    Identity identity;
    lease::Clock clock;  // when the sign-in or refresh was started: the lease is timed from it
    std::optional<std::uint64_t> clock_uncertainty;
    std::string refresh;
    std::optional<Pending> pending;
    archive::CachedPermissions archive_export_permissions;

    std::string text() const;
    static decode::Result<Active> decode(const Json& value);
};

// Why there is no active account.
struct Blocked {
    enum Reason { SignedOut, Revalidation, Revoked };
    Reason reason = SignedOut;

    std::string_view text() const;
    static decode::Result<Blocked> decode(const Json& value);
};

// What the vault keeps for this profile.
struct VaultData {
    std::string key;
    std::optional<Active> active;
    Blocked blocked;
    std::vector<std::string> revocations;  // refresh tokens the server has still to hear of, oldest first
    std::optional<std::string> deleted_user;

    std::string text() const;
    static decode::Result<VaultData> decode(const Json& value);
};

struct Device {
    std::string id;
    std::string name;
    std::string platform;
    std::string os_version;
    std::string app_version;
    std::string last_used_at;
    bool current = false;

    std::string text() const;
    static decode::Result<Device> decode(const Json& value);
};

struct Devices {
    std::vector<Device> devices;

    static decode::Result<Devices> decode(const Json& value);
};

struct BillingSnapshot {
    std::string user_id;
    std::string workspace_id;
    std::string updated_at;
    std::string timezone;
    Json current;
    std::vector<Json> plans;
    std::optional<Json> scheduled_change;
    Json resources;
    std::vector<Json> payments;
    std::uint64_t payments_total = 0;

    bool belongs_to(const Profile& profile) const {
        return user_id == profile.user_id && workspace_id == profile.workspace_id;
    }
    std::string text() const;
    static decode::Result<BillingSnapshot> decode(const Json& value);
};

// The account as it was last accepted from the server.
struct Receipt {
    Profile profile;
    lease::SignedLease lease;

    std::string text() const;
    static decode::Result<Receipt> decode(const Json& value);
};

// The server's answer to a sign-in or a refresh.
struct Issued {
    std::string access_token;
    std::uint64_t access_expires_at = 0;  // Unix seconds by the server's clock
    std::string refresh_token;
    Profile profile;
    lease::SignedLease lease;

    static decode::Result<Issued> decode(const Json& value);
};

// A repeated key makes the whole record unreadable: readers could disagree on which of the two holds.
template <typename Record>
decode::Result<Record> read_record(std::string_view text) {
    const auto json = Json::parse(text, Json::RepeatedKeys::Refuse);
    if (!json) return std::unexpected(json.error().message);
    return Record::decode(*json);
}

}  // namespace session
