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

class BusyWait;
class SessionUse;

// Looks for a free surface, 5 ms apart. Tests allow more: their machines may be busy.
inline std::atomic<int> surfacePasses{100};

// The surfaces that a session decodes into. One is free when the runtime has unlocked it and its
// last picture has been copied.
class SurfacePool {
public:
    void Add(const mfxFrameSurface1& surface);
    size_t Size() const { return mSurfaces.size(); }

    // For one call of the decoder. Empty when the runtime frees none within half a second, or when
    // the session ends meanwhile. Pictures that wait for a thread of a busy machine may take until
    // the limit, and so may copies: a GPU's first one compiles its kernel. `copy` may free a
    // surface meanwhile, and tells whether it did.
    std::optional<uint32_t> Take(const SessionUse& session, const BusyWait& limit,
                                 const std::function<bool()>& copy);
    mfxFrameSurface1& At(uint32_t index) { return *mSurfaces[index]; }
    // The call has ended: with a picture, which stays until Release, or without one.
    void PutBack(uint32_t index, mfxFrameSurface1* picture);
    // Around the time in which somebody waits for the runtime to finish the picture.
    void BeginWait();
    void EndWait(mfxFrameSurface1* picture);
    void Release(mfxFrameSurface1* picture);

private:
    struct Picture {
        uint32_t work = 0; // the index of the call's surface
        bool isFinished = false;
    };

    bool IsFree(uint32_t index) const;
    bool IsMachineBusy() const;

    std::vector<std::unique_ptr<mfxFrameSurface1>> mSurfaces;
    std::mutex mMutex;
    std::condition_variable mReleased;
    std::vector<bool> mTaken;
    std::map<mfxFrameSurface1*, Picture> mPictures;
    bool mIsRuntimeAwaited = false;
};

} // namespace Wendrix::IntelVPL
