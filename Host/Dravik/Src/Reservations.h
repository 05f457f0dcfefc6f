#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace Dravik {

// Work that a device has to stay for.
class Reservations {
public:
    void Acquire() {
        const std::scoped_lock lock(mMutex);
        ++mCount;
    }
    void Release() {
        const std::scoped_lock lock(mMutex);
        if (--mCount > 0)
            return;
        ++mTimesFree;
        mReleased.notify_all();
    }
    // At some moment since the call: new ones may come at any time.
    void WaitUntilNone() {
        std::unique_lock lock(mMutex);
        mReleased.wait(lock,
                       [&, before = mTimesFree] { return mCount == 0 || mTimesFree > before; });
    }

private:
    std::mutex mMutex;
    std::condition_variable mReleased;
    size_t mCount = 0;
    uint64_t mTimesFree = 0; // how often the last one was released
};

} // namespace Dravik
