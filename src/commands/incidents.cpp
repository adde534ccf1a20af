/*
 * Answers the commands that save or send an incident report and that save the diagnostics of a
 * profile. Both saves let the user choose a file, pass the choice through
 * files::external_destination together with the data directory, and write only to what that
 * returns. The incident commands go around local_command and fail with a plain text;
 * save_diagnostics enters the local session twice, before and after the dialog, and fails with an
 * error object.
 */
#include "base/fault.h"
#include "commands/handlers.h"
#include "commands/wrappers.h"
#include "diagnostics/report.h"
#include "files/user_files.h"
#include "incident/delivery.h"
#include "incident/origin.h"

namespace commands {

Answer incident_origin(const Caller& caller, const Arguments&) {
    return incident::origin(caller.desktop.known_schema()).json();
}

Answer save_incident(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto report, arguments.read<incident::Input>("input"));
    const auto told = [](const library::LibraryError& error) {
        return std::unexpected(Json(error.presentation().message));
    };
    const auto chosen = caller.desktop.choose(
        caller.window, {desktop::FileChoice::Save, "Сохранить отчёт", "*.json", "sorvela-incident-report.json"});
    if (!chosen) return told(chosen.error());
    // No file was chosen. The page gets null here as after a save, so it can't tell the two apart;
    // save_diagnostics answers false and true instead.
    if (!*chosen) return nullptr;
    const auto destination = files::external_destination(**chosen, caller.desktop.data_directory);
    if (!destination) return told(destination.error());
    if (const auto saved = incident::save(report, *destination); !saved) return std::unexpected(Json(saved.error()));
    return nullptr;
}

Answer send_incident(const Caller&, const Arguments& arguments) {
    TRY_LET(const auto report, arguments.read<incident::Input>("input"));
    // Starts as a failure: if the guarded call breaks off before the assignment, this text is what
    // the page gets.
    std::expected<std::string, std::string> sent = std::unexpected("Не удалось отправить отчёт.");
    run_guarded([&] { sent = incident::send(report); });
    if (!sent) return std::unexpected(Json(sent.error()));
    return *sent;
}

Answer save_diagnostics(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto identity, arguments.read<session::AccountKey>("identity"));
    Desktop& desktop = caller.desktop;
    // Asked before the dialog, so that a refused identity fails before the user picks a file. The
    // session is free again while the dialog stands open.
    const auto allowed = local_command(desktop, [&](auto& local) { return local.check_diagnostic_profile(identity); });
    if (!allowed) return failed(allowed.error());
    const auto chosen = desktop.choose(
        caller.window, {desktop::FileChoice::Save, "Сохранить диагностику", "*.json", "sorvela-diagnostics.json"});
    if (!chosen) return failed(chosen.error());
    if (!*chosen) return false;
    const auto destination = files::external_destination(**chosen, desktop.data_directory);
    if (!destination) return failed(destination.error());
    // The file is written inside local_command, whose share of the operations makes closing wait
    // until the report is on disk.
    const auto saved = local_command(desktop, [&](session::LocalSession& local) -> session::Result<void> {
        TRY_LET(Json storage, local.diagnostic_info(identity));  // the account may have changed meanwhile
        TRY(diagnostics::save_report(*destination, std::move(storage)));
        return {};
    });
    if (!saved) return failed(saved.error());
    return true;
}

}  // namespace commands
