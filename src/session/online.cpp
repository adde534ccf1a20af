// What the session asks the account's server. The local session is held for the steps between the requests only.
#include <glib.h>
#include <sodium.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <chrono>
#include <fstream>
#include <iterator>

#include "base/identifier.h"
#include "base/text.h"
#include "config/context.h"
#include "library/installation.h"
#include "session/account_records.h"
#include "session/session.h"

namespace session {

namespace {

// Goes by the server's code alone. Callers test the status themselves.
bool says_revoked(const SessionError& error) {
    const auto* remote = std::get_if<SessionError::Remote>(&error.cause());
    return remote && remote->error.code == "device_revoked";
}

// The server knows a device by 32 random bytes.
VaultData new_device() {
    std::array<unsigned char, 32> bytes{};
    randombytes_buf(bytes.data(), bytes.size());
    // sodium_bin2hex writes two digits for each byte and a closing zero: 65 characters for 32
    // bytes. The zero is removed below, which leaves 64.
    std::string text(bytes.size() * 2 + 1, '\0');
    sodium_bin2hex(text.data(), text.size(), bytes.data(), bytes.size());
    text.pop_back();
    VaultData data;
    data.key = std::move(text);
    return data;
}

}  // namespace

// A file that can't be read gives empty content and so the fallback, as does one with only white
// space.
std::string system_label(const std::filesystem::path& path, std::string_view fallback) {
    std::ifstream file(path);
    const std::string content(std::istreambuf_iterator<char>(file), {});
    // Checked before trimming and cutting, so that those work on valid UTF-8.
    if (!g_utf8_validate(content.data(), static_cast<gssize>(content.size()), nullptr)) return std::string(fallback);
    const std::string_view label = text::start(text::trimmed(content), 100);
    return std::string(label.empty() ? fallback : label);
}

Result<Session> Session::open(const std::filesystem::path& directory, const std::atomic_bool* closing) {
    TRY_LET(auto transport, transport::Transport::create(transport::server(), closing));
    TRY_LET(auto local, LocalSession::open(directory));
    // Read here because the next line moves `local` into the session.
    TRY_LET(const std::int64_t version, local.store().schema_version());
    return Session(std::move(local), std::move(transport), version, closing);
}

Result<Status> Session::status() const {
    return with_local([](LocalSession& local) -> Result<Status> { return local.status(); });
}

// Succeeds for a device without an active account too, since its key and its undelivered
// revocations are still of use. Callers must test `active` themselves.
Result<VaultData> Session::vault_data() const {
    return with_local([](LocalSession& local) -> Result<VaultData> {
        TRY_LET(auto data, local.vault().read());
        if (!data) return std::unexpected(SessionError::unauthorised());
        return std::move(*data);
    });
}

// Begins the connection locally, reads the vault, asks the server and only then accepts the
// answer. A failure on the way returns before accept, so no access token is kept.
Result<Status> Session::login(const std::string& email, const std::string& password) {
    TRY_LET(const vault::Vault vault, with_local([](LocalSession& local) -> Result<vault::Vault> {
                TRY(local.begin_connection());
                return local.vault();
            }));
    // The user may be asked to unlock the keyring; their library goes on working meanwhile.
    TRY_LET(auto stored, vault.read_for_login(closing_));
    // Stored data is used again, so the device keeps its key from one login to the next. A new key
    // is made only when the vault holds nothing.
    VaultData data = stored ? std::move(*stored) : new_device();
    // Done before the request: if it fails, the server hasn't opened a session yet.
    TRY(with_local([&](LocalSession& local) { return local.complete_account_cleanup(data); }));

    // Sampled before sending, so the time that the server takes counts against the lease.
    TRY_LET(const lease::Clock requested, lease::Clock::now());
    const Json body{{"app_version", config::version},
                    {"device_key", data.key},
                    {"email", email},
                    {"name", system_label("/proc/sys/kernel/hostname", "Устройство Linux")},
                    {"os_version", system_label("/proc/sys/kernel/osrelease", "Linux")},
                    {"password", password},
                    {"platform", "linux"},
                    {"protocol_version", 1}};
    TRY_LET(const Json answer, transport_.send_at("POST", "/device-sessions", "/login", std::nullopt, body));
    TRY_LET(const Issued issued, read_answer<Issued>(answer));
    // The new token is passed directly, because access_ isn't set until accept.
    TRY_LET(const Capabilities server, capabilities({issued.access_token, data.key}));
    TRY(accept(data, issued, requested, server));
    return status();
}

// Asked only when there is something to move.
Result<Capabilities> Session::capabilities(const transport::Credentials& credentials) const {
    using library::installation::TransferWork;
    TRY_LET(const auto work, with_local([](LocalSession& local) -> Result<TransferWork> {
                return library::installation::transfer_work(local.store().connection(), local.installation_id());
            }));
    // Saves a request. The default value goes to accept just as an answer from the server would.
    if (work == TransferWork::Nothing) return Capabilities{};
    const Json question{{"generationOnly", true},
                        {"projections", Json{{"card", 1}, {"deck", 1}, {"folder", 1}, {"route", 1}}},
                        {"protocolVersion", 1}};
    TRY_LET(const Json answer, transport_.send_at("POST", "/sync", "/bootstrap", credentials, question));
    const Json& able = answer["capabilities"];
    // Only the value 1 counts as able. Another version, such as 2, reads as not able.
    return Capabilities{able["localReviewImport"] == Json(1), able["localTestImport"] == Json(1)};
}

// The local session takes the answer first. If that fails, the new token isn't kept and access_
// stays as it was. `login` is set by a login only; a refresh passes none.
Result<void> Session::accept(VaultData& data, const Issued& issued, const lease::Clock& requested,
                             const std::optional<Capabilities>& login) {
    TRY(with_local([&](LocalSession& local) { return local.accept(data, issued, requested, login); }));
    access_ = Access{issued.access_token, issued.access_expires_at};
    return {};
}

// Exchanges the refresh token for a new access token and lease. `data` must be the current vault
// data, since this writes it back.
Result<void> Session::refresh(VaultData& data) {
    if (!data.active) return std::unexpected(SessionError::unauthorised());
    // Kept before it is sent: when the answer is lost, the same request gets it once more. With another id the server
    // would take the old token for a stolen one.
    if (!data.active->pending) {
        TRY_LET(const lease::Clock now, lease::Clock::now());
        // The clock is stored with the id because a repeated request may bring the answer to the
        // first one. The lease is then as old as the first attempt, not the last.
        data.active->pending = Pending{library::new_operation_id(), now};
        TRY(with_local([&](LocalSession& local) -> Result<void> {
            TRY(local.vault().write(data));
            return {};
        }));
    }
    // A copy, because accept gets `data` to change while the clock of this request is still
    // needed.
    const Pending pending = *data.active->pending;
    const Json body{{"app_version", config::version},
                    {"device_key", data.key},
                    {"protocol_version", 1},
                    {"refresh_token", data.active->refresh},
                    {"request_id", pending.id}};
    const auto answer = transport_.send_at("POST", "/device-sessions", "/refresh", std::nullopt, body);
    if (!answer) {
        const SessionError& error = answer.error();
        // These two end the session on this device. After any other failure `pending` stays, and
        // the next refresh repeats the request under the same id.
        if (error.has_status(401) || error.has_status(409)) {
            TRY(invalidate(data, says_revoked(error) ? Blocked::Revoked : Blocked::Revalidation));
        }
        return std::unexpected(error);
    }
    TRY_LET(const Issued issued, read_answer<Issued>(*answer));
    return accept(data, issued, pending.clock, std::nullopt);
}

// The token goes first, so no request is sent with it even if the local step fails.
Result<void> Session::invalidate(VaultData& data, Blocked::Reason reason) {
    access_.reset();
    return with_local([&](LocalSession& local) { return local.invalidate(data, reason); });
}

// The local sign-out comes first and needs no connection. Telling the server gets three seconds,
// and its failure doesn't undo the sign-out.
Result<Status> Session::logout() {
    TRY_LET(VaultData data, vault_data());
    TRY(with_local([&](LocalSession& local) { return local.sign_out(data); }));
    access_.reset();
    (void)deliver_revocation(data, std::chrono::seconds(3));  // without a connection the next revalidation tells it
    return status();
}

// Delivers at most one revocation, the oldest. An empty queue is a success.
Result<void> Session::deliver_revocation(VaultData& data, std::optional<std::chrono::seconds> patience) {
    if (data.revocations.empty()) return {};
    const auto answer =
        transport_.send_at("DELETE", "/device-sessions", "/current",
                           transport::Credentials{data.revocations.front(), data.key}, std::nullopt, patience);
    // A token that the server refuses is of no use to anybody. Kept, it would hold back all later ones.
    if (answer) {
        TRY(read_nothing(*answer));
    } else if (!answer.error().has_status(401)) {
        return std::unexpected(answer.error());
    }
    // Removed only once the server has answered. If the answer or the write below is lost, the
    // token is still in the vault and is sent again next time.
    data.revocations.erase(data.revocations.begin());
    return with_local([&](LocalSession& local) -> Result<void> {
        TRY(local.vault().write(data));
        return {};
    });
}

// Goes on to the server only when the local session reports Complete. The other outcomes end with
// the present status: Finished also drops the access token, and None tries to deliver one waiting
// revocation.
Result<Status> Session::revalidate() {
    using Connection = LocalSession::Connection;
    TRY_LET(const Connection connection, with_local([](LocalSession& local) { return local.finish_connection(); }));
    if (connection == Connection::Finished) access_.reset();
    if (connection == Connection::None) {
        // Failures are ignored here, because vault_data also fails when nobody has signed in on
        // this device.
        if (auto data = vault_data()) (void)deliver_revocation(*data);
    }
    if (connection != Connection::Complete) return status();

    TRY_LET(auto stored, with_local([](LocalSession& local) -> Result<std::optional<VaultData>> {
                TRY_LET(auto data, local.vault().read());
                return data;
            }));
    if (!stored) return status();
    VaultData& data = *stored;
    TRY(with_local([&](LocalSession& local) { return local.complete_account_cleanup(data); }));
    (void)deliver_revocation(data);
    // The vault may hold just the device key and revocations, with no account to refresh.
    if (!data.active) return status();
    // Asked even if the access token is still good, because this is also how a new lease is
    // fetched.
    TRY(refresh(data));
    // The answer to a request from before a restart of the computer is timed by a clock that is gone.
    const auto verified = with_local([&](LocalSession& local) -> Result<void> {
        TRY(local.verify(*data.active));
        return {};
    });
    // One more try, not a loop. It helps only with a new clock, which refresh samples when `data`
    // holds no pending request.
    if (!verified) TRY(refresh(data));
    return status();
}

// On success access_ is set and the returned data belongs to it. Callers should use this data
// rather than an older copy, since a refresh may have changed it.
Result<VaultData> Session::open_access() {
    TRY_LET(const bool open, with_local([](LocalSession& local) -> Result<bool> {
                TRY_LET(const bool open, local.account_open());
                return open;
            }));
    if (!open) return std::unexpected(SessionError::unauthorised());
    TRY_LET(auto stored, with_local([](LocalSession& local) -> Result<std::optional<VaultData>> {
                TRY_LET(auto data, local.vault().recent());
                return data;
            }));
    if (!stored || !stored->active) return std::unexpected(SessionError::unauthorised());
    VaultData& data = *stored;

    const auto time = with_local([&](LocalSession& local) -> Result<std::uint64_t> {
        TRY_LET(const Verified verified, local.verify(*data.active));
        return verified.time;
    });
    // A time that can't be verified counts like an expired token. The comparison includes the last
    // second: with expires_at 5,000 and a time of 5,000 the token is renewed.
    if (!access_ || !time || access_->expires_at <= *time) TRY(refresh(data));
    return std::move(data);
}

// `send` may run twice, so it must be repeatable. A 401 leads to one refresh and one more attempt;
// other errors go straight to the caller.
Result<Json> Session::authorized_with(const Send& send) {
    TRY_LET(VaultData data, open_access());
    auto answer = send_authorized(data, send);
    // A revoked device isn't retried, since a new token can't help it.
    if (!answer && answer.error().has_status(401) && !says_revoked(answer.error())) {
        TRY(refresh(data));
        answer = send_authorized(data, send);
    }
    // Stands after the retry so that it covers both attempts. The caller still gets the server's
    // 401.
    if (!answer && answer.error().has_status(401) && says_revoked(answer.error())) {
        TRY(invalidate(data, Blocked::Revoked));
    }
    return answer;
}

// Reads access_ at each attempt, so the second one goes out with the token that refresh has just
// put there.
Result<Json> Session::send_authorized(const VaultData& data, const Send& send) const {
    if (!access_) return std::unexpected(SessionError::unauthorised());
    return send(transport_, {access_->token, data.key});
}

Result<Json> Session::authorized_at(const std::string& method, std::string_view scope, std::string_view path,
                                    const std::optional<Json>& body) {
    return authorized_with([&](const transport::Transport& transport, const transport::Credentials& credentials) {
        return transport.send_at(method, scope, path, credentials, body);
    });
}

// Callers leave `/device-sessions` out of the path because it is passed as the scope. devices()
// therefore gives an empty path.
Result<Json> Session::authorized(const std::string& method, std::string_view path, const std::optional<Json>& body) {
    return authorized_at(method, "/device-sessions", path, body);
}

Result<std::vector<Device>> Session::devices() {
    TRY_LET(const Json answer, authorized("GET", ""));
    TRY_LET(Devices devices, read_answer<Devices>(answer));
    return std::move(devices.devices);
}

Result<Status> Session::revoke_device(const std::string& id) {
    const auto plain = [](unsigned char c) { return c < 128 && std::isalnum(c) != 0; };
    // The id goes into the path, so only 26 ASCII letters and digits pass. The test below 128
    // keeps the result independent of the locale.
    if (id.size() != 26 || !std::ranges::all_of(id, plain)) return std::unexpected(SessionError::Unavailable{});
    TRY_LET(const Json answer, authorized("DELETE", "/" + id));
    TRY(read_nothing(answer));
    // Read after the request, which may have refreshed the session and written new tokens. An
    // older copy would put the old ones back when invalidate gets it.
    TRY_LET(VaultData data, vault_data());
    // Revoking the device in use also ends the session here, without waiting for the next 401.
    if (data.active && data.active->identity.device == id) TRY(invalidate(data, Blocked::Revoked));
    return status();
}

// The snapshot is returned only after it was saved, so what the interface shows is also what the
// local session was given.
Result<BillingSnapshot> Session::refresh_billing() {
    TRY_LET(const Status now, status());
    if (!now.account()) return std::unexpected(SessionError::unauthorised());
    TRY_LET(const Json answer, authorized("GET", "/billing"));
    TRY_LET(BillingSnapshot bill, read_answer<BillingSnapshot>(answer));
    TRY(with_local([&](LocalSession& local) { return local.save_billing(bill); }));
    return bill;
}

}  // namespace session
