#pragma once

#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>

// A broken invariant of our own logic: never for bad input, a full disk or a lost network (those are returned errors).
// The hook runs first, on the faulting thread, and writes the crash marker; then the stack unwinds to the border of the
// command or thread, so that a fault inside one command ends only that command.
class Fault : public std::logic_error {
public:
    using std::logic_error::logic_error;
};

[[noreturn]] void fault(std::string_view what);

using FaultHook = std::function<void(std::string_view what)>;
// Replaces the hook and returns the earlier one. Call it while only one thread runs.
FaultHook set_fault_hook(FaultHook hook);

// Runs `work`. Anything thrown out of it counts as a fault: one that fault() has not reported yet reaches the hook
// here. False when the work ended that way.
bool run_guarded(const std::function<void()>& work);
