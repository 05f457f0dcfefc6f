/*
 * Hands out numbers as sync points and keeps their results until somebody fetches them. Work
 * settles its Promise on one thread and wakes those in Wait on others; one mutex guards the
 * numbers and results.
 */
#include "SyncPoints.h"

namespace VPLRuntime {

namespace {

constexpr uintptr_t kFleeting = 1;

} // namespace

SyncPoints::Promise SyncPoints::Add(uintptr_t fleeting) {
    const std::scoped_lock lock(mMutex);
    // Steps of 2 leave the lowest bit free for kFleeting. The first numbers are 2 or 3, so a point
    // is never null.
    mLastNumber += 2;
    mResults.emplace(mLastNumber | fleeting, std::nullopt);
    return {*this, mLastNumber | fleeting};
}

SyncPoints::Promise SyncPoints::Make() {
    return Add(0);
}

SyncPoints::Promise SyncPoints::MakeFleeting() {
    return Add(kFleeting);
}

void SyncPoints::Promise::Finish(mfxStatus result) {
    SyncPoints* const points = std::exchange(mPoints, nullptr);
    if (!points)
        return;
    const std::scoped_lock lock(points->mMutex);
    if (mNumber & kFleeting && result == MFX_ERR_NONE)
        points->mResults.erase(mNumber);
    else
        points->mResults[mNumber] = result;
    points->mFinished.notify_all();
}

mfxStatus SyncPoints::Wait(mfxSyncPoint point, std::chrono::milliseconds time) {
    const auto number = reinterpret_cast<uintptr_t>(point);
    std::unique_lock lock(mMutex);
    const auto isSettled = [&] {
        const auto found = mResults.find(number);
        return found == mResults.end() || found->second;
    };
    if (!mFinished.wait_for(lock, time, isSettled))
        return MFX_WRN_IN_EXECUTION;
    if (const auto result = mResults.extract(number))
        return *result.mapped();
    // A fleeting point that is gone counts as a success if its number was reached: after 2 and 5,
    // 5 succeeds and 7 is invalid.
    const bool hasSucceeded = number & kFleeting && number <= (mLastNumber | kFleeting);
    return hasSucceeded ? MFX_ERR_NONE : MFX_ERR_INVALID_HANDLE;
}

} // namespace VPLRuntime
