#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/guarded.h"
#include "library/library.h"
#include "session/error.h"
#include "session/records.h"
#include "session/transport.h"
#include "session/vault.h"
#include "store/store.h"

namespace session {

struct SyncHttp;
namespace ai {
struct AiRequest;
struct AiStatisticsQuery;
}  // namespace ai
namespace archive {
struct ArchiveHttp;
}
namespace profile {
struct ProfileHttp;
}

// Which library a command of the interface works on: an account's, or the one this device has without an account.
struct LibraryContext {
    // `context_id` is the one that the last status handed out: it stops being valid when an account takes over.
    struct Local {
        std::string installation_id;
        std::string context_id;
    };
    std::variant<AccountKey, Local> library;

    static decode::Result<LibraryContext> decode(const Json& value);
};

// Which library the interface may show now.
struct Status {
    // The library without an account. The notice tells why an account can't be used, if there is one.
    struct Local {
        std::string installation_id;
        std::string context_id;
        std::optional<std::string> account_notice;
    };
    // An account's library.
    struct Ready {
        Profile profile;
        std::optional<std::string> plan_id;
        bool is_platform_admin = false;
        std::uint64_t download_quota_bytes = 0;
        bool can_create = false;
        bool can_read_own = false;
    };
    struct Locked {
        bool can_login = false;
        std::string reason;
    };
    std::variant<Local, Ready, Locked> state;

    const Profile* account() const {
        const auto* ready = std::get_if<Ready>(&state);
        return ready ? &ready->profile : nullptr;
    }

    Json json() const;
};

// The limits of the library without an account.
Json installation_limits();

// An account whose lease holds at this moment.
struct Verified {
    lease::Claims claims;
    Profile profile;
    lease::SignedLease lease;
    std::uint64_t time = 0;  // Unix seconds by the server's clock
};

// What of the device's own work the server can take over at a sign-in.
struct Capabilities {
    bool material_import = false;
    bool test_import = false;
};

// Everything that works without a connection: the store, the library and the knowledge of whose library is open.
class LocalSession {
public:
    // Opens the profile in the data directory, which exists and belongs to the user.
    [[nodiscard]] static Result<LocalSession> open(const std::filesystem::path& directory);

    // Never fails: whatever is wrong with an account, the library of this device stays usable.
    Status status();

    // Before the process ends. Without it nothing is lost either.
    void gather() { (void)store_.gather(); }

    // Runs a library command of the interface.
    [[nodiscard]] Result<Json> profile_library(const LibraryContext& context, library::Command command);
    // The same for a command that reads for long. It is run by whoever calls what this answers, on a connection of its
    // own and without the session.
    using Reading = std::function<Result<Json>()>;
    [[nodiscard]] Result<Reading> reading(const LibraryContext& context, const library::Command& command);

    // Forbidden unless this is the library that is open. For printing, diagnostics and archives.
    [[nodiscard]] Result<void> check(const LibraryContext& context);

    // The figures of an account's storage for a diagnostics report; Forbidden unless that account is ready.
    [[nodiscard]] Result<void> check_diagnostic_profile(const AccountKey& key);
    [[nodiscard]] Result<Json> diagnostic_info(const AccountKey& key);

    // Deck archives (session/archive.cpp). The import answers what was made, or the deck that was there already.
    [[nodiscard]] Result<Json> import_archive(const LibraryContext& context, const std::filesystem::path& path);
    // Before the user is asked for a destination: whether the deck can become a file.
    [[nodiscard]] Result<void> check_local_archive_export(const LibraryContext& context, const std::string& deck);
    [[nodiscard]] Result<void> save_local_archive(const LibraryContext& context, const std::string& deck,
                                                  const std::filesystem::path& destination);

    // The server's permissions to export an account's decks here (session/archive_http.cpp), each until a moment in
    // Unix seconds. None: nothing permits it now.
    [[nodiscard]] Result<std::optional<std::uint64_t>> archive_permission_expiry(const AccountKey& key,
                                                                                 const std::string& deck);
    [[nodiscard]] Result<std::uint64_t> keep_archive_permission(const AccountKey& key, const std::string& deck,
                                                                archive::CachedPermission permission);
    [[nodiscard]] Result<void> forget_archive_permission(const AccountKey& key, const std::string& deck);

    // The account, without asking its server (session/account.cpp). None of these waits for the network.
    [[nodiscard]] LocalResult<Verified> verify(const Active& account);
    // The bill that was last fetched; an unauthorised answer unless the account is ready.
    [[nodiscard]] Result<std::optional<BillingSnapshot>> cached_billing();
    // Refused unless it is the bill of the ready account.
    [[nodiscard]] Result<void> save_billing(const BillingSnapshot& bill);
    // Whether an account's library is open, so that requests may go out in its name.
    [[nodiscard]] LocalResult<bool> account_open();
    // Removes what this device keeps of a deleted account. The mark in the vault goes last, so it's safe to repeat.
    [[nodiscard]] Result<void> complete_account_cleanup(VaultData& data);
    // Starts a sign-in.
    [[nodiscard]] Result<void> begin_connection();
    // Checks and keeps what the server issued; `data` becomes what the vault holds. With capabilities it is a sign-in,
    // which also moves this device's own work into the account, else a refresh.
    [[nodiscard]] Result<void> accept(VaultData& data, const Issued& issued, const lease::Clock& requested,
                                      const std::optional<Capabilities>& login);
    // What is left to do for the account. A sign-in that was interrupted after the vault held the account ends here.
    enum class Connection {
        None,         // nobody is signed in
        Interrupted,  // the user must sign in again
        Finished,     // just now
        Waiting,      // this device holds work that only a sign-in can move
        Complete,
    };
    [[nodiscard]] Result<Connection> finish_connection();
    // Ends the account on this device.
    [[nodiscard]] Result<void> sign_out(VaultData& data);
    [[nodiscard]] Result<void> invalidate(VaultData& data, Blocked::Reason reason);
    // The server has given the account another name or address, or has deleted it (session/requests.cpp).
    [[nodiscard]] Result<void> rename(const std::string& name, const std::string& email);
    [[nodiscard]] Result<void> forget_deleted_account(const std::string& user);

    const vault::Vault& vault() const { return vault_; }
    const std::string& installation_id() const { return installation_id_; }
    store::Store& store() { return store_; }
    library::Library& library() { return library_; }

private:
    [[nodiscard]] Result<void> remove_user_data(const std::string& user);
    // What the vault holds, if this account is the one that is signed in.
    [[nodiscard]] Result<VaultData> account_data(const AccountKey& key) const;
    [[nodiscard]] Result<Verified> archive_permission_context(const Active& account);
    [[nodiscard]] Result<library::Context> import_access(const LibraryContext& context);
    [[nodiscard]] Result<void> check_export_permission(const LibraryContext& context, const std::string& deck);
    [[nodiscard]] Result<void> write_local_archive(const LibraryContext& context, const std::string& deck,
                                                   const std::filesystem::path& target);
    LocalSession(std::filesystem::path directory, store::Store store, library::Library library, vault::Vault vault,
                 std::string installation_id, std::string lease_key)
        : directory_(std::move(directory)), store_(std::move(store)), library_(std::move(library)),
          vault_(std::move(vault)), installation_id_(std::move(installation_id)), lease_key_(std::move(lease_key)) {}

    Status local_status(std::optional<std::string> notice);
    // Ready, or why the account can't be used: a notice for the user, empty after a plain sign-out.
    std::expected<Status::Ready, std::string> account_status();
    // None: it is another command.
    std::optional<Result<Json>> run_draft(const library::Command& command, const std::string& user,
                                          const std::string& workspace);
    [[nodiscard]] Result<Json> account_library(const AccountKey& key, library::Command command);
    // Forbidden unless this account's library is the one that is open.
    [[nodiscard]] Result<library::Context> account_access(const AccountKey& key, const library::Command& command);
    [[nodiscard]] Result<library::Context> account_context(const Active& account, const Verified& verified,
                                                           bool with_lease);
    library::Context installation_context(std::uint64_t now) const;
    // For one command of the interface: with the present time and the limits.
    [[nodiscard]] Result<library::Context> installation_access() const;

    std::filesystem::path directory_;
    store::Store store_;
    library::Library library_;
    vault::Vault vault_;
    std::string installation_id_;
    std::string lease_key_;
    std::optional<std::string> context_id_;  // held while the library without an account is open
    std::optional<std::string> account_notice_;
    // Of the last account that could edit its library. It may still hand over drafts once its session has ended.
    std::optional<Identity> verified_identity_;
    std::optional<std::string> invalidated_receipt_;  // of the account that the server refused during this run
};

// The application's one session: everything that talks to the account's server. One operation at a time; none of them
// may be called while the local session is held, because they hold it themselves between their requests.
class Session {
public:
    // Setting `closing` cuts off whatever request is waiting, and refuses the next ones.
    [[nodiscard]] static Result<Session> open(const std::filesystem::path& directory,
                                              const std::atomic_bool* closing = nullptr);

    [[nodiscard]] Result<Status> login(const std::string& email, const std::string& password);
    // Works without a connection too.
    [[nodiscard]] Result<Status> logout();
    // Brings the account up to date with the server, and finishes what was interrupted.
    [[nodiscard]] Result<Status> revalidate();
    [[nodiscard]] Result<std::vector<Device>> devices();
    [[nodiscard]] Result<Status> revoke_device(const std::string& id);
    [[nodiscard]] Result<BillingSnapshot> refresh_billing();

    // Requests that the interface makes in the name of an account, which must be the one that is signed in. The answers
    // go back as they come (session/requests.cpp).
    [[nodiscard]] Result<Json> sync_http(const AccountKey& key, SyncHttp request);
    // The same, to be sent once the session is let go: others may use it meanwhile. When the server no longer takes the
    // access token, the answer is an unauthorised one, and sync_http gets a new token.
    [[nodiscard]] Result<std::function<Result<Json>()>> prepared_sync_http(const AccountKey& key, SyncHttp request);
    [[nodiscard]] Result<Json> ai_request(const AccountKey& key, const ai::AiRequest& request);
    [[nodiscard]] Result<Json> ai_statistics(const AccountKey& key, const ai::AiStatisticsQuery& query);
    [[nodiscard]] Result<Json> profile_http(const AccountKey& key, const profile::ProfileHttp& request);
    [[nodiscard]] Result<Json> archive_http(const AccountKey& key, const archive::ArchiveHttp& request);
    // Fetches an archive that the server has made.
    [[nodiscard]] Result<void> download_archive(const AccountKey& key, const std::string& export_id,
                                                const std::filesystem::path& destination);

    // Every other request in the name of the account. Refreshes the access token when needed and sends once more when
    // the server wants a new one; without an open account the answer is an unauthorised one.
    using Send =
        std::function<Result<Json>(const transport::Transport& transport, const transport::Credentials& credentials)>;
    [[nodiscard]] Result<Json> authorized_with(const Send& send);
    [[nodiscard]] Result<Json> authorized_at(const std::string& method, std::string_view scope, std::string_view path,
                                             const std::optional<Json>& body = std::nullopt);
    // Below "/device-sessions".
    [[nodiscard]] Result<Json> authorized(const std::string& method, std::string_view path,
                                          const std::optional<Json>& body = std::nullopt);

    // `data` is what was just read from the vault, and stays equal to it.
    [[nodiscard]] Result<void> refresh(VaultData& data);
    [[nodiscard]] Result<void> invalidate(VaultData& data, Blocked::Reason reason);
    // What the vault holds; an unauthorised answer when it is empty.
    [[nodiscard]] Result<VaultData> vault_data() const;

    // Held for short steps, never across a request to the server.
    Guarded<LocalSession>& local() const { return *local_; }
    std::int64_t opened_schema_version() const { return schema_version_; }

private:
    struct Access {
        std::string token;
        std::uint64_t expires_at = 0;
    };

    Session(LocalSession local, transport::Transport transport, std::int64_t schema_version,
            const std::atomic_bool* closing)
        : local_(std::make_unique<Guarded<LocalSession>>(std::move(local))), transport_(std::move(transport)),
          schema_version_(schema_version), closing_(closing) {}

    template <typename Work>
    auto with_local(Work&& work) const -> std::invoke_result_t<Work, LocalSession&> {
        auto local = local_->lock();
        if (!local) return std::unexpected(SessionError(SessionError::Unavailable{}));
        return work(**local);
    }
    [[nodiscard]] Result<Status> status() const;
    [[nodiscard]] Result<void> check_account(const AccountKey& key) const;
    // What the vault holds, with an access token that holds as well.
    [[nodiscard]] Result<VaultData> open_access();
    [[nodiscard]] Result<Json> refresh_archive_permission(const AccountKey& key, const std::string& deck);
    [[nodiscard]] Result<void> accept(VaultData& data, const Issued& issued, const lease::Clock& requested,
                                      const std::optional<Capabilities>& login);
    [[nodiscard]] Result<Capabilities> capabilities(const transport::Credentials& credentials) const;
    // Tells the server of the oldest session that ended here.
    [[nodiscard]] Result<void> deliver_revocation(VaultData& data,
                                                  std::optional<std::chrono::seconds> patience = std::nullopt);
    [[nodiscard]] Result<Json> send_authorized(const VaultData& data, const Send& send) const;

    std::unique_ptr<Guarded<LocalSession>> local_;
    transport::Transport transport_;
    std::optional<Access> access_;  // lives in memory only
    std::int64_t schema_version_;
    const std::atomic_bool* closing_;
};

// What a file of the system tells about this device, at most 100 characters; the fallback when it tells nothing.
std::string system_label(const std::filesystem::path& path, std::string_view fallback);

// The server's answer as one of the records, or as nothing; what doesn't read is an unusable answer.
template <typename Record>
Result<Record> read_answer(const Json& answer) {
    auto record = Record::decode(answer);
    if (!record) return std::unexpected(SessionError::Unavailable{});
    return std::move(*record);
}
inline Result<void> read_nothing(const Json& answer) {
    if (!answer.is_null()) return std::unexpected(SessionError::Unavailable{});
    return {};
}

}  // namespace session
