#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/decode.h"
#include "base/json.h"
#include "base/library_error.h"
#include "base/result.h"
#include "base/sqlite.h"

namespace session {

// Why the profile on this device can't be used. The text is also the reason that the session status shows.
class LocalError {
public:
    enum Kind {
        VaultUnavailable,
        VaultLocked,
        VaultInvalid,
        ProfileChanged,
        Store,
        NoSpace,
        LeaseRejected,
        OfflineExpired,
        ClockUntrusted,
    };

    constexpr LocalError(Kind kind) : kind_(kind) {}
    LocalError(const sql::Error& error) : kind_(error.code == SQLITE_FULL ? NoSpace : Store) {}

    Kind kind() const { return kind_; }
    std::string_view text() const;
    friend bool operator==(const LocalError&, const LocalError&) = default;

private:
    Kind kind_;
};

template <typename T>
using LocalResult = std::expected<T, LocalError>;

// The error body of the account API server.
struct RemoteError {
    std::string code;
    std::optional<std::string> message;
    std::optional<Json> errors;
    std::optional<Json> request_decision;
    std::optional<std::string> request_id;  // from the answer's header, not its body

    static decode::Result<RemoteError> decode(const Json& value);
};

// Any failure of the account session, of the local library behind it, or of a request to the server.
class SessionError {
public:
    struct Network {};
    struct Timeout {};
    struct Unavailable {};
    struct Remote {
        std::uint16_t status = 0;
        RemoteError error;
    };
    using Cause = std::variant<LocalError, library::LibraryError, Network, Timeout, Unavailable, Remote>;

    SessionError(LocalError error) : cause_(error) {}
    SessionError(const sql::Error& error) : cause_(LocalError(error)) {}
    SessionError(LocalError::Kind kind) : cause_(LocalError(kind)) {}
    SessionError(library::LibraryError error) : cause_(error) {}
    SessionError(library::LibraryError::Kind kind) : cause_(library::LibraryError(kind)) {}
    SessionError(Network cause) : cause_(cause) {}
    SessionError(Timeout cause) : cause_(cause) {}
    SessionError(Unavailable cause) : cause_(cause) {}
    SessionError(Remote cause) : cause_(std::move(cause)) {}

    // What every signed-in operation answers when nobody is signed in; the interface treats it like a server's 401.
    static SessionError unauthorised() { return Remote{401, {}}; }

    const Cause& cause() const { return cause_; }
    // Whether the server answered so.
    bool has_status(std::uint16_t status) const {
        const auto* remote = std::get_if<Remote>(&cause_);
        return remote && remote->status == status;
    }

private:
    Cause cause_;
};

template <typename T>
using Result = std::expected<T, SessionError>;

// A failed command as the interface receives it: it shows `message` and branches on the rest.
struct UiError {
    std::string code;
    std::string message;
    std::optional<std::uint16_t> status;
    std::optional<std::string> request_id;
    std::optional<Json> errors;
    std::optional<Json> request_decision;

    static UiError from(const SessionError& error);
    Json json() const;  // absent members have no key
};

}  // namespace session
