// The session's encoder: surfaces in, and each coded picture into a buffer of the program's.
#pragma once

#include "EncodingPlan.h"
#include "FrameQueue.h"
#include "Surfaces.h"
#include "SyncPoints.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/VideoEncoder.h>

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace VPLRuntime {

mfxFrameAllocRequest RequestEncoderSurfaces(const mfxVideoParam& parameters);

// One thread calls. What is handed in must outlive it.
class Encoding {
public:
    // Null when the encoder refuses the plan.
    static std::unique_ptr<Encoding> Open(const EncodingPlan& plan,
                                          const mfxFrameAllocator& allocator, SyncPoints& points,
                                          FrameQueue& queue);
    ~Encoding(); // afterwards nothing touches surfaces and buffers any more

    // As MFXVideoENCODE_EncodeFrameAsync: without a surface the stream ends, and each call fetches
    // one of the pictures that were held back.
    mfxStatus EncodeFrame(mfxFrameSurface1* surface, mfxBitstream& output, mfxSyncPoint& point);

    const EncodingPlan& Plan() const { return mPlan; }

private:
    struct Output {
        mfxBitstream* buffer;
        SyncPoints::Promise promise;
    };
    struct Coded {
        std::vector<uint8_t> bytes;
        bool isKeyPicture;
    };

    Encoding(const EncodingPlan& plan, std::unique_ptr<FFmpegBridge::VideoEncoder> encoder,
             const mfxFrameAllocator& allocator, SyncPoints& points, FrameQueue& queue);

    mfxStatus Take(mfxFrameSurface1& surface);
    void EndStream();
    mfxSyncPoint Promise(mfxBitstream& output);

    // The queue's thread.
    void Encode(const FFmpegBridge::PictureTarget& picture);
    void Finish();
    void Deliver(const FFmpegBridge::EncodedPicture& picture);
    void Break();
    void MatchOutputs(); // under the mutex

    Calls::Alive mAlive{"VPL encoder"};
    const EncodingPlan mPlan;
    const int mHeldBack;
    const mfxFrameAllocator& mAllocator;
    SyncPoints& mPoints;
    FrameQueue& mQueue;

    int64_t mTaken = 0;
    int64_t mPromised = 0;
    bool mHasEnded = false;

    const std::unique_ptr<FFmpegBridge::VideoEncoder> mEncoder; // the queue's thread has it
    std::vector<uint8_t> mConverted;                            // so has it this: from RGB
    std::atomic<bool> mIsClosing = false;
    std::atomic<bool> mIsBroken = false;

    std::mutex mMutex; // over what follows: both ends come in the same order
    std::deque<Output> mOutputs;
    std::deque<Coded> mCoded;
};

} // namespace VPLRuntime
