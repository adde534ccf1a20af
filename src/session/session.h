#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/decode.h"
#include "base/guarded.h"
#include "library/library.h"
#include "session/error.h"
#include "session/records.h"
#include "store/store.h"

namespace session {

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
    struct Locked {
        bool can_login = false;
        std::string reason;
    };
    std::variant<Local, Locked> state;

    Json json() const;
};

// The limits of the library without an account.
Json installation_limits();

// Everything that works without a connection: the store, the library and the knowledge of whose library is open.
class LocalSession {
public:
    // Opens the profile in the data directory, which exists and belongs to the user.
    [[nodiscard]] static Result<LocalSession> open(const std::filesystem::path& directory);

    // Never fails: whatever is wrong with an account, the library of this device stays usable.
    Status status();

    // Runs a library command of the interface.
    [[nodiscard]] Result<Json> profile_library(const LibraryContext& context, library::Command command);

    // Forbidden unless this is the library that is open. For printing, diagnostics and archives.
    [[nodiscard]] Result<void> check(const LibraryContext& context) const;

    // The figures of an account's storage for a diagnostics report; Forbidden unless that account is ready.
    [[nodiscard]] Result<void> check_diagnostic_profile(const AccountKey& key) const;
    [[nodiscard]] Result<Json> diagnostic_info(const AccountKey& key);

    // Deck archives (session/archive.cpp). The import answers what was made, or the deck that was there already.
    [[nodiscard]] Result<Json> import_archive(const LibraryContext& context, const std::filesystem::path& path);
    // Before the user is asked for a destination, and again before the file takes its place there.
    [[nodiscard]] Result<void> check_local_archive_export(const LibraryContext& context, const std::string& deck) const;
    [[nodiscard]] Result<void> save_local_archive(const LibraryContext& context, const std::string& deck,
                                                  const std::filesystem::path& destination);

    const std::string& installation_id() const { return installation_id_; }
    store::Store& store() { return store_; }
    library::Library& library() { return library_; }

private:
    LocalSession(std::filesystem::path directory, store::Store store, library::Library library,
                 std::string installation_id)
        : directory_(std::move(directory)), store_(std::move(store)), library_(std::move(library)),
          installation_id_(std::move(installation_id)) {}

    Status local_status(std::optional<std::string> notice);
    [[nodiscard]] Result<Json> account_library(const AccountKey& key, library::Command command);
    library::Context installation_context(std::uint64_t now) const;
    // For one command of the interface: with the present time and the limits.
    [[nodiscard]] Result<library::Context> installation_access() const;

    std::filesystem::path directory_;
    store::Store store_;
    library::Library library_;
    std::string installation_id_;
    std::optional<std::string> context_id_;  // held while the library without an account is open
    std::optional<std::string> account_notice_;
};

// The application's one session.
class Session {
public:
    [[nodiscard]] static Result<Session> open(const std::filesystem::path& directory);

    // Held for one command at a time, never across a request to the server.
    Guarded<LocalSession>& local() const { return *local_; }
    std::int64_t opened_schema_version() const { return schema_version_; }

private:
    Session(LocalSession local, std::int64_t schema_version)
        : local_(std::make_unique<Guarded<LocalSession>>(std::move(local))), schema_version_(schema_version) {}

    std::unique_ptr<Guarded<LocalSession>> local_;
    std::int64_t schema_version_;
};

}  // namespace session
