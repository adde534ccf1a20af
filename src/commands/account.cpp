// The account session.
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "incident/operation.h"

namespace commands {

Answer session_status(const Caller& caller, const Arguments&) {
    const auto status = incident::operation("profile_open", "read_local", [&] {
        return local_command(caller.desktop,
                             [](auto& local) { return session::Result<Json>(local.status().json()); });
    });
    if (!status) return failed(status.error());
    return *status;
}

}  // namespace commands
