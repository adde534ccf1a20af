// The account on this device: whether it may be used now, its library, and how it comes and goes. Nothing here waits
// for the network.
#include <sodium.h>

#include <limits>
#include <system_error>
#include <utility>

#include "library/assets.h"
#include "library/installation.h"
#include "session/account_records.h"
#include "session/session.h"
#include "store/fingerprint.h"

namespace session {

namespace {

// Held as a SessionError, so that std::unexpected(forbidden) fits the Results of the methods
// below.
const SessionError forbidden = library::LibraryError::Forbidden;

// A token of another kind, or one that the server gives too long or no life, is not one to keep.
bool plausible(const Issued& issued, const lease::Claims& claims) {
    // The first comparison also keeps the subtraction after it from going below zero. With
    // issued_at 1000, an expiry of 1600 is accepted, while 1000 and 1601 are refused.
    return issued.access_expires_at > claims.issued_at && issued.access_expires_at - claims.issued_at <= 600 &&
           issued.refresh_token.starts_with("sv_r.") && issued.access_token.starts_with("sv_a.");
}

// Why the account's library is closed. Without a network it looks as if it were lost.
std::string notice(LocalError error) {
    // finish_connection compares account_notice_ with the texts for these two errors to learn why
    // the library is closed, so they serve as marks too and must stay distinct from the other
    // notices.
    if (error == LocalError::ClockUntrusted) {
        return "Библиотека аккаунта сохранена на этом устройстве. После перезагрузки или смены времени она откроется, "
               "как только появится интернет.";
    }
    if (error == LocalError::OfflineExpired) {
        return "Библиотека аккаунта сохранена на этом устройстве. Срок работы без сети истёк: она откроется, как только "
               "появится интернет.";
    }
    return std::string(error.text());
}

// What the last known bill allows.
Json plan_limits(const BillingSnapshot& bill) {
    // The first plan with the current id wins. A current plan that the list doesn't name gives an
    // empty Json.
    for (const Json& plan : bill.plans) {
        if (plan["id"] == bill.current["plan_id"]) return plan["features"]["limits"];
    }
    return {};
}

}  // namespace

// Works out the right to use the account from what is stored, on each call: the receipt is loaded
// by its id, its lease is checked against the key and the profile, and the time is derived from
// the clock that accept saved. A changed receipt or clock therefore shows at the next call.
LocalResult<Verified> LocalSession::verify(const Active& account) {
    // invalidate may have failed to write the vault or to delete the receipt. This mark refuses
    // the account all the same, until accept or finish_connection clears it.
    if (account.id == invalidated_receipt_) return std::unexpected(LocalError::LeaseRejected);
    TRY_LET(Receipt receipt, account_records::receipt(store_.connection(), account.id));
    TRY_LET(lease::Claims claims, receipt.lease.verify(lease_key_, receipt.profile));
    // The lease was checked against the profile in its own receipt. The vault's identity has to
    // agree as well, or the receipt of one account could open another.
    if (!account.identity.matches(receipt.profile)) return std::unexpected(LocalError::LeaseRejected);
    TRY_LET(const lease::Clock now, lease::Clock::now());
    TRY_LET(const std::uint64_t time, claims.trusted_access_utc(account.clock, now));
    return Verified{std::move(claims), std::move(receipt.profile), std::move(receipt.lease), time};
}

// The error side holds the text that explains why the account can't be used. Without an active
// account the blocked reason picks it. With one, verify has to pass before Ready is built, and
// rights such as can_create come from the lease's claims, not from the profile.
std::expected<Status::Ready, std::string> LocalSession::account_status() {
    const auto unusable = [](LocalError error) { return std::unexpected(notice(error)); };
    const auto data = vault_.read();
    if (!data) return unusable(data.error());
    if (!*data) return std::unexpected("");
    if (!(*data)->active) {
        switch ((*data)->blocked.reason) {
        case Blocked::SignedOut: return std::unexpected("");
        case Blocked::Revalidation:
            return std::unexpected(
                "Войдите снова, чтобы восстановить синхронизацию. Библиотека аккаунта сохранена на этом устройстве.");
        case Blocked::Revoked:
            return std::unexpected(
                "Сессия устройства отозвана. Войдите снова для синхронизации. Библиотека аккаунта сохранена на этом "
                "устройстве.");
        }
    }
    auto verified = verify(*(*data)->active);
    if (!verified) return unusable(verified.error());
    const lease::Claims& claims = verified->claims;
    return Status::Ready{std::move(verified->profile),  claims.plan_id,      claims.is_platform_admin,
                         claims.download_quota_bytes(), claims.can_create(), claims.can_read_own()};
}

LocalResult<bool> LocalSession::account_open() {
    // An account can be selected and still not be open: that is so while context_id_ is set.
    // accept and finish_connection clear it.
    TRY_LET(const bool selected, account_records::account_selected(store_.connection()));
    return selected && !context_id_;
}

Result<std::optional<BillingSnapshot>> LocalSession::cached_billing() {
    const Status now = status();
    const Profile* profile = now.account();
    if (!profile) return std::unexpected(SessionError::unauthorised());
    TRY_LET(auto bill, account_records::billing_snapshot(store_.connection(), profile->user_id, profile->workspace_id));
    // A bill that doesn't fit the present profile counts as no bill, not as an error.
    if (bill && !bill->belongs_to(*profile)) return std::nullopt;
    return bill;
}

Result<void> LocalSession::save_billing(const BillingSnapshot& bill) {
    const Status now = status();
    const Profile* profile = now.account();
    if (!profile) return std::unexpected(SessionError::unauthorised());
    // The account may have changed since the bill was asked for, so a bill of another account is
    // refused.
    if (!bill.belongs_to(*profile)) return std::unexpected(SessionError::Unavailable{});
    TRY(account_records::save_billing_snapshot(store_.connection(), bill));
    return {};
}

// SaveDraft takes a shorter way than the other commands: it is matched against the identity of an
// earlier check and asks neither the vault nor verify. The others pass account_access each time.
Result<Json> LocalSession::account_library(const AccountKey& key, library::Command command) {
    using Command = library::Command;
    // What is being typed is kept even while the keyring doesn't answer. When the session ends, the window hears of it
    // only after the library was closed, and then hands over the last words.
    if (std::holds_alternative<Command::SaveDraft>(command.request)) {
        // account_access sets verified_identity_ once the account has shown that it may create, so
        // a draft is refused until then. The key must match too, or words typed for one account
        // could land in another.
        if (!verified_identity_ || !verified_identity_->matches_key(key)) return std::unexpected(forbidden);
        return *run_draft(command, verified_identity_->user, verified_identity_->workspace);
    }
    TRY_LET(const library::Context access, account_access(key, command));
    // An empty answer means that run_draft didn't take the command, which then goes on to
    // library_.run.
    if (access.can_edit) {
        if (auto answer = run_draft(command, access.user_id, access.workspace_id)) return std::move(*answer);
    }
    TRY_LET(Json answer, library_.run(store_.connection(), access, std::move(command)));
    return answer;
}

// The window's key is compared with the identity from the verified profile, so a window that still
// shows an earlier account gets Forbidden instead of the present account's data.
Result<library::Context> LocalSession::account_access(const AccountKey& key, const library::Command& command) {
    using Command = library::Command;
    TRY_LET(const bool open, account_open());
    if (!open) return std::unexpected(forbidden);
    TRY_LET(const auto data, vault_.recent());
    // The database says that an account is selected, so a vault without data is reported as an
    // error and not taken for a sign-out.
    if (!data) return std::unexpected(LocalError::VaultUnavailable);
    if (!data->active) return std::unexpected(forbidden);
    TRY_LET(const Verified verified, verify(*data->active));
    const Identity identity = Identity::of(verified.profile);
    if (!identity.matches_key(key) || !verified.claims.can_read_own()) return std::unexpected(forbidden);
    if (verified.claims.can_create()) verified_identity_ = identity;
    // Review and Program commands get the lease's payload and signature in their context; others
    // get an empty Json in that place.
    const bool with_lease = std::holds_alternative<Command::Review>(command.request) ||
                            std::holds_alternative<Command::Program>(command.request);
    return account_context(*data->active, verified, with_lease);
}

Result<library::Context> LocalSession::account_context(const Active& account, const Verified& verified,
                                                       bool with_lease) {
    const auto& [claims, profile, lease, time] = verified;
    library::Context context;
    // With time 1000 and an uncertainty of 150 the earliest time is 850. An uncertainty above time
    // would make the unsigned difference wrap, so earliest_time is then left as it was.
    if (account.clock_uncertainty && *account.clock_uncertainty <= time) {
        context.earliest_time = static_cast<std::int64_t>(time - *account.clock_uncertainty);
    }
    context.user_id = profile.user_id;
    context.workspace_id = profile.workspace_id;
    // A quota counted in the lease goes before the plan of the last saved bill. If the count has
    // no revision, the largest int64 takes its place. With neither a count nor a bill, the limits
    // keep their default.
    if (claims.remaining_quota) {
        context.limits = *claims.remaining_quota;
        context.quota_revision = claims.quota_revision.value_or(std::numeric_limits<std::int64_t>::max());
    } else {
        TRY_LET(const auto bill,
                account_records::billing_snapshot(store_.connection(), profile.user_id, profile.workspace_id));
        if (bill) context.limits = plan_limits(*bill);
    }
    context.current_time = static_cast<std::int64_t>(time);
    context.download_quota = claims.download_quota_bytes();
    context.account = library::Context::Account{
        profile.device_id, with_lease ? Json{{"payload", lease.payload}, {"signature", lease.signature}} : Json(),
        static_cast<std::int64_t>(claims.issued_at)};
    context.can_edit = claims.can_create();
    return context;
}

// Resets the connection row first, so that the receipt of an earlier attempt can't be finished in
// place of the new one. libsodium reads a fixed number of key bytes without asking for the length,
// so a key of another size is refused here.
Result<void> LocalSession::begin_connection() {
    TRY(account_records::begin_account_connection(store_.connection()));
    if (lease_key_.size() != crypto_sign_PUBLICKEYBYTES) return std::unexpected(LocalError::LeaseRejected);
    return {};
}

// Takes over what the server issued, from a sign-in if login is set, otherwise from a renewal. A
// sign-in that is cut short can be picked up because of the order: the receipt is stored, then the
// vault names it, then the account is selected. Stopped before the vault write, finish_connection
// finds another id there and answers Interrupted; stopped after it, the ids agree and it completes
// the rest. Older receipts go last, and a failure to remove them is ignored.
Result<void> LocalSession::accept(VaultData& data, const Issued& issued, const lease::Clock& requested,
                                  const std::optional<Capabilities>& login) {
    sql::Connection& connection = store_.connection();
    TRY_LET(const lease::Claims claims, issued.lease.verify(lease_key_, issued.profile));
    if (!plausible(issued, claims)) return std::unexpected(SessionError::Unavailable{});
    const Identity identity = Identity::of(issued.profile);
    // A renewal may go only to the account that is active now. This also guarantees that
    // data.active can be read below when login is unset.
    if (!login && (!data.active || data.active->identity != identity)) {
        return std::unexpected(LocalError::LeaseRejected);
    }
    // Asked before anything is stored, so a refusal leaves the present account as it was.
    // finish_account_connection asks again inside its transaction.
    if (login) {
        TRY_LET(const auto work, library::installation::transfer_work(connection, installation_id_));
        TRY(account_records::check_transfer(work, login->material_import, login->test_import, claims.can_create()));
    }

    TRY_LET(const std::string receipt, account_records::stage(connection, {issued.profile, issued.lease}));
    if (login) {
        TRY(account_records::record_account_connection(connection, receipt, login->material_import,
                                                       login->test_import));
    }
    Active account;
    account.id = receipt;
    account.identity = identity;
    account.clock = requested;
    account.refresh = issued.refresh_token;
    // The saved clock is from the request, so it can be off by the time that has passed since; 120
    // is added to that. After 30 the uncertainty is 150. If no elapsed time can be found, it stays
    // unset and account_context sets no earliest time.
    if (const auto now = lease::Clock::now()) {
        if (const auto elapsed = lease::elapsed_between(requested, *now)) account.clock_uncertainty = *elapsed + 120;
    }
    // A sign-in replaces the active account, so the old refresh token joins the revocations in the
    // same vault write that drops it. A renewal carries the export permissions over, which the
    // newly built Active would otherwise lose.
    if (login) {
        if (data.active) data.revocations.push_back(data.active->refresh);
    } else {
        account.archive_export_permissions = data.active->archive_export_permissions;
    }
    data.active = std::move(account);
    TRY(vault_.write(data));
    if (login) {
        TRY(account_records::finish_account_connection(connection, installation_id_, issued.profile, receipt,
                                                       claims.can_create()));
    }
    context_id_.reset();
    invalidated_receipt_.reset();
    // Another account has to pass account_access before its drafts are taken. A renewal keeps the
    // same identity, so typing isn't interrupted.
    if (verified_identity_ != identity) verified_identity_.reset();
    (void)account_records::keep_receipt(connection, receipt, issued.profile);
    return {};
}

// Completes a connection whose receipt is recorded but whose account isn't selected yet. With none
// pending, it tells how the selected account stands, and Waiting means that work on this device
// needs a new sign-in to be moved.
Result<LocalSession::Connection> LocalSession::finish_connection() {
    sql::Connection& connection = store_.connection();
    TRY_LET(const auto pending, account_records::pending_account_connection(connection));
    if (!pending) {
        TRY_LET(const bool selected, account_records::account_selected(connection));
        if (!selected) return Connection::None;
        if (!context_id_) return Connection::Complete;
        using library::installation::TransferWork;
        TRY_LET(const auto work, library::installation::transfer_work(connection, installation_id_));
        if (work == TransferWork::Nothing) return Connection::Complete;
        // The network alone no longer opens it: what was made here meanwhile has to be taken along.
        const bool hoped = account_notice_ == notice(LocalError::ClockUntrusted) ||
                           account_notice_ == notice(LocalError::OfflineExpired);
        // Only a notice that promised the library back with the network is replaced. One about a
        // revoked session, say, stays, as it already asks for a new sign-in.
        if (hoped)
            account_notice_ =
                "Библиотека аккаунта сохранена на этом устройстве. Войдите снова, чтобы открыть её: всё, что сделано без "
                "аккаунта, перейдёт в неё.";
        return Connection::Waiting;
    }
    const auto data = vault_.read();
    // The recorded receipt alone doesn't show that the sign-in reached its vault write. The active
    // account in the vault must have the same id.
    if (!data || !*data || !(*data)->active || (*data)->active->id != *pending) return Connection::Interrupted;
    const auto verified = verify(*(*data)->active);
    if (!verified) return Connection::Interrupted;
    TRY(account_records::finish_account_connection(connection, installation_id_, verified->profile, *pending,
                                                   verified->claims.can_create()));
    context_id_.reset();
    invalidated_receipt_.reset();
    return Connection::Finished;
}

// The refresh token moves to the revocations in the same vault write that removes the account, so
// it isn't lost in between. If that write fails, the selection is left in place.
Result<void> LocalSession::sign_out(VaultData& data) {
    if (data.active) data.revocations.push_back(std::exchange(data.active, std::nullopt)->refresh);
    data.blocked = {Blocked::SignedOut};
    TRY(vault_.write(data));
    TRY(account_records::clear_account_selection(store_.connection()));
    return {};
}

// Unlike sign_out, this leaves the account selected and queues no revocation. The stored reason
// lets account_status explain what happened.
Result<void> LocalSession::invalidate(VaultData& data, Blocked::Reason reason) {
    const auto account = std::exchange(data.active, std::nullopt);
    data.blocked = {reason};
    // Even if nothing can be written now, this account is not used again.
    invalidated_receipt_ = account ? std::optional(account->id) : std::nullopt;
    const auto written = vault_.write(data);
    // Tried even if the vault wasn't written: the account still named there then has no receipt,
    // and verify refuses it after a restart too. If the vault was written, a failed deletion is
    // passed over, as no active account refers to the receipt. If both failed, the answer is
    // Store.
    const bool removed =
        !account || store_.connection().run("DELETE FROM device_profile_receipts WHERE id = ?", account->id);
    if (!written) return std::unexpected(removed ? written.error() : LocalError(LocalError::Store));
    return {};
}

Result<void> LocalSession::remove_user_data(const std::string& user) {
    std::error_code problem;
    const auto copies = directory_ / "recovery-v1" / store::fingerprint(user);
    // symlink_status looks at the entry itself, so a link in this place isn't taken for a
    // directory. A missing directory is skipped, which lets the removal be repeated after it
    // stopped halfway.
    if (std::filesystem::is_directory(std::filesystem::symlink_status(copies, problem))) {
        std::filesystem::remove_all(copies, problem);
        if (problem) return std::unexpected(library::LibraryError::file(problem));
    }
    TRY(account_records::purge_user(store_.connection(), user));
    // Has to follow the purge, as images can be cleared away only when no row names them any more.
    TRY(library::assets::recover(store_.connection(), library_.images()));
    return {};
}

// deleted_user marks a removal that is still owed. It stays in the vault until the data is gone,
// so a failure at any step leaves the removal to be repeated.
Result<void> LocalSession::complete_account_cleanup(VaultData& data) {
    if (!data.deleted_user) return {};
    TRY(remove_user_data(*data.deleted_user));
    // The mark is taken off a copy, so data still has it if the vault can't be written.
    VaultData cleaned = data;
    cleaned.deleted_user.reset();
    TRY(vault_.write(cleaned));
    data = std::move(cleaned);
    return {};
}

}  // namespace session
