#pragma once

#include <type_traits>

#include "commands/commands.h"
#include "session/session.h"

namespace commands {

inline std::unexpected<Json> failed(const session::SessionError& error) {
    return std::unexpected(session::UiError::from(error).json());
}

// Runs `work` on the local session. Closing the application refuses it at once, before and after waiting for the
// session: nothing may begin while the last operations end.
template <typename Work>
auto local_command(Desktop& desktop, Work&& work) -> std::invoke_result_t<Work, session::LocalSession&> {
    const std::unexpected<session::SessionError> refused(session::SessionError::Unavailable{});
    if (desktop.closing) return refused;
    auto local = desktop.local->lock();
    if (!local) return refused;
    const auto hold = desktop.operations.try_share();
    if (!hold || desktop.closing) return refused;
    return work(**local);
}

// Runs an online operation: one at a time, holding the account session until the server has answered.
template <typename Work>
auto device_command(Desktop& desktop, Work&& work) -> std::invoke_result_t<Work, session::Session&> {
    const std::unexpected<session::SessionError> refused(session::SessionError::Unavailable{});
    if (desktop.closing) return refused;
    auto account = desktop.account->lock();
    if (!account) return refused;
    const auto hold = desktop.operations.try_share();
    if (!hold || desktop.closing) return refused;
    return work(**account);
}

}  // namespace commands
