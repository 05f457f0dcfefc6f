#pragma once

#include <chrono>
#include <cstdint>

namespace Wendrix::H26x {

// Adds its own lifetime to a sum, in whole milliseconds.
class Stopwatch {
public:
    explicit Stopwatch(uint32_t& sum) : mSum(sum) {}
    ~Stopwatch() {
        mSum += uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(
                             std::chrono::steady_clock::now() - mStart)
                             .count());
    }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

private:
    uint32_t& mSum;
    const std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

} // namespace Wendrix::H26x
