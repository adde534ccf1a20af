/*
 * Turns a failure met while reading or writing a deck archive into the library's own error: most
 * kinds become a fixed sentence for the user, while a file error keeps its system error number for
 * the caller.
 */
#include "library/archive.h"

namespace library::archive {

LibraryError library_error(const deck_archive::Error& error) {
    using deck_archive::Error;
    switch (error.kind) {
    case Error::ReadFailed: return LibraryError::invalid("Не удалось прочитать архив колоды.");
    case Error::SizeLimit: return LibraryError::invalid("Архив превышает допустимый размер.");
    case Error::InvalidPaths: return LibraryError::invalid("Архив содержит недопустимые или повторяющиеся пути.");
    case Error::ChecksumMismatch: return LibraryError::invalid("Контрольная сумма содержимого архива не совпала.");
    case Error::InvalidMetadata: return LibraryError::invalid("Метаданные колоды в архиве повреждены.");
    case Error::UnsupportedFormat: return LibraryError::invalid("Этот формат архива колоды не поддерживается.");
    case Error::InvalidCard: return LibraryError::invalid("Архив содержит некорректную карточку.");
    case Error::InvalidImage: return LibraryError::invalid("Архив содержит некорректное изображение.");
    case Error::BrokenLinks: return LibraryError::invalid("В архиве нарушены ссылки между карточками.");
    case Error::InvalidRoute: return LibraryError::invalid("Архив содержит некорректный маршрут.");
    case Error::Io: return LibraryError::file(error.error_number);
    }
    // The switch has no default, so a compiler that checks enumerators can point at a kind added
    // later. A value outside the listed kinds ends here as a plain storage error.
    return LibraryError::Storage;
}

}  // namespace library::archive
