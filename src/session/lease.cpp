#include "session/lease.h"

#include <ctime>
#include <fstream>

namespace session::lease {

LocalResult<Clock> Clock::now() {
    Clock sample;
    std::ifstream file("/proc/sys/kernel/random/boot_id");
    timespec elapsed{};
    timespec wall{};
    if (!std::getline(file, sample.boot) || sample.boot.empty() || clock_gettime(CLOCK_BOOTTIME, &elapsed) != 0 ||
        clock_gettime(CLOCK_REALTIME, &wall) != 0 || wall.tv_sec < 0) {
        return std::unexpected(LocalError::ClockUntrusted);
    }
    sample.elapsed = static_cast<std::uint64_t>(elapsed.tv_sec);
    sample.wall = static_cast<std::uint64_t>(wall.tv_sec);
    return sample;
}

std::string Clock::text() const {
    return JsonRecord().add("boot", boot).add("elapsed", elapsed).add("wall", wall).text();
}

decode::Result<Clock> Clock::decode(const Json& value) {
    static const auto read =
        decode::record("struct Clock", decode::field("boot", &Clock::boot), decode::field("elapsed", &Clock::elapsed),
                       decode::field("wall", &Clock::wall));
    return read(value);
}

std::string SignedLease::text() const {
    return JsonRecord().add("payload", payload).add("signature", signature).text();
}

decode::Result<SignedLease> SignedLease::decode(const Json& value) {
    static const auto read = decode::record("struct SignedLease", decode::field("payload", &SignedLease::payload),
                                            decode::field("signature", &SignedLease::signature));
    return read(value);
}

}  // namespace session::lease
