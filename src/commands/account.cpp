// The account session.
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "diagnostics/diagnostics.h"
#include "incident/operation.h"

namespace commands {

namespace {

// The common ending of the commands that change or recheck the session: each answers with the
// status it left behind, or with the error as failed() words it.
Answer status_of(const session::Result<session::Status>& status) {
    if (!status) return failed(status.error());
    return status->json();
}

}  // namespace

Answer session_status(const Caller& caller, const Arguments&) {
    const auto status = incident::operation("profile_open", "read_local", [&] {
        // local.status() gives a plain status, so its JSON is wrapped in a Result to leave
        // local_command a way to report its own failure.
        return local_command(caller.desktop, [](auto& local) { return session::Result<Json>(local.status().json()); });
    });
    if (!status) return failed(status.error());
    return *status;
}

// Both arguments are read first; if either can't be, the command ends before a login is tried.
Answer session_login(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto email, arguments.read<std::string>("email"));
    TRY_LET(const auto password, arguments.read<std::string>("password"));
    return status_of(device_command(caller.desktop, [&](auto& session) { return session.login(email, password); }));
}

Answer session_logout(const Caller& caller, const Arguments&) {
    return status_of(device_command(caller.desktop, [](auto& session) { return session.logout(); }));
}

Answer session_revalidate(const Caller& caller, const Arguments&) {
    auto answer = status_of(device_command(caller.desktop, [](auto& session) { return session.revalidate(); }));
    if (!answer) {
        // Only the code goes into the diagnostics, not the rest of the error, and one that
        // diagnostics::code gives no value for is recorded as "unknown_error". The caller still
        // gets the full error below.
        const auto code = diagnostics::code(answer.error()["code"].text()).value_or("unknown_error");
        caller.desktop.diagnostics.record("session_revalidate", Json::object(), Json{{"code", code}});
    }
    return answer;
}

Answer session_devices(const Caller& caller, const Arguments&) {
    const auto devices = device_command(caller.desktop, [](auto& session) { return session.devices(); });
    if (!devices) return failed(devices.error());
    Json::Array answer;
    for (const auto& device : *devices) answer.push_back(Json::verbatim(device.text()));
    return Json(std::move(answer));
}

// Answers with the session status, not with a new device list; a window that shows the devices has
// to ask for them again.
Answer session_revoke_device(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto id, arguments.read<std::string>("id"));
    return status_of(device_command(caller.desktop, [&](auto& session) { return session.revoke_device(id); }));
}

// The bill as it was last fetched, or a new one.
Answer session_billing(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto refresh, arguments.read<bool>("refresh"));
    using Bill = session::Result<std::optional<session::BillingSnapshot>>;
    // Both branches must have one type. The fetched bill is therefore converted to Bill inside the
    // lambda, to match the cached one, which may be absent.
    const Bill bill =
        refresh ? device_command(caller.desktop, [](auto& session) { return Bill(session.refresh_billing()); })
                : local_command(caller.desktop, [](auto& local) { return local.cached_billing(); });
    if (!bill) return failed(bill.error());
    // Having no bill is not an error: the answer is null.
    return *bill ? Json::verbatim((*bill)->text()) : Json();
}

}  // namespace commands
