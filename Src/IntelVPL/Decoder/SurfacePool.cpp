/*
 * Hands out surfaces for decoder calls and keeps them from reuse until their pictures have been
 * copied. Take marks a surface, PutBack unmarks it and files the call's picture, and Release
 * forgets the picture and wakes the Takes that wait. These states change under mMutex, while the
 * runtime's own lock count is read atomically.
 */
#include "IntelVPL/Decoder/SurfacePool.h"

#include "Framework/Trace.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/Decoder/SessionUse.h"

#include <algorithm>
#include <atomic>
#include <chrono>

namespace Wendrix::IntelVPL {

// Takes no lock, so it has to be done before other threads use the pool. Surfaces are allocated
// one by one because their addresses are keys in mPictures and must survive the vector's growth.
void SurfacePool::Add(const mfxFrameSurface1& surface) {
    mSurfaces.push_back(std::make_unique<mfxFrameSurface1>(surface));
    mTaken.push_back(false);
}

bool SurfacePool::IsFree(uint32_t index) const {
    mfxFrameSurface1& surface = *mSurfaces[index];
    return !mTaken[index] && !mPictures.contains(&surface) &&
           std::atomic_ref(surface.Data.Locked).load() == 0; // the runtime's threads count there
}

// Whether a picture is being copied, or waits for a thread: the runtime has done its part.
bool SurfacePool::IsMachineBusy() const {
    return !mPictures.empty() &&
           (!mIsRuntimeAwaited || std::ranges::any_of(mPictures, [](const auto& entry) {
               return entry.second.isFinished;
           }));
}

std::optional<uint32_t> SurfacePool::Take(const SessionUse& session, const BusyWait& limit,
                                          const std::function<bool()>& copy) {
    constexpr std::chrono::milliseconds kPause{5}; // nobody tells when the runtime unlocks
    const int passes = surfacePasses;
    std::unique_lock lock(mMutex);
    for (int pass = 0; !mSurfaces.empty() && !session.IsClosed();) {
        for (uint32_t index = 0; index < mSurfaces.size(); ++index)
            if (IsFree(index)) {
                WENDRIX_TRACE(8, "IntelVPLDecoder", "Free Surface Index " << index);
                mTaken[index] = true;
                return index;
            }
        if (pass == passes)
            return std::nullopt;
        // `copy` may end in Release, which locks the same mutex.
        lock.unlock();
        const bool isCopied = copy();
        lock.lock();
        // A pass counts when nothing was copied, the whole pause went by, and the machine isn't
        // busy or the limit is over. 100 such passes of 5 ms make half a second; a wake-up by
        // Release leads to a new search that costs no pass.
        if (!isCopied && mReleased.wait_for(lock, kPause) == std::cv_status::timeout &&
            (!IsMachineBusy() || limit.IsOver()))
            ++pass;
    }
    return std::nullopt;
}

// `picture` may be another surface than the one at `index`, since pictures can come out in another
// order than they went in. Both changes happen under one lock, so that no Take finds the surface
// free in between.
void SurfacePool::PutBack(uint32_t index, mfxFrameSurface1* picture) {
    const std::scoped_lock lock(mMutex);
    mTaken[index] = false;
    if (!picture)
        return;
    mPictures[picture] = {index};
    WENDRIX_TRACE(7, "IntelVPLDecoder", "Add Surface Index From map " << index);
    if (mPictures.size() == mSurfaces.size())
        WENDRIX_TRACE(7, "IntelVPLDecoder", "Gate Closed");
}

// There is one flag for the whole pool, so two waits mustn't overlap: the first EndWait would
// clear it for both.
void SurfacePool::BeginWait() {
    const std::scoped_lock lock(mMutex);
    mIsRuntimeAwaited = true;
}

void SurfacePool::EndWait(mfxFrameSurface1* picture) {
    const std::scoped_lock lock(mMutex);
    mIsRuntimeAwaited = false;
    if (const auto found = mPictures.find(picture); found != mPictures.end())
        found->second.isFinished = true;
}

void SurfacePool::Release(mfxFrameSurface1* picture) {
    const std::scoped_lock lock(mMutex);
    const auto found = mPictures.find(picture);
    if (found == mPictures.end())
        return;
    WENDRIX_TRACE(8, "IntelVPLDecoder", "Free Surface Index From map " << found->second.work);
    mPictures.erase(found);
    mReleased.notify_all();
}

} // namespace Wendrix::IntelVPL
