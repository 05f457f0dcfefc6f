#include "quoncore/debug.h"
#include "quoncore/threads.h"

#include <algorithm>

namespace quoncore::threads {

namespace {

void ReportSuspectedDeadlock(std::string_view lockName, uint64_t owner) {
    std::ostringstream message;
    message << "Suspected deadlock: thread " << GetCurrentThreadID() << " still waits for lock \""
            << lockName << "\", which thread " << owner << " holds";
    debug::DoSimpleAssert(__FILE__, __LINE__, "RecursiveMutex::Lock", "locked in time",
                          message.str());
}

} // namespace

RecursiveMutex::RecursiveMutex(std::string_view name) {
    name.copy(mState->name.data(), mState->name.size() - 1);
}

void RecursiveMutex::Lock(const char* lockName, uint32_t milliseconds) {
    const uint64_t self = GetCurrentThreadID();
    std::unique_lock lock(mState->mutex);
    const auto isAvailable = [&] { return mState->owner == 0 || mState->owner == self; };
    if (!isAvailable() &&
        !mState->released.wait_for(lock, std::chrono::milliseconds(milliseconds), isAvailable)) {
        const uint64_t owner = mState->owner;
        lock.unlock();
        ReportSuspectedDeadlock(lockName ? lockName : mState->name.data(), owner);
        lock.lock();
        mState->released.wait(lock, isAvailable);
    }
    mState->owner = self;
    ++mState->depth;
}

void RecursiveMutex::Unlock() {
    const std::scoped_lock lock(mState->mutex);
    if (--mState->depth > 0)
        return;
    mState->owner = 0;
    mState->released.notify_one();
}

} // namespace quoncore::threads
