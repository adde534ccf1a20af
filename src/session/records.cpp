/*
 * Converts the session's records to JSON text and back. Each text() builds its object key by key
 * and puts nested records in as ready-made JSON; each decode() runs a field table that is built
 * once, and a few add checks or accept a second form. VaultData contains Active, which contains
 * Identity, Pending and the cached permissions, so a failure in an inner decode fails the outer
 * one too. Keys are spelled separately in text() and decode(), so a change to a stored record has
 * to be made in both.
 */
#include "session/records.h"

#include "base/identifier.h"

namespace session {

namespace {

// Gives JSON text, not a string value: a missing record becomes the bare word null. Callers must
// therefore pass the result to add_raw.
template <typename Record>
std::string text_or_null(const std::optional<Record>& record) {
    return record ? record->text() : "null";
}

}  // namespace

// Receipt::text() embeds this text unchanged, so moving, adding or renaming a key here also
// changes the text, and with it the hash, of a receipt with the same contents.
std::string Profile::text() const {
    return JsonRecord()
        .add("user_id", user_id)
        .add("workspace_id", workspace_id)
        .add("device_id", device_id)
        .add("name", name)
        .add("email", email)
        .add("workspace_name", workspace_name)
        .text();
}

decode::Result<Profile> Profile::decode(const Json& value) {
    static const auto read = decode::record(
        "struct Profile", decode::field("user_id", &Profile::user_id),
        decode::field("workspace_id", &Profile::workspace_id), decode::field("device_id", &Profile::device_id),
        decode::field("name", &Profile::name), decode::field("email", &Profile::email),
        decode::field("workspace_name", &Profile::workspace_name));
    return read(value);
}

std::string Identity::text() const {
    return JsonRecord().add("user", user).add("workspace", workspace).add("device", device).text();
}

decode::Result<Identity> Identity::decode(const Json& value) {
    static const auto read =
        decode::record("struct Identity", decode::field("user", &Identity::user),
                       decode::field("workspace", &Identity::workspace), decode::field("device", &Identity::device));
    return read(value);
}

std::string Pending::text() const { return JsonRecord().add("id", id).add_raw("clock", clock.text()).text(); }

// Goes further than the field table: the id must also be a UUID, and it is replaced by its
// canonical spelling. Whatever accepted spelling was read, text() and a repeated request then use
// the same one.
decode::Result<Pending> Pending::decode(const Json& value) {
    static const auto read =
        decode::record("struct Pending", decode::field("id", &Pending::id), decode::field("clock", &Pending::clock));
    TRY_LET(Pending pending, read(value));
    const auto id = library::canonical_uuid(pending.id);
    // The message quotes the id that was found, so a bad record can be told from one that lacks
    // the field.
    if (!id) return std::unexpected("invalid value: " + decode::found(pending.id) + ", expected a UUID");
    pending.id = *id;
    return pending;
}

std::string archive::CachedPermission::text() const {
    return JsonRecord().add_raw("signed", signed_permission.text()).add_raw("clock", clock.text()).text();
}

decode::Result<archive::CachedPermission> archive::CachedPermission::decode(const Json& value) {
    static const auto read =
        decode::record("struct CachedPermission", decode::field("signed", &CachedPermission::signed_permission),
                       decode::field("clock", &CachedPermission::clock));
    return read(value);
}

// The keys are deck names and not fixed fields, so this walks the object itself instead of using a
// field table. One unreadable permission fails the whole map.
decode::Result<archive::CachedPermissions> archive::CachedPermissions::decode(const Json& value) {
    // Must come before the loop, which dereferences members() without testing it.
    if (!value.is_object()) return decode::wrong_type(value, "a map");
    CachedPermissions permissions;
    for (const auto& [deck, permission] : *value.members()) {
        // Indexing creates an empty entry for the deck, and the read then fills it in place. If
        // the read fails, the half-filled map is dropped with the function's local.
        TRY(decode::read(permission, permissions.by_deck[deck]));
    }
    return permissions;
}

std::string Active::text() const {
    JsonRecord record;
    record.add("id", id)
        .add_raw("identity", identity.text())
        .add_raw("clock", clock.text())
        .add("clock_uncertainty", clock_uncertainty)
        .add("refresh", refresh)
        .add_raw("pending", text_or_null(pending));
    // With no permissions the key is left out altogether, where a missing pending is written as
    // null. Active::decode allows this one key to be absent, so such a record reads back with an
    // empty map.
    if (!archive_export_permissions.by_deck.empty()) {
        JsonRecord permissions;
        // The map iterates in sorted deck order, so equal permissions give equal text in whatever
        // order they were added.
        for (const auto& [deck, permission] : archive_export_permissions.by_deck) {
            permissions.add_raw(deck, permission.text());
        }
        record.add_raw("archive_export_permissions", permissions.text());
    }
    return record.text();
}

decode::Result<Active> Active::decode(const Json& value) {
    // Only archive_export_permissions is marked as allowed to be absent. That matches text(),
    // which omits it when empty and writes the other keys each time.
    static const auto read = decode::record(
        "struct Active", decode::field("id", &Active::id), decode::field("identity", &Active::identity),
        decode::field("clock", &Active::clock), decode::field("clock_uncertainty", &Active::clock_uncertainty),
        decode::field("refresh", &Active::refresh), decode::field("pending", &Active::pending),
        decode::field("archive_export_permissions", &Active::archive_export_permissions, decode::Absent::Allowed));
    return read(value);
}

// The view points at a string literal, so it outlives the Blocked it was asked of.
std::string_view Blocked::text() const {
    // Indexed by the enum's value, so the order must follow Reason: Revoked is 2 and gives
    // "revoked". A new reason needs its name at the same position here and a place in the list
    // that decode() walks.
    constexpr std::string_view names[] = {"signed_out", "revalidation", "revoked"};
    return names[reason];
}

// Accepts two forms, the plain string "revoked" and the object {"revoked": null}; text() gives the
// name for the first. A name that matches no reason is reported as a wrong type, not taken as
// SignedOut.
decode::Result<Blocked> Blocked::decode(const Json& value) {
    std::string_view name = value.text();
    if (const Json::Object* members = value.members()) {
        // Both conditions matter: an object with a second key, or with a value other than null
        // under its one key, doesn't have its key taken as the name.
        if (members->size() == 1 && members->begin()->second.is_null()) name = members->begin()->first;
    }
    // Compares with what text() returns, so the spellings live in one table and the two directions
    // can't drift apart.
    for (const Reason reason : {SignedOut, Revalidation, Revoked}) {
        if (name == Blocked{reason}.text()) return Blocked{reason};
    }
    return decode::wrong_type(value, "a blocked state");
}

std::string VaultData::text() const {
    // Copies the tokens into JSON values in their stored order, oldest first; the record itself
    // stays unchanged, and only the copy is moved from below.
    Json::Array tokens(revocations.begin(), revocations.end());
    return JsonRecord()
        .add("key", key)
        .add_raw("active", text_or_null(active))
        .add("blocked", blocked.text())
        .add("revocations", Json::array(std::move(tokens)))
        .add("deleted_user", deleted_user)
        .text();
}

decode::Result<VaultData> VaultData::decode(const Json& value) {
    static const auto read = decode::record(
        "struct VaultData", decode::field("key", &VaultData::key), decode::field("active", &VaultData::active),
        decode::field("blocked", &VaultData::blocked), decode::field("revocations", &VaultData::revocations),
        decode::field("deleted_user", &VaultData::deleted_user));
    return read(value);
}

std::string Device::text() const {
    return JsonRecord()
        .add("id", id)
        .add("name", name)
        .add("platform", platform)
        .add("os_version", os_version)
        .add("app_version", app_version)
        .add("last_used_at", last_used_at)
        .add("current", current)
        .text();
}

decode::Result<Device> Device::decode(const Json& value) {
    static const auto read = decode::record(
        "struct Device", decode::field("id", &Device::id), decode::field("name", &Device::name),
        decode::field("platform", &Device::platform), decode::field("os_version", &Device::os_version),
        decode::field("app_version", &Device::app_version), decode::field("last_used_at", &Device::last_used_at),
        decode::field("current", &Device::current));
    return read(value);
}

// The list comes wrapped in an object under the key "devices", so a bare array doesn't fit this
// record.
decode::Result<Devices> Devices::decode(const Json& value) {
    static const auto read = decode::record("struct Devices", decode::field("devices", &Devices::devices));
    return read(value);
}

// The plans, payments, resources and the current and scheduled entries are kept as Json, so their
// inner shape isn't checked by this record's table and is written back from the same values.
std::string BillingSnapshot::text() const {
    return JsonRecord()
        .add("user_id", user_id)
        .add("workspace_id", workspace_id)
        .add("updated_at", updated_at)
        .add("timezone", timezone)
        .add("current", current)
        .add("plans", Json::array(plans))
        .add("scheduled_change", scheduled_change)
        .add("resources", resources)
        .add("payments", Json::array(payments))
        .add("payments_total", payments_total)
        .text();
}

// payments_total is read as a field of its own and isn't compared with the number of payments in
// the list.
decode::Result<BillingSnapshot> BillingSnapshot::decode(const Json& value) {
    using Snapshot = BillingSnapshot;
    static const auto read = decode::record(
        "struct BillingSnapshot", decode::field("user_id", &Snapshot::user_id),
        decode::field("workspace_id", &Snapshot::workspace_id), decode::field("updated_at", &Snapshot::updated_at),
        decode::field("timezone", &Snapshot::timezone), decode::field("current", &Snapshot::current),
        decode::field("plans", &Snapshot::plans), decode::field("scheduled_change", &Snapshot::scheduled_change),
        decode::field("resources", &Snapshot::resources), decode::field("payments", &Snapshot::payments),
        decode::field("payments_total", &Snapshot::payments_total));
    return read(value);
}

// Both parts go in raw, as the objects their own text() wrote. Passing them as strings would quote
// them, and Receipt::decode would no longer find objects there.
std::string Receipt::text() const {
    return JsonRecord().add_raw("profile", profile.text()).add_raw("lease", lease.text()).text();
}

decode::Result<Receipt> Receipt::decode(const Json& value) {
    static const auto read = decode::record("struct Receipt", decode::field("profile", &Receipt::profile),
                                            decode::field("lease", &Receipt::lease));
    return read(value);
}

// Profile and lease have the same types as the two members of Receipt; the tokens and the expiry
// time are what an answer has beyond them.
decode::Result<Issued> Issued::decode(const Json& value) {
    static const auto read =
        decode::record("struct Issued", decode::field("access_token", &Issued::access_token),
                       decode::field("access_expires_at", &Issued::access_expires_at),
                       decode::field("refresh_token", &Issued::refresh_token),
                       decode::field("profile", &Issued::profile), decode::field("lease", &Issued::lease));
    return read(value);
}

}  // namespace session
