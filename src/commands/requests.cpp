// Requests of the interface in the name of an account: the server's answer goes back as it came.
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "incident/operation.h"
#include "session/ai_http.h"
#include "session/archive_http.h"
#include "session/profile_http.h"
#include "session/sync_http.h"

namespace commands {

namespace {

// The common end of the handlers below: an error becomes the error object that pages expect, an
// answer passes unchanged.
Answer answered(session::Result<Json> answer) {
    if (!answer) return failed(answer.error());
    return std::move(*answer);
}

// Text from the server gets into the record only if diagnostics::code accepts it as a code;
// otherwise null is written.
Json code_or_null(const Json& value) { return diagnostics::code(value.text()); }

// Most answers are long and routine. Worth a line are lost access, and what became of an AI operation.
void record_answer(Desktop& desktop, const session::SyncHttp::Diagnostic& diagnostic, const Json& answer) {
    // Two things can make an answer worth recording: a decision with one of these three words,
    // under any label, or a final status, but only under the label program_ai_read. With that
    // label, a status "running" and no decision leaves no line; a status "failed" does.
    const Json& decision = answer["decision"];
    const bool decided = decision == Json("changed") || decision == Json("blocked") || decision == Json("deleted");
    const Json& status = answer["status"];
    // A missing status, or one that is not a string, doesn't count as ended.
    const bool ended = status.is_string() && status != Json("queued") && status != Json("running");
    if (!decided && !(ended && diagnostic.label == "program_ai_read")) return;
    // The decision can go in as it is, being one of the three words compared above. The other
    // fields are free text and pass through code_or_null.
    desktop.diagnostics.record(diagnostic.label, diagnostic.context,
                               Json{{"code", code_or_null(answer["error_code"])},
                                    {"decision", decided ? decision : Json()},
                                    {"outcome", code_or_null(answer["outcome"])},
                                    {"status", ended ? code_or_null(status) : Json()}});
}

// On a slow connection, one image after another would take most of its time waiting, and hold up all other requests.
session::Result<Json> read_image(Desktop& desktop, const session::AccountKey& identity, session::SyncHttp request) {
    // Taken first and held to the end of the function: send() runs outside device_command, whose
    // own share is gone by then, and closing has to wait for it.
    const auto hold = desktop.operations.try_share();
    if (!hold) return std::unexpected(session::SessionError::Unavailable{});
    // The account session is locked only while the request is prepared. The request is handed over
    // as a copy or reference, not moved, since the second try may need it.
    TRY_LET(const auto send,
            device_command(desktop, [&](auto& session) { return session.prepared_sync_http(identity, request); }));
    // Runs without the session lock, so several images can be under way at once, and other
    // requests beside them.
    auto answer = send();
    // Only a 401 leads to the second try. Other errors, such as a lost connection, go back as they
    // are.
    if (answer || !answer.error().has_status(401)) return answer;
    // The ordinary way, with the session held until the answer is there.
    return device_command(desktop, [&](auto& session) { return session.sync_http(identity, std::move(request)); });
}

}  // namespace

Answer sync_http(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    TRY_LET(auto request, arguments.read<session::SyncHttp>("request"));
    // Taken before the request is moved into the call, as it is needed afterwards.
    const auto diagnostic = request.diagnostic();
    auto answer = incident::operation("sync", "request", [&] {
        // Images alone go beside the session; the other requests wait for their turn in
        // device_command.
        if (request.reads_image()) return read_image(caller.desktop, identity, std::move(request));
        return device_command(caller.desktop,
                              [&](auto& session) { return session.sync_http(identity, std::move(request)); });
    });
    // A success is recorded only if record_answer finds it worth a line; a failure is recorded
    // whenever the request has a diagnostic.
    if (diagnostic && answer) record_answer(caller.desktop, *diagnostic, *answer);
    if (diagnostic && !answer) {
        const auto error = session::UiError::from(answer.error());
        caller.desktop.diagnostics.record(diagnostic->label, diagnostic->context,
                                          Json{{"code", diagnostics::code(error.code).value_or("unknown_error")}});
    }
    // Moved only now, after the answer and its error have been read for the record.
    return answered(std::move(answer));
}

// The arguments are read before device_command is entered, here as in the handlers below: a call
// with bad ones fails without waiting for the account session.
Answer profile_http(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    TRY_LET(const auto request, arguments.read<session::profile::ProfileHttp>("request"));
    return answered(
        device_command(caller.desktop, [&](auto& session) { return session.profile_http(identity, request); }));
}

// Holds the account session until the server has answered, so other account requests wait behind
// it, apart from an image already being sent.
Answer ai_request(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    TRY_LET(const auto request, arguments.read<session::ai::AiRequest>("request"));
    return answered(
        device_command(caller.desktop, [&](auto& session) { return session.ai_request(identity, request); }));
}

// Goes through the account session although it only asks for figures, and so is refused once
// closing has begun.
Answer ai_statistics(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    TRY_LET(const auto query, arguments.read<session::ai::AiStatisticsQuery>("query"));
    return answered(
        device_command(caller.desktop, [&](auto& session) { return session.ai_statistics(identity, query); }));
}

// Leaves no line in the diagnostics, unlike sync_http; a failure is known only to the page that
// called.
Answer archive_http(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    TRY_LET(const auto request, arguments.read<session::archive::ArchiveHttp>("request"));
    return answered(
        device_command(caller.desktop, [&](auto& session) { return session.archive_http(identity, request); }));
}

}  // namespace commands
