#pragma once

#include <exception>
#include <mutex>
#include <optional>
#include <utility>

// A value and the mutex that guards it. A holder that ended in a fault may have left the value half changed, so from
// then on the lock is broken and nobody gets in.
template <typename T>
class Guarded {
public:
    class Lock {
    public:
        Lock(Lock&& other) noexcept
            : owner_(std::exchange(other.owner_, nullptr)), held_(std::move(other.held_)), faults_(other.faults_) {}
        Lock& operator=(Lock&&) = delete;
        ~Lock() {
            if (owner_ && std::uncaught_exceptions() > faults_) owner_->broken_ = true;
        }
        T& operator*() const { return owner_->value_; }
        T* operator->() const { return &owner_->value_; }

    private:
        friend class Guarded;
        Lock(Guarded& owner, std::unique_lock<std::mutex> held)
            : owner_(&owner), held_(std::move(held)), faults_(std::uncaught_exceptions()) {}
        Guarded* owner_;
        std::unique_lock<std::mutex> held_;
        int faults_;
    };

    template <typename... Arguments>
    explicit Guarded(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

    // Waits for the mutex. None: the lock is broken.
    [[nodiscard]] std::optional<Lock> lock() { return unless_broken(std::unique_lock(mutex_)); }
    // None as well while somebody else is in.
    [[nodiscard]] std::optional<Lock> try_lock() { return unless_broken(std::unique_lock(mutex_, std::try_to_lock)); }

private:
    std::optional<Lock> unless_broken(std::unique_lock<std::mutex> held) {
        if (!held || broken_) return std::nullopt;
        return Lock(*this, std::move(held));
    }

    std::mutex mutex_;
    bool broken_ = false;
    T value_;
};
