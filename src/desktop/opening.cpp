#include "desktop/opening.h"

#include <cerrno>

#include "incident/operation.h"
#include "recovery/recovery.h"

namespace desktop {

namespace {

struct OpeningError {
    OpeningError(const recovery::Error& error) : os_error(error.os_error) {}
    OpeningError(const session::SessionError&) {}
    int os_error = 0;
};

std::expected<void, OpeningError> try_open(Desktop& desktop) {
    return incident::operation("profile_open", "read_local", [&]() -> std::expected<void, OpeningError> {
        TRY(recovery::checkpoint_before_migration(desktop.data_directory));
        TRY_LET(auto session, session::Session::open(desktop.data_directory));
        desktop.schema_version = static_cast<std::uint64_t>(session.opened_schema_version());
        desktop.account = std::make_unique<Guarded<session::Session>>(std::move(session));
        desktop.local = &(*desktop.account->lock())->local();
        return {};
    });
}

std::string profile_failure(const OpeningError& error) {
    switch (error.os_error) {
    case EPERM:
    case EACCES: return "permission_denied";
    case ENOSPC:
    case EDQUOT: return "no_space";
    default: return "profile_open_failed";
    }
}

void tell(Desktop& desktop, const std::string& message, const std::string& code = "") {
    desktop.surroundings.present_incident({.kind = "profile_open", .code = code, .message = message});
}

enum class GoOn { Offered, NotOffered };

// False ends the start.
bool offer_recovery(Desktop& desktop, const std::string& code, const std::string& message, GoOn go_on) {
    const auto choice = desktop.surroundings.present_incident({.kind = "profile_open",
                                                               .code = code,
                                                               .message = message,
                                                               .restore = recovery::has_checkpoint(desktop.data_directory),
                                                               .go_on = go_on == GoOn::Offered});
    if (choice != IncidentChoice::Restore) return choice == IncidentChoice::Continue;
    if (recovery::restore(desktop.data_directory)) return true;
    tell(desktop, "Не удалось восстановить копию. Исходный профиль сохранён.");
    return false;
}

}  // namespace

std::optional<int> open_profile(Desktop& desktop, bool recovery_asked) {
    if (!recovery::finish_pending_restore(desktop.data_directory)) {
        tell(desktop, "Не удалось завершить восстановление локального профиля.");
        return 1;
    }
    if ((recovery_asked || recovery::awaiting_start(desktop.data_directory)) &&
        !offer_recovery(desktop, "",
                        "Доступно восстановление локального профиля. При восстановлении текущие данные сохранятся "
                        "отдельно.",
                        GoOn::Offered))
        return 0;

    const auto opened = try_open(desktop);
    if (opened) return std::nullopt;
    desktop.diagnostics.record("profile_open", Json::object(), Json{{"code", "profile_open"}});
    if (!offer_recovery(desktop, profile_failure(opened.error()), "Не удалось открыть локальный профиль.",
                        GoOn::NotOffered))
        return 1;
    if (const auto again = try_open(desktop); !again) {
        tell(desktop, "Не удалось открыть восстановленный профиль.", profile_failure(again.error()));
        return 1;
    }
    return std::nullopt;
}

}  // namespace desktop
