#pragma once

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string>

#include "support/profile.h"

// What the native benchmarks share.
namespace bench {

using test::must;

// An empty directory on a disk that costs nothing, where the system has one.
inline test::TemporaryDirectory memory_directory() {
    const std::filesystem::path memory = "/dev/shm";
    return test::TemporaryDirectory(std::filesystem::is_directory(memory) ? memory
                                                                          : std::filesystem::temp_directory_path());
}

// An id of the kind that a letter stands for.
inline std::string id(char kind, int number) {
    char text[40];
    std::snprintf(text, sizeof text, "01ARZ3NDEKTSV4RR%c%09d", kind, number);
    return text;
}

template <typename Work>
double seconds(const Work& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace bench
