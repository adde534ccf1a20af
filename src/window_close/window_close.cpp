/*
 * Tracks the close request of each window, and counts the commands that closing has to wait for. A
 * request goes from Ask to finish() or end(); once force is offered, the page's answers no longer
 * count and only end() clears it. Both classes do each step under their mutex.
 */
#include "window_close/window_close.h"

#include <thread>

namespace window_close {

WindowClose::Step WindowClose::request(const std::string& window, Clock::time_point now) {
    const std::lock_guard held(lock_);
    State& state = windows_[window];
    if (!state.pending) {
        // The assignment also resets `acknowledged` and `force_offered`. Only the number lives on:
        // after request 1 comes 2, and a late answer to 1 is refused.
        state = {.last = state.last + 1, .pending = true, .since = now};
        return {Step::Ask, state.last};
    }
    // An acknowledged request may hang as well: asking again after 5 s is the way out.
    if (state.force_offered || now - state.since < answer_time) return {Step::Wait};
    state.force_offered = true;
    return {Step::OfferForce};
}

bool WindowClose::unanswered(const std::string& window, std::uint32_t request) {
    const std::lock_guard held(lock_);
    State& state = windows_[window];
    if (!current(state, request) || state.acknowledged) return false;
    return state.force_offered = true;
}

bool WindowClose::acknowledge(const std::string& window, std::uint32_t request) {
    const std::lock_guard held(lock_);
    State& state = windows_[window];
    if (!current(state, request)) return false;
    return state.acknowledged = true;
}

bool WindowClose::finish(const std::string& window, std::uint32_t request) {
    const std::lock_guard held(lock_);
    State& state = windows_[window];
    if (!current(state, request)) return false;
    state.pending = false;
    return true;
}

// The entry and its number are kept, so the next request can't be mistaken for this one.
void WindowClose::end(const std::string& window) {
    const std::lock_guard held(lock_);
    windows_[window].pending = false;
}

bool WindowClose::pending(const std::string& window) {
    const std::lock_guard held(lock_);
    return windows_[window].pending;
}

std::optional<OperationsLock::Hold> OperationsLock::take(int change) {
    const std::lock_guard held(mutex_);
    // Two running commands make 2, which refuses an exclusive hold; at 0 it is granted and makes
    // -1, which refuses everyone. release() subtracts the same change, back to 0.
    if (change == exclusive ? holders_ != 0 : holders_ < 0) return std::nullopt;
    holders_ += change;
    return Hold(this, change);
}

void OperationsLock::release(int change) {
    const std::lock_guard held(mutex_);
    holders_ -= change;
}

// Tries at least once, even with a limit of zero. The lock isn't reserved while this sleeps, so
// commands can still start.
std::optional<OperationsLock::Hold> wait_for_idle(OperationsLock& operations, Clock::duration limit) {
    const auto end = Clock::now() + limit;
    for (;;) {
        if (auto hold = operations.try_exclusive()) return hold;
        if (Clock::now() >= end) return std::nullopt;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

}  // namespace window_close
