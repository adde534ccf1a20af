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

inline thread_local std::optional<Operation> OPERATION;

// The stage in which an exception of a library left its work. Such a fault is first seen further out, where the earlier
// stage is back in place.
inline thread_local std::optional<Operation> LEFT_OPERATION;

// The stage for a report of the fault that this thread is handling.
inline std::optional<Operation> reported_operation() {
    const auto left = std::exchange(LEFT_OPERATION, std::nullopt);
    return left ? left : OPERATION;
}

// Runs the work with its stage set, and puts the earlier stage back afterwards.
template <typename Work>
auto operation(const char* name, const char* phase, Work&& work) {
    struct Restore {
        std::optional<Operation> earlier;
        ~Restore() { OPERATION = earlier; }
    } restore{std::exchange(OPERATION, Operation{name, phase})};
    try {
        return std::forward<Work>(work)();
    } catch (const Fault&) {
        throw;  // reported where it happened
    } catch (...) {
        LEFT_OPERATION = OPERATION;
        throw;
    }
}

}  // namespace incident
