#include "WinServices/Event.h"

#include <algorithm>

namespace WinServices {

// Longer ones would overflow the clock; "for ever" is asked for as the largest value.
constexpr std::chrono::milliseconds kLongestWait = std::chrono::years(1);

void Event::Set() {
    // Told under the lock: whoever was waiting may destroy the event at once.
    const std::scoped_lock lock(mMutex);
    mIsSignaled = true;
    if (mMode == ResetMode::Automatic)
        mSignaled.notify_one();
    else
        mSignaled.notify_all();
}

void Event::Reset() {
    const std::scoped_lock lock(mMutex);
    mIsSignaled = false;
}

bool Event::WaitFor(std::chrono::milliseconds timeout) {
    std::unique_lock lock(mMutex);
    if (!mSignaled.wait_for(lock, std::min(timeout, kLongestWait), [&] { return mIsSignaled; }))
        return false;
    if (mMode == ResetMode::Automatic)
        mIsSignaled = false;
    return true;
}

} // namespace WinServices
