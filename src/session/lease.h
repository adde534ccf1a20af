#pragma once

#include <cstdint>
#include <string>

#include "base/decode.h"
#include "session/error.h"

// What lets an account work without a connection: a lease signed by the server, timed by a clock that can't be set
// back unnoticed.
namespace session::lease {

// One look at the clocks. Only samples of the same boot can be compared.
struct Clock {
    std::string boot;
    std::uint64_t elapsed = 0;  // seconds since boot, sleep included
    std::uint64_t wall = 0;     // Unix seconds

    [[nodiscard]] static LocalResult<Clock> now();

    std::string text() const;
    static decode::Result<Clock> decode(const Json& value);
};

struct SignedLease {
    std::string payload;  // both base64
    std::string signature;

    std::string text() const;
    static decode::Result<SignedLease> decode(const Json& value);
};

}  // namespace session::lease
