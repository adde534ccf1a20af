/*
 * Sends broken invariants to one replaceable hook and unwinds by exception up to run_guarded,
 * which turns that into false.
 */
#include "base/fault.h"

#include <cstdio>
#include <utility>

namespace {

FaultHook& hook() {
    static FaultHook current = [](std::string_view what) {
        std::fprintf(stderr, "Внутренняя ошибка: %.*s\n", static_cast<int>(what.size()), what.data());
    };
    return current;
}

}  // namespace

void fault(std::string_view what) {
    if (hook()) hook()(what);
    throw Fault(std::string(what));
}

FaultHook set_fault_hook(FaultHook next) { return std::exchange(hook(), std::move(next)); }

bool run_guarded(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const Fault&) {
    } catch (const std::exception& error) {
        // A Fault is caught separately above, because fault() has already called the hook for it.
        if (hook()) hook()(error.what());
    }
    return false;
}
