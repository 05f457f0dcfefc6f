#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

namespace Wendrix::IntelVPL {

// A GPU that stays busy for longer counts as failed. Tests shorten it.
inline std::atomic<std::chrono::milliseconds> busyLimit{std::chrono::minutes(1)};

// Between two tries of a call that a busy GPU refuses.
class BusyWait {
public:
    bool IsOver() const { return std::chrono::steady_clock::now() >= mEnd; }
    // False, at once, when the limit is over.
    bool Wait() {
        if (IsOver())
            return false;
        std::this_thread::sleep_for(mPause);
        mPause = std::min(mPause + std::chrono::milliseconds(1), kLongestPause);
        return true;
    }

private:
    static constexpr std::chrono::milliseconds kLongestPause{5};

    std::chrono::milliseconds mPause{1};
    const std::chrono::steady_clock::time_point mEnd =
        std::chrono::steady_clock::now() + busyLimit.load();
};

} // namespace Wendrix::IntelVPL
