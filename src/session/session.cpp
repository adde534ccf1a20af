/*
 * Works out whether the device's own library or an account's is open, and runs interface commands
 * against it. status() decides this from the database and from a context id held in memory;
 * local_status() hands that id out, and it comes back in a LibraryContext for check() to compare.
 * On the device's own library, draft commands go to the draft functions and the others to the
 * library with a newly made access context. reading() settles the access at once but leaves the
 * query to a closure with its own connection.
 */
#include "session/session.h"

#include <utility>

#include "base/base64.h"
#include "base/identifier.h"
#include "diagnostics/report.h"
#include "library/installation_history.h"
#include "library/onboarding.h"
#include "session/account_records.h"
#include "session/lease.h"
#include "store/drafts.h"

namespace session {

namespace {

const SessionError forbidden = library::LibraryError::Forbidden;

}  // namespace

// The shape of the value picks the variant: an array of exactly three strings, such as
// ["a","b","c"], is an account key, and otherwise both local ids must be present.
decode::Result<LibraryContext> LibraryContext::decode(const Json& value) {
    if (const Json::Array* key = value.items();
        key && key->size() == 3 && (*key)[0].string() && (*key)[1].string() && (*key)[2].string()) {
        return LibraryContext{AccountKey{*(*key)[0].string(), *(*key)[1].string(), *(*key)[2].string()}};
    }
    const std::string* installation = value["installation_id"].string();
    // The id is kept in the form canonical_uuid returns, not as it was sent, because check()
    // compares it with plain string equality.
    const auto context = library::canonical_uuid(value["context_id"].text());
    if (installation && context) return LibraryContext{Local{*installation, *context}};
    return std::unexpected("data did not match any variant of untagged enum LibraryContext");
}

Json Status::json() const {
    if (const auto* local = std::get_if<Local>(&state)) {
        return Json{{"state", "local"},
                    {"installation_id", local->installation_id},
                    {"context_id", local->context_id},
                    {"account_notice", local->account_notice}};
    }
    if (const auto* ready = std::get_if<Ready>(&state)) {
        // The profile goes in as the text it already has, so it isn't rebuilt field by field here.
        return Json{{"state", "ready"},
                    {"profile", Json::verbatim(ready->profile.text())},
                    {"plan_id", ready->plan_id},
                    {"is_platform_admin", ready->is_platform_admin},
                    {"download_quota_bytes", ready->download_quota_bytes},
                    {"can_create", ready->can_create},
                    {"can_read_own", ready->can_read_own}};
    }
    const auto& locked = std::get<Locked>(state);
    return Json{{"state", "locked"}, {"can_login", locked.can_login}, {"reason", locked.reason}};
}

Json installation_limits() {
    // 262,144,000 bytes is 250 × 1024 × 1024, that is 250 MiB.
    return Json{{"media_storage_bytes", 262'144'000}, {"personal_cards", 200}, {"user_recall_items", 600}};
}

// Each step can end the opening, and a session is returned only when all have succeeded. The store
// comes first because the installation id and the library are both obtained through it.
Result<LocalSession> LocalSession::open(const std::filesystem::path& directory) {
    TRY_LET(auto store, store::Store::open(directory));
    TRY_LET(std::string installation_id, store.installation_id());
    TRY_LET(auto library, library::Library::open(store.connection(), directory));
    TRY_LET(const auto clock, lease::Clock::now());
    const transport::Server server = transport::server();
    TRY_LET(auto vault, vault::Vault::create(directory, server.origin));
    LocalSession session(directory, std::move(store), std::move(library), std::move(vault), std::move(installation_id),
                         base64::decode(server.lease_key).value_or(""));
    // The store and the library were moved into the session above, so from here they must be
    // reached through its members and not through the locals.
    TRY_LET(const library::Workspace workspace,
            session.library_.workspace(session.store_.connection(), session.installation_context(clock.wall)));
    TRY(library::onboarding::install(workspace));
    return session;
}

// Leaves the limits unset; installation_access() adds them for commands, while open() needs only
// the identity, the time and the right to edit.
library::Context LocalSession::installation_context(std::uint64_t now) const {
    library::Context context;
    context.user_id = library::installation_user;
    context.workspace_id = installation_id_;
    context.current_time = static_cast<std::int64_t>(now);
    context.can_edit = true;
    return context;
}

Result<library::Context> LocalSession::installation_access() const {
    TRY_LET(const auto clock, lease::Clock::now());
    library::Context access = installation_context(clock.wall);
    access.limits = installation_limits();
    return access;
}

// The order of the checks matters: an interrupted connection comes before everything else, then a
// local library that is already open, and only then is the account examined. A database error in
// the first or third check gives Locked, whereas an unusable account falls back to the local
// library.
Status LocalSession::status() {
    const auto locked = [](LocalError error) { return Status{Status::Locked{false, std::string(error.text())}}; };
    const auto pending = account_records::pending_account_connection(store_.connection());
    if (!pending) return locked(pending.error());
    if (*pending) return local_status("Подключение синхронизации прервалось. Данные доступны на этом устройстве.");
    // Once open, this library stays open until a sign-in or a revalidation succeeds.
    if (context_id_) return local_status(account_notice_);
    const auto selected = account_records::account_selected(store_.connection());
    if (!selected) return locked(selected.error());
    if (!*selected) return local_status(std::nullopt);
    auto account = account_status();
    // An empty error text means there is nothing to tell the user, so it becomes no notice instead
    // of a blank one.
    if (!account) return local_status(account.error().empty() ? std::nullopt : std::optional(account.error()));
    context_id_.reset();
    return {std::move(*account)};
}

Status LocalSession::local_status(std::optional<std::string> notice) {
    if (!context_id_) {
        // Held back for a run that an account was resuming: nobody works on it now.
        (void)library::installation_history::clear_learning_holds(store_.connection());
        // Made only when no id is held, so repeated calls return the same one and contexts already
        // handed out keep matching. Once the id has been reset, the next local opening gets a new
        // one and the old contexts fail in check().
        context_id_ = library::new_operation_id();
    }
    // Kept because status() returns early while the local library is open and must then repeat the
    // same notice.
    account_notice_ = std::move(notice);
    return {Status::Local{installation_id_, *context_id_, account_notice_}};
}

Result<void> LocalSession::check(const LibraryContext& context) {
    if (const auto* account = std::get_if<AccountKey>(&context.library)) return check_diagnostic_profile(*account);
    const auto& local = std::get<LibraryContext::Local>(context.library);
    // While no local library is open context_id_ is empty, and an empty optional differs from
    // every string, so any local context is refused then.
    if (local.installation_id != installation_id_ || context_id_ != local.context_id) return std::unexpected(forbidden);
    return {};
}

// Asks status() anew instead of relying on an earlier answer. That call can itself open the local
// library, and the key is then refused.
Result<void> LocalSession::check_diagnostic_profile(const AccountKey& key) {
    const Status now = status();
    const auto* ready = std::get_if<Status::Ready>(&now.state);
    if (!ready || !ready->can_read_own || !Identity::of(ready->profile).matches_key(key)) {
        return std::unexpected(forbidden);
    }
    return {};
}

Result<Json> LocalSession::diagnostic_info(const AccountKey& key) {
    TRY(check_diagnostic_profile(key));
    // The whole key is given to the check above, but the storage figures are asked for with its
    // first two parts only.
    TRY_LET(Json storage, diagnostics::storage_info(store_.connection(), key[0], key[1]));
    return storage;
}

// The outer optional tells whether this was a draft command, the inner result whether it worked. A
// failed draft command is therefore still an answer and must not be passed on to the library.
std::optional<Result<Json>> LocalSession::run_draft(const library::Command& command, const std::string& user,
                                                    const std::string& workspace) {
    using Command = library::Command;
    sql::Connection& connection = store_.connection();
    // Saving and discarding have no value to return, so success becomes a null Json.
    const auto done = [](library::Result<void> result) -> Result<Json> {
        TRY(result);
        return Json();
    };
    if (const auto* draft = std::get_if<Command::SaveDraft>(&command.request)) {
        return done(store::save_draft(connection, user, workspace, draft->id, draft->creating, draft->document));
    }
    if (const auto* draft = std::get_if<Command::ReadDraft>(&command.request)) {
        return store::read_draft(connection, user, workspace, draft->id, draft->creating);
    }
    if (const auto* draft = std::get_if<Command::DiscardDraft>(&command.request)) {
        return done(store::discard_draft(connection, user, workspace, draft->id, draft->creating));
    }
    return std::nullopt;
}

Result<Json> LocalSession::profile_library(const LibraryContext& context, library::Command command) {
    if (const auto* account = std::get_if<AccountKey>(&context.library)) {
        return account_library(*account, std::move(command));
    }
    TRY(check(context));
    if (!command.allowed_on_installation()) return std::unexpected(forbidden);
    // Drafts are tried before the access context is made, as they need neither the time nor the
    // limits. The command is only moved afterwards, so run_draft() sees it whole.
    if (auto answer = run_draft(command, library::installation_user, installation_id_)) return std::move(*answer);
    TRY_LET(const library::Context access, installation_access());
    TRY_LET(Json answer, library_.run(store_.connection(), access, std::move(command)));
    return answer;
}

Result<LocalSession::Reading> LocalSession::reading(const LibraryContext& context, const library::Command& command) {
    const auto* account = std::get_if<AccountKey>(&context.library);
    // Only the local case is checked here; for an account, account_access() in the next statement
    // does the refusing.
    if (!account) TRY(check(context));
    TRY_LET(const library::Context access, account ? account_access(*account, command) : installation_access());
    // Everything is captured by value and nothing through `this`, so the closure can run after the
    // session is let go. The access, with its time and limits, is the one settled here, not at the
    // moment of the run.
    return [library = library_, file = store_.connection().file(), access, command]() -> Result<Json> {
        // Each run opens the file again, read-only, so a command that tries to write through this
        // connection fails.
        TRY_LET(auto connection, sql::Connection::open(file, SQLITE_OPEN_READONLY));
        TRY_LET(Json answer, library.run(connection, access, command));
        return answer;
    };
}

}  // namespace session
