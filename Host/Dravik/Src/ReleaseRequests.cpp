#include "Dravik/ReleaseRequests.h"

#include <utility>

namespace Dravik {

uint32_t ReleaseRequests::Register(Callback callback) {
    const std::scoped_lock lock(mMutex);
    mCallbacks.emplace(++mLast, std::move(callback));
    return mLast;
}

void ReleaseRequests::Remove(uint32_t registration, uint32_t) {
    decltype(mCallbacks)::node_type removed; // destroyed after the lock is gone
    const std::scoped_lock lock(mMutex);
    removed = mCallbacks.extract(registration);
}

uint64_t ReleaseRequests::Call(uint64_t request) {
    uint64_t sum = 0;
    std::unique_lock lock(mMutex);
    for (auto next = mCallbacks.begin(); next != mCallbacks.end();) {
        const auto [registration, callback] = *next;
        lock.unlock();
        sum += callback(request);
        lock.lock();
        next = mCallbacks.upper_bound(registration);
    }
    return sum;
}

} // namespace Dravik
