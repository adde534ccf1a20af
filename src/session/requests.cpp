// The interface's own requests to the account's server. Each names the account it means: by the time it is sent,
// another one may be signed in.
#include "session/account_records.h"
#include "session/ai_http.h"
#include "session/profile_http.h"
#include "session/session.h"
#include "session/sync_http.h"

namespace session {

namespace {

// What the server answers to a change of name. It carries the email as well, so the local copy of
// both is renewed together.
struct UpdatedProfile {
    std::string name;
    std::string email;

    static decode::Result<UpdatedProfile> decode(const Json& value) {
        static const auto reader = decode::record("struct UpdatedProfile", decode::field("name", &UpdatedProfile::name),
                                                  decode::field("email", &UpdatedProfile::email));
        return reader(value);
    }
};

}  // namespace

// Compares the key with the active identity in the vault's recent data. User, workspace and device
// must all be equal: the same user in another workspace is refused. No vault data and no active
// account give the same unauthorised error as a different account.
Result<void> Session::check_account(const AccountKey& key) const {
    TRY_LET(const auto data, with_local([](LocalSession& local) -> Result<std::optional<VaultData>> {
                TRY_LET(auto data, local.vault().recent());
                return data;
            }));
    if (!data || !data->active || !data->active->identity.matches_key(key)) {
        return std::unexpected(SessionError::unauthorised());
    }
    return {};
}

Result<Json> Session::sync_http(const AccountKey& key, SyncHttp request) {
    // Checked before the request is taken apart, so a request for another account fails as
    // unauthorised even if its parts are invalid too.
    TRY(check_account(key));
    TRY_LET(const ServerRequest parts, std::move(request).parts());
    return authorized_at(parts.method, "/sync", parts.path, parts.body);
}

// Prepares a request now and lets the caller send it later. The account check uses the very data
// that open_access() returned, and the key for the credentials comes from it too, so both belong
// to one reading.
Result<std::function<Result<Json>()>> Session::prepared_sync_http(const AccountKey& key, SyncHttp request) {
    TRY_LET(const VaultData data, open_access());
    if (!data.active || !data.active->identity.matches_key(key)) return std::unexpected(SessionError::unauthorised());
    TRY_LET(ServerRequest parts, std::move(request).parts());
    // The function captures copies and not the Session, so a later change of account doesn't alter
    // what it sends. It keeps the token it was prepared with and calls the transport directly,
    // without going through authorized_at.
    return [transport = transport_, credentials = transport::Credentials{access_->token, data.key},
            parts = std::move(parts)] {
        return transport.send_at(parts.method, "/sync", parts.path, credentials, parts.body);
    };
}

Result<Json> Session::ai_request(const AccountKey& key, const ai::AiRequest& request) {
    TRY(check_account(key));
    TRY_LET(const std::string address, request.address());
    return authorized(request.method, address, request.body);
}

Result<Json> Session::ai_statistics(const AccountKey& key, const ai::AiStatisticsQuery& query) {
    TRY(check_account(key));
    TRY_LET(const std::string address, query.address());
    return authorized("GET", address);
}

// Tests the alternatives one by one. Changes of name and password and the deletion also update
// local state and return null; the others return the server's answer as it came.
Result<Json> Session::profile_http(const AccountKey& key, const profile::ProfileHttp& request) {
    using Request = profile::ProfileHttp;
    TRY(check_account(key));
    if (const auto* change = std::get_if<Request::UpdateName>(&request.request)) {
        TRY_LET(const Json answer, authorized("PATCH", "/profile", Json{{"name", change->name}}));
        TRY_LET(const UpdatedProfile updated, read_answer<UpdatedProfile>(answer));
        // Stores the name and email from the answer, not the name that was asked for, so the local
        // receipt follows what the server holds.
        TRY(with_local([&](LocalSession& local) { return local.rename(updated.name, updated.email); }));
        return nullptr;
    }
    if (const auto* change = std::get_if<Request::UpdateNotificationSettings>(&request.request)) {
        Json changes = Json::array();
        // The binding goes by position, so it relies on the order of members in
        // NotificationChange. Swapping its two strings there would still compile and would send
        // each under the other's key.
        for (const auto& [category, channel, enabled] : change->changes) {
            changes.push_back(Json{{"category", category}, {"channel", channel}, {"enabled", enabled}});
        }
        return authorized("PATCH", "/profile/notification-settings", Json{{"changes", std::move(changes)}});
    }
    if (const auto* change = std::get_if<Request::RequestEmailChange>(&request.request)) {
        return authorized("POST", "/profile/email-change",
                          Json{{"current_password", change->current_password}, {"new_email", change->new_email}});
    }
    if (const auto* change = std::get_if<Request::UpdatePassword>(&request.request)) {
        TRY_LET(const Json answer, authorized("PUT", "/profile/password",
                                              Json{{"current_password", change->current_password},
                                                   {"password", change->password},
                                                   {"password_confirmation", change->password_confirmation}}));
        TRY(read_nothing(answer));
        // The user shows the new password to this device as to any other.
        TRY_LET(VaultData data, vault_data());
        // Reached only once the server's answer has been read without error; a failed password
        // change returns earlier and leaves the sign-in as it was.
        TRY(invalidate(data, Blocked::Revalidation));
        return nullptr;
    }
    if (const auto* deletion = std::get_if<Request::DeleteAccount>(&request.request)) {
        TRY_LET(const Json answer,
                authorized("DELETE", "/account", Json{{"current_password", deletion->current_password}}));
        // Any other status counts as a failed deletion, and nothing local is removed.
        if (answer["status"] != Json("ok")) return std::unexpected(SessionError::Unavailable{});
        access_.reset();
        // The first element of an AccountKey is the user, which is what the local removal goes by.
        TRY(with_local([&](LocalSession& local) { return local.forget_deleted_account(key[0]); }));
        return nullptr;
    }
    // Left for NotificationSettings, the one alternative not tested above. A new alternative
    // without its own branch would also end here and be sent as this GET.
    return authorized("GET", "/profile/notification-settings");
}

// A receipt is named by the hash of its text, so a new name means a new receipt and not an edit of
// the old one. It is staged first, and only then does the vault record its id: until that write,
// the vault still names the old receipt. The result of keep_receipt is ignored because the vault
// has already been switched by then.
Result<void> LocalSession::rename(const std::string& name, const std::string& email) {
    TRY_LET(auto data, vault_.read());
    if (!data || !data->active) return std::unexpected(SessionError::unauthorised());
    sql::Connection& connection = store_.connection();
    TRY_LET(Receipt receipt, account_records::receipt(connection, data->active->id));
    receipt.profile.name = name;
    receipt.profile.email = email;
    TRY_LET(data->active->id, account_records::stage(connection, receipt));
    TRY(vault_.write(*data));
    (void)account_records::keep_receipt(connection, data->active->id, receipt.profile);
    return {};
}

// Three cases: a vault that reads but has no active account is refused; one with an active account
// is marked and then cleaned up; one that can't be read doesn't stop the removal of the user's
// data.
Result<void> LocalSession::forget_deleted_account(const std::string& user) {
    const auto stored = vault_.read();
    if (stored && (!*stored || !(*stored)->active)) return std::unexpected(SessionError::unauthorised());
    verified_identity_.reset();
    if (stored) {
        // The first star opens the Result and the second the optional; the test above has shown
        // that both hold something. A copy is needed, as stored is const.
        VaultData data = **stored;
        // Taken before active is reset below, since the id goes with it.
        invalidated_receipt_ = data.active->id;
        // The mark comes first: whatever interrupts the removal, the next sign-in finishes it.
        data.deleted_user = user;
        data.active.reset();
        data.blocked = {Blocked::SignedOut};
        // If the mark can't be written, control falls through to the direct removal below.
        if (vault_.write(data)) return complete_account_cleanup(data);
    }
    // No keyring to put the mark into. The account is gone all the same, so what is here of it goes now; the server
    // refuses what the keyring still holds.
    return remove_user_data(user);
}

}  // namespace session
