#include "files/problem.h"

#include <cerrno>
#include <cstring>

namespace files {

std::string problem_text(int error_number) {
    switch (error_number) {
    case ENOSPC:
    case EDQUOT: return "на диске нет места. Освободите хотя бы 100 МБ и запустите Сорвелу снова.";
    case EROFS:
        return "диск доступен только для чтения. Ничего не удалено. Проверьте диск или перезагрузите компьютер и "
               "запустите Сорвелу снова.";
    case EPERM:
    case EACCES:
        return "нет прав на чтение и запись. Откройте себе доступ в свойствах папки и её файлов и запустите Сорвелу снова.";
    case EIO: return "диск не читается. Возможно, он неисправен: сохраните его файлы на другой диск.";
    default: return std::strerror(error_number);
    }
}

}  // namespace files
