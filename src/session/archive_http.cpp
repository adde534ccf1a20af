/*
 * Decodes the interface's requests about deck archives and carries them out. Session::archive_http
 * answers a permission check from the vault on this device and sends the other requests to the
 * server. A permission fetched from the server goes through CachedPermission::valid_until before
 * LocalSession stores it under its deck, and through the same check again whenever it is looked
 * up. So a stored entry counts only as long as its signature, its owner and its elapsed time still
 * hold. A download is written to a staged file and reaches its destination only after the whole
 * transfer has succeeded.
 */
#include "session/archive_http.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "base/identifier.h"
#include "files/staged_file.h"
#include "session/session.h"

namespace session {

namespace archive {

// The tag picks one of four records, each with a single id. The ids aren't checked here:
// Session::archive_http does that before it uses them.
decode::Result<ArchiveHttp> ArchiveHttp::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    static const std::vector<decode::Variant<ArchiveHttp>> kinds = {
        variant<ArchiveHttp>("start", record("struct variant ArchiveHttp::Start", field("deck", &Start::deck))),
        variant<ArchiveHttp>("status",
                             record("struct variant ArchiveHttp::Status", field("export", &Status::export_id))),
        variant<ArchiveHttp>("refresh_permission", record("struct variant ArchiveHttp::RefreshPermission",
                                                          field("deck", &RefreshPermission::deck))),
        variant<ArchiveHttp>("check_permission", record("struct variant ArchiveHttp::CheckPermission",
                                                        field("deck", &CheckPermission::deck))),
    };
    return decode::tagged(value, kinds, decode::TagIndex::Refused,
                          {"internally tagged enum ArchiveHttp", "variant identifier"});
}

namespace {

// The signed content of a permission. It names the user, workspace, device and deck it was made
// for, so that valid_until can refuse one that belongs elsewhere.
struct PermissionClaims {
    std::string audience, capability, user_id, workspace_id, device_id, deck_id;
    std::uint32_t version = 0;
    std::uint64_t issued_at = 0;  // Unix seconds by the server's clock
    std::uint64_t expires_at = 0;

    static decode::Result<PermissionClaims> decode(const Json& value) {
        using decode::field;
        static const auto read = decode::record(
            "struct PermissionClaims", field("audience", &PermissionClaims::audience),
            field("version", &PermissionClaims::version), field("capability", &PermissionClaims::capability),
            field("user_id", &PermissionClaims::user_id), field("workspace_id", &PermissionClaims::workspace_id),
            field("device_id", &PermissionClaims::device_id), field("deck_id", &PermissionClaims::deck_id),
            field("issued_at", &PermissionClaims::issued_at), field("expires_at", &PermissionClaims::expires_at));
        return read(value);
    }
};

}  // namespace

// Gives the permission's end by the server's clock, or none when it doesn't hold for this profile
// and deck at `now`. The signature is verified before the claims are read, and every reason for
// refusal gives the same empty result.
std::optional<std::uint64_t> CachedPermission::valid_until(std::string_view key, const Profile& profile,
                                                           const std::string& deck, const lease::Clock& now) const {
    // One day in seconds: a permission with a longer life is refused, even if it is correctly
    // signed.
    constexpr std::uint64_t longest = 86'400;
    const auto payload = signed_permission.verified_payload(key);
    if (!payload) return std::nullopt;
    const auto claims = PermissionClaims::decode(*payload);
    // The order of the last two tests matters. The times are unsigned, so expires_at - issued_at
    // would wrap to a huge number if the end came before the start; the test before it rules that
    // out, also for the subtraction further down.
    if (!claims || claims->audience != "sorvela-native" || claims->version != 1 ||
        claims->capability != "archive_export" || claims->user_id != profile.user_id ||
        claims->workspace_id != profile.workspace_id || claims->device_id != profile.device_id ||
        claims->deck_id != deck || claims->issued_at >= claims->expires_at ||
        claims->expires_at - claims->issued_at > longest) {
        return std::nullopt;
    }
    // The device's own date is not compared with the server's times. What counts is how long ago
    // `clock` was sampled: with issued_at 1,000 and expires_at 4,600 the permission lasts 3,600
    // seconds, so 3,599 elapsed seconds pass and 3,600 don't. After a restart no elapsed time can
    // be told, and the permission no longer holds.
    const auto elapsed = lease::elapsed_between(clock, now);
    if (!elapsed || *elapsed >= claims->expires_at - claims->issued_at) return std::nullopt;
    return claims->expires_at;
}

}  // namespace archive

namespace {

// The answer to an id that library::valid_id refuses, given before anything is sent or looked up
// under that id.
const std::unexpected<SessionError> unusable(SessionError::Unavailable{});

// Gives a check and a refresh the same answer shape, so the interface reads `data.expires_at`
// wherever the permission came from.
Json expiry(std::optional<std::uint64_t> time) { return Json{{"data", Json{{"expires_at", time}}}}; }

// Decoding only unwraps the signed document. Its signature and claims are checked later, in
// keep_archive_permission.
struct PermissionAnswer {
    lease::SignedLease data;

    static decode::Result<PermissionAnswer> decode(const Json& value) {
        static const auto read = decode::record("struct Response", decode::field("data", &PermissionAnswer::data));
        return read(value);
    }
};

}  // namespace

// Fails as signed out when the vault is empty, has no active account, or holds another account
// than the one the request was made for. After success, callers may use `active` without testing
// it.
Result<VaultData> LocalSession::account_data(const AccountKey& key) const {
    TRY_LET(auto data, vault_.read());
    if (!data || !data->active || !data->active->identity.matches_key(key)) {
        return std::unexpected(SessionError::unauthorised());
    }
    return std::move(*data);
}

// A permission is only of use together with a lease that verifies and lets the account read its
// own materials, so both storing and looking up begin here.
Result<Verified> LocalSession::archive_permission_context(const Active& account) {
    TRY_LET(Verified verified, verify(account));
    if (!verified.claims.can_read_own()) return std::unexpected(library::LibraryError::Forbidden);
    return verified;
}

// Needs no server. None means that no permission is kept for the deck or that the kept one no
// longer holds; the vault is left as it was in both cases.
Result<std::optional<std::uint64_t>> LocalSession::archive_permission_expiry(const AccountKey& key,
                                                                             const std::string& deck) {
    TRY_LET(const VaultData data, account_data(key));
    TRY_LET(const Verified verified, archive_permission_context(*data.active));
    TRY_LET(const lease::Clock now, lease::Clock::now());
    const auto& permissions = data.active->archive_export_permissions.by_deck;
    const auto found = permissions.find(deck);
    if (found == permissions.end()) return std::nullopt;
    const auto until = found->second.valid_until(lease_key_, verified.profile, deck, now);
    if (!until) return std::nullopt;
    // A permission can't outlast the lease. If it ends at 5,000 and the lease at 4,000, the answer
    // is 4,000.
    return std::min(*until, verified.claims.expires_at);
}

// The new permission is checked before the vault changes, so a rejected one leaves an older
// permission for the deck in place.
Result<std::uint64_t> LocalSession::keep_archive_permission(const AccountKey& key, const std::string& deck,
                                                            archive::CachedPermission permission) {
    TRY_LET(VaultData data, account_data(key));
    TRY_LET(const Verified verified, archive_permission_context(*data.active));
    TRY_LET(const lease::Clock now, lease::Clock::now());
    const auto until = permission.valid_until(lease_key_, verified.profile, deck, now);
    if (!until) return std::unexpected(LocalError::LeaseRejected);
    auto& permissions = data.active->archive_export_permissions.by_deck;
    // Entries that no longer hold are dropped in the same write, so they don't pile up. Each is
    // checked against the deck it is stored under, not against `deck`.
    std::erase_if(permissions, [&](const auto& entry) {
        return !entry.second.valid_until(lease_key_, verified.profile, entry.first, now);
    });
    permissions.insert_or_assign(deck, std::move(permission));
    TRY(vault_.write(data));
    return std::min(*until, verified.claims.expires_at);
}

Result<void> LocalSession::forget_archive_permission(const AccountKey& key, const std::string& deck) {
    TRY_LET(VaultData data, account_data(key));
    // Forgetting a deck that has no permission succeeds without writing the vault.
    if (data.active->archive_export_permissions.by_deck.erase(deck) > 0) TRY(vault_.write(data));
    return {};
}

// A permission check returns before check_account and before any request to the server. The last
// line relies on the three other kinds having returned by then: a new kind needs its own branch
// above it, or std::get throws.
Result<Json> Session::archive_http(const AccountKey& key, const archive::ArchiveHttp& request) {
    using Request = archive::ArchiveHttp;
    if (const auto* check = std::get_if<Request::CheckPermission>(&request.request)) {
        if (!library::valid_id(check->deck)) return unusable;
        TRY_LET(const auto until,
                with_local([&](LocalSession& local) { return local.archive_permission_expiry(key, check->deck); }));
        return expiry(until);
    }
    TRY(check_account(key));
    if (const auto* start = std::get_if<Request::Start>(&request.request)) {
        if (!library::valid_id(start->deck)) return unusable;
        return authorized("POST", "/deck-exports", Json{{"deck_id", start->deck}, {"mode", "full"}});
    }
    if (const auto* status = std::get_if<Request::Status>(&request.request)) {
        // The id becomes part of the request path, so it is checked before it is joined on.
        if (!library::valid_id(status->export_id)) return unusable;
        return authorized("GET", "/deck-exports/" + status->export_id);
    }
    return refresh_archive_permission(key, std::get<Request::RefreshPermission>(request.request).deck);
}

Result<Json> Session::refresh_archive_permission(const AccountKey& key, const std::string& deck) {
    if (!library::valid_id(deck)) return unusable;
    // The permission is timed from before the server was asked, so that a slow answer can't lengthen it.
    TRY_LET(const lease::Clock requested, lease::Clock::now());
    // `authorized` may renew the token and send twice; `requested` lies before both attempts. If
    // it was sampled at 100 seconds since boot and the answer came at 130, a permission of 3,600
    // seconds ends at 3,700, not 3,730.
    const auto answer = authorized("POST", "/decks/" + deck + "/archive-export-permission");
    if (!answer) {
        const auto* remote = std::get_if<SessionError::Remote>(&answer.error().cause());
        // With 403 or 404 the server no longer grants this deck, so the kept permission goes too.
        // Other failures, such as a lost connection or a 503, leave it usable. The server's error
        // is still what the caller gets, unless forgetting fails.
        if (remote && (remote->status == 403 || remote->status == 404)) {
            TRY(with_local([&](LocalSession& local) { return local.forget_archive_permission(key, deck); }));
        }
        return answer;
    }
    TRY_LET(PermissionAnswer permission, read_answer<PermissionAnswer>(*answer));
    // The claims are compared with the deck that was asked for, so an answer about another deck
    // ends as LeaseRejected and isn't stored.
    TRY_LET(const std::uint64_t until, with_local([&](LocalSession& local) {
                return local.keep_archive_permission(key, deck, {std::move(permission.data), requested});
            }));
    return expiry(until);
}

Result<void> Session::download_archive(const AccountKey& key, const std::string& export_id,
                                       const std::filesystem::path& destination) {
    TRY(check_account(key));
    if (!library::valid_id(export_id)) return unusable;
    // The staged file is made in the destination's directory, which a bare file name doesn't give.
    if (!destination.has_parent_path()) return std::unexpected(library::LibraryError::Storage);
    TRY_LET(auto staged, files::StagedFile::create(destination.parent_path()));
    TRY(authorized_with(
        [&](const transport::Transport& transport, const transport::Credentials& credentials) -> Result<Json> {
            // Emptied each time: a request may be sent again with a new token.
            const auto file = files::Descriptor::open(staged.path(), O_WRONLY | O_TRUNC | O_CLOEXEC);
            if (!file) return std::unexpected(library::LibraryError::file(errno));
            TRY(transport.download_archive("/deck-exports/" + export_id + "/download", credentials, file));
            // The body went to the file, so there is no JSON to hand back, but authorized_with
            // expects a value.
            return nullptr;
        }));
    // Reached only after a successful transfer. An earlier return leaves the destination
    // untouched.
    TRY(staged.commit(destination));
    return {};
}

}  // namespace session
