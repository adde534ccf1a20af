#pragma once

#include <expected>

#include "base/result.h"

namespace deck_archive {

// What is wrong with an archive, never where. The library shows one fixed sentence for each kind.
struct Error {
    enum Kind {
        ReadFailed,
        SizeLimit,
        InvalidPaths,
        ChecksumMismatch,
        InvalidMetadata,
        UnsupportedFormat,
        InvalidCard,
        InvalidImage,
        BrokenLinks,
        InvalidRoute,
        Io,  // while writing
    };

    constexpr Error(Kind kind) : kind(kind) {}
    // From a failed file operation: Error::io(errno).
    static Error io(int error_number);

    Kind kind;
    int error_number = 0;  // of Io

    friend bool operator==(const Error&, const Error&) = default;
};

template <typename T>
using Result = std::expected<T, Error>;

}  // namespace deck_archive
