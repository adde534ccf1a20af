#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"

// A window never closes behind its page's back. The page is asked with a numbered request, acknowledges it, settles its
// writes and answers. If it stays silent for 5 s, the user may close the window by force.
namespace window_close {

using Clock = std::chrono::steady_clock;
inline constexpr auto answer_time = std::chrono::seconds(5);

// The pending close requests of all windows, by label. From any thread.
class WindowClose {
public:
    struct Step {
        enum Kind { Ask, OfferForce, Wait } kind;
        std::uint32_t request = 0;
    };
    // The user, the page or an update wants the window closed.
    Step request(const std::string& window, Clock::time_point now = Clock::now());
    // 5 s after `Ask`: whether force should be offered now.
    bool unanswered(const std::string& window, std::uint32_t request);

    // The page's two answers. False: the request isn't the pending one any more, or force has been offered.
    bool acknowledge(const std::string& window, std::uint32_t request);
    bool finish(const std::string& window, std::uint32_t request);

    void end(const std::string& window);  // the user chose to stay, or the window is gone
    bool pending(const std::string& window);

private:
    struct State {
        std::uint32_t last = 0;
        bool pending = false, acknowledged = false, force_offered = false;
        Clock::time_point since;
    };
    bool current(const State& state, std::uint32_t request) const {
        return state.pending && !state.force_offered && state.last == request;
    }
    std::mutex lock_;
    std::map<std::string, State> windows_;
};

// Commands share it while they run; closing needs it alone. Nobody waits inside: who can't have it at once is refused.
class OperationsLock {
public:
    class Hold {
    public:
        Hold(Hold&& other) noexcept : lock_(std::exchange(other.lock_, nullptr)), change_(other.change_) {}
        Hold& operator=(Hold&&) = delete;
        ~Hold() {
            if (lock_) lock_->release(change_);
        }

    private:
        friend class OperationsLock;
        Hold(OperationsLock* lock, int change) : lock_(lock), change_(change) {}
        OperationsLock* lock_;
        int change_;
    };
    std::optional<Hold> try_share() { return take(1); }
    std::optional<Hold> try_exclusive() { return take(exclusive); }

private:
    static constexpr int exclusive = -1;
    std::optional<Hold> take(int change);
    void release(int change);
    std::mutex mutex_;
    int holders_ = 0;  // -1: held exclusively
};

// Waits for running commands to end, up to `limit`.
std::optional<OperationsLock::Hold> wait_for_idle(OperationsLock& operations,
                                                  Clock::duration limit = std::chrono::seconds(12));

}  // namespace window_close
