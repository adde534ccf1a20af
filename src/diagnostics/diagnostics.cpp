#include "diagnostics/diagnostics.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>

namespace diagnostics {

namespace {

constexpr off_t full_size = 1'048'576;
constexpr int write_zero = -1;  // a file that took no bytes

std::string_view failure_name(int error) {
    switch (error) {
    case write_zero: return "WriteZero";
    case EPERM:
    case EACCES: return "PermissionDenied";
    case ENOENT: return "NotFound";
    case EINTR: return "Interrupted";
    case E2BIG: return "ArgumentListTooLong";
    case EAGAIN: return "WouldBlock";
    case ENOMEM: return "OutOfMemory";
    case EBUSY: return "ResourceBusy";
    case EEXIST: return "AlreadyExists";
    case EXDEV: return "CrossesDevices";
    case ENOTDIR: return "NotADirectory";
    case EISDIR: return "IsADirectory";
    case EINVAL: return "InvalidInput";
    case ETXTBSY: return "ExecutableFileBusy";
    case EFBIG: return "FileTooLarge";
    case ENOSPC: return "StorageFull";
    case ESPIPE: return "NotSeekable";
    case EROFS: return "ReadOnlyFilesystem";
    case EMLINK: return "TooManyLinks";
    case EPIPE: return "BrokenPipe";
    case EDEADLK: return "Deadlock";
    case ENAMETOOLONG: return "InvalidFilename";
    case ENOSYS:
    case EOPNOTSUPP: return "Unsupported";
    case ENOTEMPTY: return "DirectoryNotEmpty";
    case ELOOP: return "FilesystemLoop";
    case EADDRINUSE: return "AddrInUse";
    case EADDRNOTAVAIL: return "AddrNotAvailable";
    case ENETDOWN: return "NetworkDown";
    case ENETUNREACH: return "NetworkUnreachable";
    case ECONNABORTED: return "ConnectionAborted";
    case ECONNRESET: return "ConnectionReset";
    case ENOTCONN: return "NotConnected";
    case ETIMEDOUT: return "TimedOut";
    case ECONNREFUSED: return "ConnectionRefused";
    case EHOSTUNREACH: return "HostUnreachable";
    case EINPROGRESS: return "InProgress";
    case ESTALE: return "StaleNetworkFileHandle";
    case EDQUOT: return "QuotaExceeded";
    default: return "Uncategorized";
    }
}

// 0, or the number of the error.
int append(const std::filesystem::path& path, std::string_view line) {
    const int file = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file < 0) return errno;
    int error = 0;
    while (!line.empty() && !error) {
        const ssize_t written = write(file, line.data(), line.size());
        if (written > 0) {
            line.remove_prefix(static_cast<std::size_t>(written));
        } else if (written == 0) {
            error = write_zero;
        } else if (errno != EINTR) {
            error = errno;
        }
    }
    close(file);
    return error;
}

std::uint64_t now_ms() {
    using namespace std::chrono;
    const auto time = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    return static_cast<std::uint64_t>(std::max<std::int64_t>(time, 0));
}

}  // namespace

std::optional<std::string_view> code(std::string_view text) {
    const auto allowed = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_'; };
    if (text.empty() || text.size() > 64 || !std::ranges::all_of(text, allowed)) return std::nullopt;
    return text;
}

void Diagnostics::record(std::string_view event, Json context, Json result) {
    const std::lock_guard held(lock_);
    const Json record{
        {"context", std::move(context)}, {"event", event}, {"result", std::move(result)}, {"time_ms", now_ms()}};

    int error = 0;
    struct stat status;
    if (stat(path_.c_str(), &status) == 0 && status.st_size >= full_size) {
        auto older = path_;
        if (rename(path_.c_str(), older.replace_extension("log.1").c_str()) != 0) error = errno;
    }
    if (!error) error = append(path_, record.dump() + "\n");
    if (!error) return;
    const auto name = failure_name(error);
    std::fprintf(stderr, "Не удалось записать диагностику: %.*s\n", static_cast<int>(name.size()), name.data());
}

}  // namespace diagnostics
