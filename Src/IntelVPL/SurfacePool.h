#pragma once

#include <vpl/mfxvideo.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace Wendrix::IntelVPL {

class SessionUse;

// Looks for a free surface, 5 ms apart. Tests allow more: their machines may be busy.
inline std::atomic<int> surfacePasses{100};

// The surfaces that a session decodes into. One is free when the runtime has unlocked it and its
// last picture has been copied.
class SurfacePool {
public:
    void Add(const mfxFrameSurface1& surface);
    size_t Size() const { return mSurfaces.size(); }

    // A picture is on its way to the host, while this lives.
    class Copying {
    public:
        explicit Copying(SurfacePool& pool) : mPool(pool) { pool.CountCopies(1); }
        ~Copying() { mPool.CountCopies(-1); }
        Copying(const Copying&) = delete;
        Copying& operator=(const Copying&) = delete;

    private:
        SurfacePool& mPool;
    };

    // For one call of the decoder. Empty when none becomes free within half a second, or when the
    // session ends meanwhile. Copies may take longer: a GPU's first one compiles its kernel.
    // `deliver` may free one meanwhile, and tells whether it did.
    std::optional<uint32_t> Take(const SessionUse& session, const std::function<bool()>& deliver);
    mfxFrameSurface1& At(uint32_t index) { return *mSurfaces[index]; }
    // The call has ended: with a picture, which stays until Release, or without one.
    void PutBack(uint32_t index, mfxFrameSurface1* picture);
    void Release(mfxFrameSurface1* picture);

private:
    bool IsFree(uint32_t index) const;
    void CountCopies(int change);

    std::vector<std::unique_ptr<mfxFrameSurface1>> mSurfaces;
    std::mutex mMutex;
    std::condition_variable mReleased;
    std::vector<bool> mTaken;
    int mCopies = 0;
    std::map<mfxFrameSurface1*, uint32_t> mPictures; // with the index of the call's surface
};

} // namespace Wendrix::IntelVPL
