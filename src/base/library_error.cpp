/*
 * Reduces failures of SQLite and the file system to a kind, and turns a kind into a code and
 * message for the interface or a name for diagnostic lines. The conversions choose the kind and
 * drop the rest of the failure. Presentation and debug text then come from one constant table with
 * the kind as index, except that Invalid brings its own message.
 */
#include "base/library_error.h"

#include <cerrno>

namespace library {

namespace {

// No row stores its kind, so its place is the only link: an enumerator added or moved without its
// row shifts the texts of those behind it.
struct Row {
    const char* name;
    LibraryError::Presentation presentation;
};

// In the order of LibraryError::Kind.
constexpr Row rows[] = {
    {"Invalid", {"local_validation", ""}},
    {"Conflict", {"local_conflict", "Локальные данные изменились. Откройте материал снова."}},
    {"LearningChangesPending",
     {"learning_changes_pending",
      "Маршрут изменён на устройстве. Подключитесь к сети, чтобы обновить условия обучения."}},
    {"StudyDownload",
     {"study_download_required", "Подключитесь к сети, чтобы загрузить учебный прогресс этой колоды."}},
    {"ProgramRefreshing", {"program_refreshing", "Обновляем материалы программы."}},
    {"ReviewDownload", {"review_download_required", "Для повторения загрузите данные колоды при подключении к сети."}},
    {"ReviewUpgrade", {"review_algorithm_incompatible", "Для повторения обновите приложение."}},
    {"Forbidden", {"local_forbidden", "Нет разрешения на это действие с локальными материалами."}},
    {"Missing", {"local_missing", "Материал недоступен на этом устройстве."}},
    {"NoSpace", {"local_no_space", "Недостаточно места. Освободите место и повторите сохранение."}},
    {"FileAccess", {"local_file_access", "Нет доступа к файлу. Проверьте права или выберите другое место."}},
    {"DownloadQuota",
     {"local_download_quota", "Достигнут лимит места для загрузок. Удалите ненужные загрузки и повторите."}},
    {"Storage", {"local_storage", "Не удалось выполнить операцию с локальным хранилищем."}},
};

}  // namespace

LibraryError::LibraryError(const sql::Error& error) : kind_(error.code == SQLITE_FULL ? NoSpace : Storage) {}

LibraryError LibraryError::file(int error_number) {
    switch (error_number) {
    case EPERM:
    case EACCES:
    case EROFS: return FileAccess;
    case ENOSPC:
    case EDQUOT: return NoSpace;
    default: return Storage;
    }
}

// Only in these two categories is the value taken for an errno number, so that a 13 from another
// one can't pass for EACCES. The 0 matches no case and gives Storage.
LibraryError LibraryError::file(const std::error_code& error) {
    const bool numbered = error.category() == std::system_category() || error.category() == std::generic_category();
    return file(numbered ? error.value() : 0);
}

LibraryError::Presentation LibraryError::presentation() const {
    auto presentation = rows[kind_].presentation;
    if (kind_ == Invalid) presentation.message = message_;
    return presentation;
}

std::string LibraryError::debug_text() const {
    std::string text = rows[kind_].name;
    if (kind_ == Invalid) text += "(\"" + std::string(message_) + "\")";
    return text;
}

}  // namespace library
