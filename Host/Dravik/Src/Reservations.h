#pragma once

#include <condition_variable>
#include <cstddef>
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
        if (--mCount == 0)
            mReleased.notify_all();
    }
    void WaitUntilNone() {
        std::unique_lock lock(mMutex);
        mReleased.wait(lock, [&] { return mCount == 0; });
    }

private:
    std::mutex mMutex;
    std::condition_variable mReleased;
    size_t mCount = 0;
};

} // namespace Dravik
