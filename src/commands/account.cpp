// The account session.
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "incident/operation.h"

namespace commands {

Answer session_status(const Caller& caller, const Arguments&) {
    const auto status = incident::operation("profile_open", "read_local", [&] {
        return local_command(caller.desktop, [](auto& local) { return session::Result<Json>(local.status().json()); });
    });
    if (!status) return failed(status.error());
    return *status;
}

// The account's own commands read what they are given, and tell that its service can't be used: this version connects
// to no server.
namespace {

Answer no_service() { return failed(session::SessionError::Unavailable{}); }

struct AccountKey {
    static decode::Result<AccountKey> decode(const Json& value) {
        std::vector<std::string> names;
        TRY(decode::read(value, names));
        if (names.size() == 3) return AccountKey{};
        return std::unexpected("invalid length " + std::to_string(names.size()) + ", expected an array of length 3");
    }
};

// A request in the name of an account: user, workspace and device.
Answer account_request(const Arguments& arguments, std::string_view name) {
    TRY(arguments.read<AccountKey>("identity"));
    TRY(arguments.read<Json>(name));
    return no_service();
}

}  // namespace

Answer session_login(const Caller&, const Arguments& arguments) {
    TRY(arguments.read<std::string>("email"));
    TRY(arguments.read<std::string>("password"));
    return no_service();
}
Answer session_logout(const Caller&, const Arguments&) { return no_service(); }
Answer session_revalidate(const Caller& caller, const Arguments&) {
    caller.desktop.diagnostics.record("session_revalidate", Json::object(), Json{{"code", "unavailable"}});
    return no_service();
}
Answer session_devices(const Caller&, const Arguments&) { return no_service(); }
Answer session_revoke_device(const Caller&, const Arguments& arguments) {
    TRY(arguments.read<std::string>("id"));
    return no_service();
}
Answer session_billing(const Caller&, const Arguments& arguments) {
    TRY(arguments.read<bool>("refresh"));
    return no_service();
}

Answer sync_http(const Caller&, const Arguments& arguments) { return account_request(arguments, "request"); }
Answer profile_http(const Caller&, const Arguments& arguments) { return account_request(arguments, "request"); }
Answer ai_request(const Caller&, const Arguments& arguments) { return account_request(arguments, "request"); }
Answer ai_statistics(const Caller&, const Arguments& arguments) { return account_request(arguments, "query"); }
Answer archive_http(const Caller&, const Arguments& arguments) { return account_request(arguments, "request"); }

}  // namespace commands
