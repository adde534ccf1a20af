#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <system_error>

#include "base/json.h"
#include "base/result.h"
#include "base/sqlite.h"

namespace library {

// The one error of all work on the local library. Only the kind survives a conversion: paths, SQL messages and
// error numbers never reach the interface.
class LibraryError {
public:
    enum Kind {
        Invalid,
        Conflict,
        LearningChangesPending,
        StudyDownload,
        ProgramRefreshing,
        ReviewDownload,
        ReviewUpgrade,
        Forbidden,
        Missing,
        NoSpace,
        FileAccess,
        DownloadQuota,
        Storage,
    };
    struct Presentation {
        std::string_view code;
        std::string_view message;
    };

    // return std::unexpected(LibraryError::Missing);
    constexpr LibraryError(Kind kind) : kind_(kind) {}
    // `message` is for the user. It isn't copied, so it has to stay for the process's life.
    static constexpr LibraryError invalid(const char* message) { return LibraryError(Invalid, message); }

    LibraryError(const sql::Error& error);
    LibraryError(const Json::ParseError&) : kind_(Storage) {}
    // From a failed file operation: LibraryError::file(errno).
    static LibraryError file(int error_number);
    static LibraryError file(const std::error_code& error);

    Kind kind() const { return kind_; }
    Presentation presentation() const;
    // For diagnostic lines: "Conflict", "Invalid(\"…\")".
    std::string debug_text() const;

    friend bool operator==(const LibraryError& left, const LibraryError& right) {
        return left.kind_ == right.kind_ && std::string_view(left.message_) == right.message_;
    }

private:
    constexpr LibraryError(Kind kind, const char* message) : kind_(kind), message_(message) {}

    Kind kind_;
    const char* message_ = "";
};

template <typename T>
using Result = std::expected<T, LibraryError>;

}  // namespace library
