#include "quoncore/threads.h"

namespace quoncore::threads {

void Gate::Open() {
    const std::scoped_lock lock(mMutex);
    mIsOpen = true;
    mOpened.notify_all();
}

void Gate::Close() {
    const std::scoped_lock lock(mMutex);
    mIsOpen = false;
}

bool Gate::PassThroughUntil(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock lock(mMutex);
    return mOpened.wait_until(lock, deadline, [&] { return mIsOpen; });
}

} // namespace quoncore::threads
