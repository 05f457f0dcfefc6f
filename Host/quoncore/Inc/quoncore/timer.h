// Elapsed time, by a clock that nobody sets.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace quoncore::utility {

// Stands at 0 until it is started. One thread at a time.
class Timer {
public:
    void Start() { // goes on from where it was stopped
        if (!mStart)
            mStart = Clock::now();
    }
    void Stop() {
        mElapsed = Elapsed();
        mStart.reset();
    }
    void Reset() { *this = Timer(); }

    double ElapsedMilliseconds() const { // also while it runs
        return std::chrono::duration<double, std::milli>(Elapsed()).count();
    }

private:
    using Clock = std::chrono::steady_clock;

    Clock::duration Elapsed() const {
        return mStart ? mElapsed + (Clock::now() - *mStart) : mElapsed;
    }

    Clock::duration mElapsed{0};
    std::optional<Clock::time_point> mStart; // empty: stopped
};

namespace HighPrecisionTime {

using TimeStamp = std::chrono::steady_clock::time_point;

inline TimeStamp GetCurrentTimeStamp() {
    return std::chrono::steady_clock::now();
}

// Since a moment that stays the same while the machine runs.
inline int64_t ConvertToNanos(TimeStamp time) {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(time.time_since_epoch()).count();
}

} // namespace HighPrecisionTime
} // namespace quoncore::utility
