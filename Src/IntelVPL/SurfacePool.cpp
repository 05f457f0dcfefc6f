/*
 * Lends surfaces to the decoder and keeps each from being used again while a decoder call, an
 * uncopied picture or the runtime still holds it. Take gives an index for one call and PutBack
 * ends that loan; a picture that came out stays barred until Release. The mutex guards these marks
 * but not the adding of surfaces, so the pool must be filled before others use it.
 */
#include "IntelVPL/SurfacePool.h"

#include "Framework/Trace.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/SessionUse.h"

#include <atomic>
#include <chrono>

namespace Wendrix::IntelVPL {

void SurfacePool::Add(const mfxFrameSurface1& surface) {
    // Each surface has its own allocation, so its address, which serves as the key in mPictures,
    // stays the same when the vector grows.
    mSurfaces.push_back(std::make_unique<mfxFrameSurface1>(surface));
    mTaken.push_back(false);
}

// To be called with mMutex held.
bool SurfacePool::IsFree(uint32_t index) const {
    mfxFrameSurface1& surface = *mSurfaces[index];
    return !mTaken[index] && !mPictures.contains(&surface) &&
           std::atomic_ref(surface.Data.Locked).load() == 0; // the runtime's threads count there
}

void SurfacePool::CountCopies(int change) {
    const std::scoped_lock lock(mMutex);
    mCopies += change;
}

std::optional<uint32_t> SurfacePool::Take(const SessionUse& session,
                                          const std::function<bool()>& deliver) {
    constexpr std::chrono::milliseconds kPause{5}; // nobody tells when the runtime unlocks
    const int passes = surfacePasses;
    const auto endOfCopies = std::chrono::steady_clock::now() + busyLimit.load();
    std::unique_lock lock(mMutex);
    // 100 passes of 5 ms make the half second. Only a pause that runs out counts as a pass, and
    // while copies are under way not even that, until endOfCopies.
    for (int pass = 0; pass < passes && !mSurfaces.empty() && !session.IsClosed();) {
        for (uint32_t index = 0; index < mSurfaces.size(); ++index)
            if (IsFree(index)) {
                WENDRIX_TRACE(8, "IntelVPLDecoder", "Free Surface Index " << index);
                mTaken[index] = true;
                return index;
            }
        // Unlocked, because deliver may lead to Release, which takes the same mutex.
        lock.unlock();
        const bool isDelivered = deliver();
        lock.lock();
        if (!isDelivered && mReleased.wait_for(lock, kPause) == std::cv_status::timeout &&
            (mCopies == 0 || std::chrono::steady_clock::now() >= endOfCopies))
            ++pass;
    }
    return std::nullopt;
}

void SurfacePool::PutBack(uint32_t index, mfxFrameSurface1* picture) {
    const std::scoped_lock lock(mMutex);
    mTaken[index] = false;
    if (!picture)
        return;
    // The picture may be another surface than the one lent for this call, so the index becomes
    // free while the picture's own address is barred.
    mPictures[picture] = index;
    WENDRIX_TRACE(7, "IntelVPLDecoder", "Add Surface Index From map " << index);
    if (mPictures.size() == mSurfaces.size())
        WENDRIX_TRACE(7, "IntelVPLDecoder", "Gate Closed");
}

void SurfacePool::Release(mfxFrameSurface1* picture) {
    const std::scoped_lock lock(mMutex);
    const auto found = mPictures.find(picture);
    // A picture that is unknown or already released is ignored.
    if (found == mPictures.end())
        return;
    WENDRIX_TRACE(8, "IntelVPLDecoder", "Free Surface Index From map " << found->second);
    mPictures.erase(found);
    // Wakes a waiting Take at once instead of after its pause.
    mReleased.notify_all();
}

} // namespace Wendrix::IntelVPL
