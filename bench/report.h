#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

namespace bench {

// One line for each figure: its name, the value, the aim, and whether it is met.
inline void report(const std::string& name, double value, double aim, const char* unit) {
    std::printf("%-32s %10.2f %-4s aim %8.2f %-4s %s\n", name.c_str(), value, unit, aim, unit,
                value <= aim ? "ok" : "short");
    std::fflush(stdout);
}

// The median of several runs, in milliseconds.
inline double milliseconds(int runs, const std::function<void()>& work) {
    std::vector<double> times;
    for (int i = 0; i < runs; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    std::ranges::nth_element(times, times.begin() + runs / 2);
    return times[static_cast<std::size_t>(runs / 2)];
}

}  // namespace bench
