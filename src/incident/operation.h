#pragma once

#include <optional>
#include <utility>

// What the current thread is doing, for the report of a fault: names from the incident catalogue.
namespace incident {

struct Operation {
    const char* operation;
    const char* phase;
};

inline thread_local std::optional<Operation> OPERATION;

// Runs the work with its stage set, and puts the earlier stage back afterwards.
template <typename Work>
auto operation(const char* name, const char* phase, Work&& work) {
    struct Restore {
        std::optional<Operation> earlier;
        ~Restore() { OPERATION = earlier; }
    } restore{std::exchange(OPERATION, Operation{name, phase})};
    return std::forward<Work>(work)();
}

}  // namespace incident
