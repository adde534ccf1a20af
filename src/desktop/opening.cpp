/*
 * Brings the profile from the disk into the Desktop, and turns trouble on the way into a notice
 * with a choice. First an unfinished restore is completed, then a requested one is carried out or
 * earlier trouble is told, and only then is the session opened. If that fails, the user may
 * restore the latest copy, and opening is tried once more. Restoring happens while no session is
 * stored in the Desktop; a successful try_open fills in its account, local part and schema
 * version. Notices go through the Desktop's surroundings, so those must be completed beforehand.
 */
#include "desktop/opening.h"

#include <cerrno>
#include <ctime>

#include "base/sqlite.h"
#include "incident/operation.h"
#include "incident/storage.h"
#include "recovery/recovery.h"

namespace desktop {

namespace {

// Both kinds of failure in try_open convert to this. Only a recovery error brings a system error
// number; a session error leaves 0, which profile_failure reports by its general code.
struct OpeningError {
    OpeningError(const recovery::Error& error) : os_error(error.os_error) {}
    OpeningError(const session::SessionError&) {}
    int os_error = 0;
};

std::expected<void, OpeningError> try_open(Desktop& desktop) {
    return incident::operation("profile_open", "read_local", [&]() -> std::expected<void, OpeningError> {
        // Has to come before the session is opened; if it fails, the profile is not opened at all.
        TRY(recovery::checkpoint_before_migration(desktop.data_directory));
        TRY_LET(auto session, session::Session::open(desktop.data_directory, &desktop.closing));
        // Read before the session is moved away on the next line.
        desktop.schema_version = static_cast<std::uint64_t>(session.opened_schema_version());
        desktop.account = std::make_unique<Guarded<session::Session>>(std::move(session));
        // The address is taken only when the session has reached its final place, since one from
        // before the move might not hold. It is good only as long as `account` keeps this session.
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

incident::Input new_report() { return incident::Input(incident::Kind::ProfileOpen); }

// Offers nothing, so the choice that comes back is ignored.
void tell(Desktop& desktop, const std::string& message) {
    desktop.surroundings.present_incident(desktop.data_directory, {new_report(), message, {}});
}

// "колод: 4, карточек: 120"
std::string counted(const recovery::Comparison::Contents& contents) {
    return "колод: " + std::to_string(contents.decks) + ", карточек: " + std::to_string(contents.cards);
}

std::string missing_database(const std::filesystem::path& data) {
    return "Файл библиотеки session.sqlite3 не найден или пуст, хотя её изображения или копии на месте. Сорвела ничего не "
           "изменила. Верните файл и session.sqlite3-wal, если он лежал рядом, в папку " +
           data.string() + " и запустите Сорвелу снова. Чтобы начать с пустой библиотеки, переименуйте эту папку.";
}

std::string damaged_database(const std::filesystem::path& data) {
    return "Файл библиотеки session.sqlite3 повреждён, и Сорвела не может его прочитать. Ничего не удалено: файл и "
           "изображения остались в папке\n" +
           data.string() +
           "\n\nЕсли у вас есть резервная копия этой папки, верните её целиком и запустите Сорвелу снова. Чтобы начать с пустой "
           "библиотеки, переименуйте эту папку. Библиотека аккаунта загрузится с сервера после входа.";
}

// The first cause that fits wins, so the order matters: a full disk is named before the state of
// the file, and the general advice comes last. It looks at the folder afresh and does not use the
// error from try_open.
std::string why_not_opened(const std::filesystem::path& data) {
    std::error_code error;
    const auto space = std::filesystem::space(data, error);
    // If the space cannot be measured, this cause is passed over. The limit is in bytes: 900'000
    // left counts as full, 2'000'000 does not.
    if (!error && space.available < 1'000'000)
        return "На диске нет места, и Сорвела не может открыть библиотеку. Освободите хотя бы "
               "100 МБ и запустите Сорвелу снова.";
    if (recovery::database_missing(data)) return missing_database(data);
    if (sql::damage_found()) return damaged_database(data);
    const std::string failed = "Не удалось открыть локальный профиль. ";
    if (recovery::database_newer(data))
        return failed +
               "Его уже открывала более новая версия Сорвелы. Ничего не изменено: запустите ту версию или установите "
               "последнюю.";
    return failed + "Ничего не удалено: библиотека осталась в папке\n" + data.string() +
           "\n\nПроверьте, что диск исправен, а папка и файлы в ней доступны вам для чтения и записи, и запустите "
           "Сорвелу снова.";
}

enum class GoOn { Offered, NotOffered };

bool restore(Desktop& desktop) {
    if (recovery::restore(desktop.data_directory)) {
        // The mark concerned the file that has just been replaced. Left standing, it would make
        // why_not_opened call the restored one damaged if opening fails later.
        sql::forget_damage();
        return true;
    }
    tell(desktop, "Не удалось восстановить копию. Исходный профиль сохранён.");
    return false;
}

// False ends the start.
bool offer_recovery(Desktop& desktop, const incident::Input& report, const std::string& message, GoOn go_on) {
    // Without a copy meaning_of_restore gives nothing, and the notice has no restore to offer.
    const incident::Offers offers{.restore = meaning_of_restore(desktop.data_directory),
                                  .go_on = go_on == GoOn::Offered};
    const auto choice = desktop.surroundings.present_incident(desktop.data_directory, {report, message, offers});
    // Any choice but Restore and Continue, such as leaving, ends the start.
    if (choice != incident::Choice::Restore) return choice == incident::Choice::Continue;
    return restore(desktop);
}

// Tells what happened before this start, while the profile is still closed and can be restored.
bool offer_after_trouble(Desktop& desktop, bool recovery_asked) {
    incident::prune_drafts(desktop.data_directory);
    // Taken before the branches, so that a crash and a recovery request end in one notice: the
    // crash then supplies the report, and the text speaks of recovery.
    const auto crash = incident::take_crash(desktop.data_directory);
    if (recovery_asked || recovery::awaiting_start(desktop.data_directory)) {
        return offer_recovery(
            desktop, crash ? *crash : new_report(),
            "Доступно восстановление локального профиля. При восстановлении текущие данные сохранятся "
            "отдельно.",
            GoOn::Offered);
    }
    // An ordinary start without a crash goes on with no notice.
    return !crash || offer_recovery(desktop, *crash, "Предыдущий запуск Сорвелы завершился ошибкой.", GoOn::Offered);
}

}  // namespace

std::optional<std::string> meaning_of_restore(const std::filesystem::path& data) {
    if (!recovery::has_checkpoint(data)) return std::nullopt;
    const auto comparison = recovery::compare(data);
    // A copy that cannot be compared can still be restored, so the text falls back to one without
    // date and counts.
    if (!comparison)
        return "Библиотека станет такой, какой была в день копии. Всё, что сделано позже, исчезнет из неё.";
    const std::time_t seconds = std::chrono::system_clock::to_time_t(comparison->taken);
    std::tm local{};
    localtime_r(&seconds, &local);
    char time[32];
    // Fits the buffer: "05.03.2024 в 09:07" is 19 bytes, as the Cyrillic letter takes two, and the
    // ending zero makes 20.
    std::strftime(time, sizeof time, "%d.%m.%Y в %H:%M", &local);
    std::string text = std::string("Копия сделана ") + time + ".";
    // Either side may be unreadable on its own; its line is then left out.
    if (comparison->copy) text += "\nВ копии — " + counted(*comparison->copy) + ".";
    if (comparison->profile) text += "\nСейчас — " + counted(*comparison->profile) + ".";
    return text +
           "\n\nВсё, что создано, изменено и выучено после этого, исчезнет из библиотеки. Нынешние данные останутся в "
           "папке " +
           (data / "migration-recovery-v1").string() + ".";
}

// Nothing means that the profile is open and the start goes on.
std::optional<int> open_profile(Desktop& desktop, Start start) {
    // Comes before all else, so that nothing below reads or opens a profile whose restore is only
    // half done.
    if (!recovery::finish_pending_restore(desktop.data_directory)) {
        tell(desktop, "Не удалось завершить восстановление локального профиля.");
        return 1;
    }
    // A restore put off by an earlier run, which restarts for it, is done without asking again. It
    // also skips the notice about earlier trouble.
    if (recovery::take_restore_request(desktop.data_directory)) {
        if (!restore(desktop)) return 1;
    } else if (start != Start::Resumed && !offer_after_trouble(desktop, start == Start::RecoveryAsked)) {
        return 0;
    }

    const auto opened = try_open(desktop);
    if (opened) return std::nullopt;
    desktop.diagnostics.record("profile_open", Json::object(), Json{{"code", "profile_open"}});
    // The report gets a code from the system error, the user a text from why_not_opened. Going on
    // is not offered, as there is no open profile to go on with.
    if (!offer_recovery(desktop, new_report().with_code(profile_failure(opened.error())),
                        why_not_opened(desktop.data_directory), GoOn::NotOffered)) {
        return 1;
    }
    // One more try, after a restore. If it fails too, the start ends without another offer, so
    // this cannot go round in circles.
    if (!try_open(desktop)) {
        tell(desktop, "Не удалось открыть восстановленный профиль.");
        return 1;
    }
    return std::nullopt;
}

}  // namespace desktop
