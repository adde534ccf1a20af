/*
 * Turns failures of the session into what the interface shows. UiError::from picks a code and a
 * text by the cause; a server's answer, read by RemoteError::decode, goes through from_remote,
 * which decides how much of the server's own wording and details to pass on. UiError::json then
 * writes the result for the interface.
 */
#include "session/error.h"

#include "base/overloaded.h"

namespace session {

namespace {

// The app's own text for a server's answer. 409 reads like 401, since Session::refresh ends the
// session on both. In the default branch 503 reads as a service that is down, and 404 as a request
// not carried out.
std::string_view remote_text(std::uint16_t status, std::string_view code) {
    switch (status) {
    case 401:
        return code == "device_revoked" ? "Сессия устройства отозвана. Войдите снова." : "Требуется повторный вход.";
    case 403:
        if (code == "program_access_changed") return "Доступ к программе изменился.";
        if (code == "email_unverified") return "Подтвердите email в браузере и войдите снова.";
        return "Сервер не выполнил запрос.";
    case 409: return "Требуется повторный вход.";
    case 422: return "Проверьте введённые данные.";
    case 426: return "Обновите приложение Сорвела.";
    case 429: return "Слишком много попыток. Попробуйте позже.";
    default:
        return status >= 500 && status <= 599 ? "Сервис авторизации временно недоступен."
                                              : "Сервер не выполнил запрос.";
    }
}

UiError from_remote(const SessionError::Remote& remote) {
    const auto& [status, error] = remote;
    UiError result;
    result.status = status;
    result.request_id = error.request_id;
    result.request_decision = error.request_decision;
    // A 5xx answer is "unavailable" whatever code the server gave. Below that the server's code is
    // kept, and an empty one is made from the status: 404 becomes "http_404".
    result.code = status >= 500 ? "unavailable" : !error.code.empty() ? error.code : "http_" + std::to_string(status);
    // Other server messages may be technical or in another language.
    const bool about_email = error.errors && error.errors->contains("email");
    // The server's message is shown for rejected input, and for too many attempts only if `errors`
    // has an "email" entry.
    if (error.message && (status == 422 || (status == 429 && about_email))) {
        result.message = *error.message;
    } else {
        result.message = remote_text(status, error.code);
    }
    // A 429 keeps its details even when its message was replaced above.
    if (status == 422 || status == 429) result.errors = error.errors;
    return result;
}

}  // namespace

std::string_view LocalError::text() const {
    switch (kind_) {
    case VaultUnavailable:
    case VaultLocked:
    case VaultInvalid: return "Не удалось войти на этом устройстве. Можно продолжить работу без аккаунта.";
    case ProfileChanged: return "Локальный профиль изменился. Проверьте доступ через интернет.";
    case Store: return "Не удалось открыть локальный профиль.";
    case NoSpace: return "На диске не осталось места. Освободите его и повторите попытку.";
    case LeaseRejected: return "Не удалось подтвердить разрешение на работу без сети.";
    case OfflineExpired: return "Срок работы без сети истёк. Подключитесь к интернету.";
    case ClockUntrusted: return "Проверьте доступ через интернет после изменения времени или перезагрузки.";
    }
    // Each Kind returns above. A new one without a case would get here, which is undefined
    // behaviour.
    std::unreachable();
}

// The code may be missing and then stays empty, which from_remote replaces by one made from the
// status.
decode::Result<RemoteError> RemoteError::decode(const Json& value) {
    static const auto read =
        decode::record("struct RemoteError", decode::field("code", &RemoteError::code, decode::Absent::Allowed),
                       decode::field("message", &RemoteError::message), decode::field("errors", &RemoteError::errors),
                       decode::field("request_decision", &RemoteError::request_decision));
    return read(value);
}

// Each alternative of SessionError::Cause needs a handler here, or std::visit doesn't compile.
// Network and Timeout share a text but keep separate codes for the interface to branch on.
UiError UiError::from(const SessionError& error) {
    const auto plain = [](std::string_view code, std::string_view message) {
        UiError result;
        result.code = code;
        result.message = message;
        return result;
    };
    return std::visit(
        Overloaded{
            [&](LocalError local) {
                // Only a full disk has its own code. The other local failures share "local" and
                // differ in their text alone.
                return plain(local == LocalError::NoSpace ? "local_no_space" : "local", local.text());
            },
            [&](const library::LibraryError& library) {
                return plain(library.presentation().code, library.presentation().message);
            },
            [&](SessionError::Network) { return plain("network", "Нет связи с сервером Сорвелы."); },
            [&](SessionError::Timeout) { return plain("timeout", "Нет связи с сервером Сорвелы."); },
            [&](SessionError::Unavailable) { return plain("unavailable", "Сервис авторизации временно недоступен."); },
            [&](const SessionError::Remote& remote) { return from_remote(remote); },
        },
        error.cause());
}

Json UiError::json() const {
    Json result{{"code", code}, {"message", message}};
    if (status) result.set("status", *status);
    if (request_id) result.set("request_id", *request_id);
    if (errors) result.set("errors", *errors);
    if (request_decision) result.set("request_decision", *request_decision);
    return result;
}

}  // namespace session
