#pragma once

#include <optional>
#include <utility>

#include "base/fault.h"

// What the current thread is doing, for the report of a fault: names from the incident catalogue.
namespace incident {

struct Operation {
    const char* operation;
    const char* phase;
};

inline thread_local std::optional<Operation> current_operation;

// The stage in which an exception of a library left its work. Such a fault is first seen further out, where the earlier
// stage is back in place.
inline thread_local std::optional<Operation> left_operation;

// The stage for a report of the fault that this thread is handling.
inline std::optional<Operation> reported_operation() {
    const auto left = std::exchange(left_operation, std::nullopt);
    return left ? left : current_operation;
}

// Runs the work with its stage set, and puts the earlier stage back afterwards.
template <typename Work>
auto operation(const char* name, const char* phase, Work&& work) {
    struct Restore {
        std::optional<Operation> earlier;
        ~Restore() { current_operation = earlier; }
    } restore{std::exchange(current_operation, Operation{name, phase})};
    try {
        return std::forward<Work>(work)();
    } catch (const Fault&) {
        throw;  // reported where it happened
    } catch (...) {
        left_operation = current_operation;
        throw;
    }
}

}  // namespace incident
