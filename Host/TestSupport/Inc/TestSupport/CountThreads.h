#pragma once

#include <chrono>
#include <filesystem>
#include <iterator>
#include <thread>

// Threads of this process as the system sees them.
inline size_t CountThreads() {
    // ThreadSanitizer starts one of its own together with the first.
    static const bool isWarm = (std::thread([] {}).join(), true);
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return isWarm ? size_t(std::distance(begin(threads), end(threads))) : 0;
}

// The system lists a thread for a moment after it was joined.
inline bool ThreadsFallTo(size_t count, std::chrono::milliseconds within) {
    const auto deadline = std::chrono::steady_clock::now() + within;
    while (CountThreads() > count && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return CountThreads() <= count;
}
