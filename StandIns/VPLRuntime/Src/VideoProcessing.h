// The session's video processing: pictures of one size into surfaces of another.
#pragma once

#include "FrameQueue.h"
#include "Surfaces.h"
#include "SyncPoints.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Scaler.h>

#include <array>
#include <atomic>
#include <memory>

namespace VPLRuntime {

// Surfaces to read, and to write.
std::array<mfxFrameAllocRequest, 2> RequestProcessingSurfaces(const mfxVideoParam& parameters);

// One thread calls. What is handed in must outlive it.
class VideoProcessing {
public:
    // Null for what the hardware can't do.
    static std::unique_ptr<VideoProcessing> Open(const mfxVideoParam& parameters,
                                                 const mfxFrameAllocator& allocator,
                                                 SyncPoints& points, FrameQueue& queue);
    ~VideoProcessing(); // afterwards nothing touches surfaces any more

    mfxStatus RunFrame(mfxFrameSurface1& input, mfxFrameSurface1& output, mfxSyncPoint& point);

private:
    VideoProcessing(const mfxVideoParam& parameters, const mfxFrameAllocator& allocator,
                    SyncPoints& points, FrameQueue& queue);
    bool Process(const FFmpegBridge::PictureTarget& input,
                 const FFmpegBridge::PictureTarget& output);

    Calls::Alive mAlive{"VPL video processing"};
    const mfxFrameInfo mInput;
    const mfxFrameInfo mOutput;
    const mfxFrameAllocator& mAllocator;
    SyncPoints& mPoints;
    FrameQueue& mQueue;
    FFmpegBridge::Scaler mScaler{FFmpegBridge::ScalerFilter::Bicubic}; // the queue's thread has it
    std::atomic<bool> mIsClosing = false;
};

} // namespace VPLRuntime
