/*
 * Turns an errno value into an Error: EFBIG becomes SizeLimit, other numbers Io.
 */
#include "deck_archive/error.h"

#include <cerrno>

namespace deck_archive {

Error Error::io(int error_number) {
    if (error_number == EFBIG) return SizeLimit;
    Error error(Io);
    error.error_number = error_number;
    return error;
}

}  // namespace deck_archive
