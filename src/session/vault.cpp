/*
 * Keeps one record for each pair of profile directory and server address in the Secret Service,
 * through libsecret's blocking calls. Each operation makes one Patience, whose thread cancels
 * those calls when time runs out or the application closes. Reads go through read_patiently, which
 * repeats read_once over a fresh connection after some failures. The outcome of read and write
 * goes into the shared Recent, from which recent answers for a few seconds; read_for_login leaves
 * that memory alone.
 */
#define SECRET_API_SUBJECT_TO_CHANGE  // finding an item without loading every one that matches
#include "session/vault.h"

#include <libsecret/secret.h>

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "config/context.h"

namespace session::vault {

namespace {

// The function is part of the type, so the deleter holds no data. unique_ptr doesn't call it for
// null, which g_object_unref wouldn't accept.
template <auto release>
struct Release {
    template <typename T>
    void operator()(T* value) const {
        release(value);
    }
};
template <typename T>
using Object = std::unique_ptr<T, Release<g_object_unref>>;
using Paths = std::unique_ptr<char*, Release<g_strfreev>>;
using Attributes = std::unique_ptr<GHashTable, Release<g_hash_table_unref>>;
using Secret = std::unique_ptr<SecretValue, Release<secret_value_unref>>;

// Passed where GLib wants a GError** and freed at the end of the scope. GLib expects a null error
// on entry, so each call needs a Problem of its own.
struct Problem {
    GError* error = nullptr;
    ~Problem() { g_clear_error(&error); }
    operator GError**() { return &error; }
};

// Items are matched by these attributes and not by the schema's name. Renaming one would leave the
// items already stored unfound. The entry with a null name ends the list.
const SecretSchema schema = {"ru.sorvela.desktop.Session",
                             SECRET_SCHEMA_DONT_MATCH_NAME,
                             {{"application", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {"profile", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {"api", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {"purpose", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {nullptr, SECRET_SCHEMA_ATTRIBUTE_STRING}},
                             0,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr};

// The four pairs together pick out the item, so reading, clearing and writing must all build them
// here. The final nullptr ends the variable argument list.
Attributes attributes(const std::string& profile, const std::string& api) {
    return Attributes(secret_attributes_build(&schema, "application", config::identifier, "profile", profile.c_str(),
                                              "api", api.c_str(), "purpose", "device-session-v1", nullptr));
}

// Cuts off a call to the keyring that takes too long, or that waits for a user who is closing the application.
class Patience {
public:
    // With a limit of 5 s the thread cancels at the first look after that, about 100 ms late at
    // most. It holds `this`, so a Patience must stay where it was made.
    Patience(std::optional<std::chrono::milliseconds> limit, const std::atomic_bool* closing)
        : watcher_([this, limit, closing](const std::stop_token& stop) {
              const auto start = std::chrono::steady_clock::now();
              std::mutex mutex;
              std::condition_variable_any done;
              for (std::unique_lock lock(mutex); !stop.stop_requested();) {
                  // The predicate is never true: the wait ends after 100 ms or as soon as a stop
                  // is requested, so a quick call isn't held up by its watcher.
                  done.wait_for(lock, stop, std::chrono::milliseconds(100), [] { return false; });
                  const bool late = limit && std::chrono::steady_clock::now() - start > *limit;
                  if (late || (closing && *closing)) return g_cancellable_cancel(cancellable_.get());
              }
          }) {}

    operator GCancellable*() const { return cancellable_.get(); }
    bool ended() const { return g_cancellable_is_cancelled(cancellable_.get()); }

private:
    // Must stay above watcher_: it exists before the thread starts, and is released only after the
    // jthread's destructor has stopped and joined it.
    Object<GCancellable> cancellable_{g_cancellable_new()};
    std::jthread watcher_;
};

// The library waits for these.
constexpr std::chrono::seconds answer_time{5};

// The window asks for the session's state more often, and that always reads: a keyring locked meanwhile is noticed.
constexpr std::chrono::seconds recent_time{3};

LocalResult<Object<SecretService>> connect(const Patience& patience) {
    Object<SecretService> service(secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, patience, nullptr));
    if (!service) return std::unexpected(LocalError::VaultUnavailable);
    return service;
}

// Decides what a locked item means: VaultLocked at once, or an attempt to unlock it that may show
// the user a dialog.
enum class Prompt { Never, Allowed };

// One attempt: finds the item's path, unlocks it if permitted, then loads and parses its secret.
// No match is a success without data.
LocalResult<std::optional<VaultData>> read_once(GHashTable* wanted, Prompt prompt, const Patience& patience) {
    TRY_LET(const auto service, connect(patience));
    char** unlocked = nullptr;
    char** locked = nullptr;
    if (!secret_service_search_for_dbus_paths_sync(service.get(), &schema, wanted, patience, &unlocked, &locked,
                                                   nullptr)) {
        return std::unexpected(LocalError::VaultUnavailable);
    }
    const Paths open_items(unlocked);
    const Paths locked_items(locked);
    const auto count = [](const Paths& paths) { return paths ? g_strv_length(paths.get()) : 0; };
    if (count(open_items) + count(locked_items) == 0) return std::nullopt;
    // Nothing tells which of several matches is the current one. One open and one locked item also
    // count as two.
    if (count(open_items) + count(locked_items) > 1) return std::unexpected(LocalError::VaultInvalid);

    const char* item = nullptr;
    Paths opened;
    if (count(open_items) == 1) {
        item = open_items.get()[0];
    } else {
        if (prompt == Prompt::Never) return std::unexpected(LocalError::VaultLocked);
        char** now_open = nullptr;
        const char* paths[] = {locked_items.get()[0], nullptr};
        // Answers how many were unlocked. One path was asked for, so anything but 1 means that the
        // item is still closed, for instance after a dismissed dialog.
        const int number = secret_service_unlock_dbus_paths_sync(service.get(), paths, patience, &now_open, nullptr);
        opened.reset(now_open);
        if (number != 1) return std::unexpected(LocalError::VaultLocked);
        item = locked_items.get()[0];
    }

    Problem problem;
    const Secret secret(secret_service_get_secret_for_dbus_path_sync(service.get(), item, patience, problem));
    if (!secret) {
        const bool locked_meanwhile = g_error_matches(problem.error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED);
        if (locked_meanwhile) return std::unexpected(LocalError::VaultLocked);
        // libsecret's own errors count as a bad item, the rest, such as a D-Bus failure or a
        // cancelled call, as an unavailable keyring. read_patiently allows the two different
        // numbers of attempts.
        return std::unexpected(problem.error && problem.error->domain == SECRET_ERROR ? LocalError::VaultInvalid
                                                                                      : LocalError::VaultUnavailable);
    }
    gsize length = 0;
    const char* text = secret_value_get(secret.get(), &length);
    auto data = read_record<VaultData>(std::string_view(text, length));
    if (!data) return std::unexpected(LocalError::VaultInvalid);
    return std::move(*data);
}

// A keyring that has just been started, or that lost our connection, answers the next time.
LocalResult<std::optional<VaultData>> read_patiently(GHashTable* wanted, Prompt prompt, const Patience& patience) {
    // Counted apart: two failures as unavailable or three as invalid end the loop. Unavailable,
    // invalid, invalid and then either one makes four attempts, the longest run. VaultLocked is
    // never repeated.
    int unavailable = 0;
    int invalid = 0;
    while (true) {
        auto data = read_once(wanted, prompt, patience);
        // Once cancelled, the same cancellable would fail the next attempt too.
        if (data || patience.ended()) return data;
        if (data.error() == LocalError::VaultUnavailable && ++unavailable < 2) {
            // Drops libsecret's shared service object; otherwise connect would get the same broken
            // one again.
            secret_service_disconnect();
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        } else if (data.error() == LocalError::VaultInvalid && ++invalid < 3) {
            secret_service_disconnect();
        } else {
            return data;
        }
    }
}

}  // namespace

LocalResult<Vault> Vault::create(const std::filesystem::path& directory, std::string api) {
    // The path becomes an attribute sent over D-Bus, whose strings must be UTF-8. It is used as
    // spelled: another spelling of the same directory names another item.
    if (!g_utf8_validate(directory.c_str(), -1, nullptr)) return std::unexpected(LocalError::Store);
    return Vault(directory.string(), std::move(api));
}

LocalResult<std::optional<VaultData>> Vault::read() const {
    const Patience patience(answer_time, nullptr);
    auto data = read_patiently(attributes(profile_, api_).get(), Prompt::Never, patience);
    // A failure or a missing item clears the memory, so recent can't go on serving a record after
    // the keyring was found locked.
    remember(data ? *data : std::nullopt);
    return data;
}

LocalResult<std::optional<VaultData>> Vault::recent() const {
    {
        // Held only within these braces: read ends in remember, which takes the same mutex and
        // would otherwise deadlock. A record 2 s old is returned, one of 3 s is read again.
        const std::lock_guard lock(recent_->mutex);
        const auto age = std::chrono::steady_clock::now() - recent_->time;
        if (recent_->data && age < recent_time) return recent_->data;
    }
    return read();
}

// Copies of a Vault share recent_, so what one learns or forgets holds for them all.
void Vault::remember(std::optional<VaultData> data) const {
    const std::lock_guard lock(recent_->mutex);
    recent_->data = std::move(data);
    recent_->time = std::chrono::steady_clock::now();
}

LocalResult<std::optional<VaultData>> Vault::read_for_login(const std::atomic_bool* closing) const {
    const Attributes wanted = attributes(profile_, api_);
    // No time limit, since a person may be typing a password; only `closing` cuts it short. The
    // same Patience covers the removal below.
    const Patience patience(std::nullopt, closing);
    auto data = read_patiently(wanted.get(), Prompt::Allowed, patience);
    if (data || data.error() != LocalError::VaultInvalid) return data;
    // Nobody can read it any more. Left there, it would refuse every sign-in for ever.
    TRY_LET(const auto service, connect(patience));
    // Removes by attributes, so duplicates can go as well. If nothing is removed the caller still
    // gets VaultInvalid; otherwise it looks as if there had never been an item.
    if (!secret_service_clear_sync(service.get(), &schema, wanted.get(), patience, nullptr)) return data;
    return std::nullopt;
}

LocalResult<void> Vault::write(const VaultData& data) const {
    // Forgotten before the attempt: if storing fails or is cut off, recent asks the keyring
    // instead of repeating the old record.
    remember(std::nullopt);
    const std::string text = data.text();
    const Attributes named = attributes(profile_, api_);
    const Secret secret(secret_value_new(text.data(), static_cast<gssize>(text.size()), "application/json"));
    const Patience patience(answer_time, nullptr);
    TRY_LET(const auto service, connect(patience));
    Problem problem;
    // An item with the same attributes is replaced, so repeated writes don't pile up duplicates.
    if (secret_service_store_sync(service.get(), &schema, named.get(), SECRET_COLLECTION_DEFAULT,
                                  "Сорвела — сессия устройства", secret.get(), patience, problem)) {
        remember(data);
        return {};
    }
    return std::unexpected(g_error_matches(problem.error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED)
                               ? LocalError::VaultLocked
                               : LocalError::VaultUnavailable);
}

}  // namespace session::vault
