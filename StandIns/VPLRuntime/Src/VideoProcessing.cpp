/*
 * Scales pictures from one surface into another on the session's queue. Open checks the formats
 * and sizes once; RunFrame then only compares surfaces with what was agreed, makes a sync point
 * and queues a task that owns the promise and a hold on both surfaces. On the queue's thread,
 * Process scales the whole picture or, for interlaced video, one field after the other. The
 * destructor has to wait for the queue, since tasks use the object itself.
 */
#include "VideoProcessing.h"

#include <algorithm>
#include <span>

namespace VPLRuntime {

using namespace FFmpegBridge;

namespace {

mfxFrameAllocRequest Request(const mfxFrameInfo& frames, bool isInSystemMemory, int type) {
    mfxFrameAllocRequest request{};
    request.Info = frames;
    request.Type = mfxU16(
        MFX_MEMTYPE_EXTERNAL_FRAME | type |
        (isInSystemMemory ? MFX_MEMTYPE_SYSTEM_MEMORY : MFX_MEMTYPE_VIDEO_MEMORY_PROCESSOR_TARGET));
    // One surface is enough for each side, as a frame depends on no other.
    request.NumFrameMin = request.NumFrameSuggested = 1;
    return request;
}

bool IsInterlaced(const mfxFrameInfo& frames) {
    return frames.PicStruct != MFX_PICSTRUCT_PROGRESSIVE;
}

// Only sizes and depths change: no colours, no rates, no fields.
bool CanProcess(const mfxFrameInfo& input, const mfxFrameInfo& output) {
    constexpr int kLargest = 8192;
    const PictureFormat from = LayoutOf(input.FourCC), to = LayoutOf(output.FourCC);
    const auto isSound = [](const mfxFrameInfo& frames, const PictureFormat& format) {
        const int rowUnit = IsInterlaced(frames) ? 4 : 1;
        // Interlaced pictures need a multiple of 4 rows: each field gets half of them, and its
        // colour plane half of those again. 1080 rows give fields of 540 with 270 rows of colour;
        // 1078 are refused.
        return format.order != SampleOrder::Unknown && frames.CropW > 0 && frames.CropH > 0 &&
               frames.CropX + frames.CropW <= frames.Width &&
               frames.CropY + frames.CropH <= frames.Height &&
               std::max(frames.CropW, frames.CropH) <= kLargest && frames.CropH % rowUnit == 0;
    };
    // Rates are compared as fractions, by multiplying crosswise: 30000/1001 equals 60000/2002, as
    // both products are 60060000. 64 bits keep the products from overflowing.
    return isSound(input, from) && isSound(output, to) && from.isRGB == to.isRGB &&
           input.PicStruct == output.PicStruct &&
           uint64_t(input.FrameRateExtN) * output.FrameRateExtD ==
               uint64_t(output.FrameRateExtN) * input.FrameRateExtD;
}

// A field is seen as a picture of its own without copying: it starts at row 0 or 1 and steps over
// every other row. With a row step of 2048, field 1 begins 2048 bytes in and steps by 4096.
template<class Picture>
Picture FieldOf(Picture picture, size_t field) {
    for (size_t plane = 0; plane < picture.planes.size(); ++plane) {
        if (picture.planes[plane])
            picture.planes[plane] += ptrdiff_t(field) * picture.rowSteps[plane];
        picture.rowSteps[plane] *= 2;
    }
    picture.height /= 2;
    return picture;
}

} // namespace

std::array<mfxFrameAllocRequest, 2> RequestProcessingSurfaces(const mfxVideoParam& parameters) {
    return {Request(parameters.vpp.In, parameters.IOPattern & MFX_IOPATTERN_IN_SYSTEM_MEMORY,
                    MFX_MEMTYPE_FROM_VPPIN),
            Request(parameters.vpp.Out, parameters.IOPattern & MFX_IOPATTERN_OUT_SYSTEM_MEMORY,
                    MFX_MEMTYPE_FROM_VPPOUT)};
}

// The frame descriptions are copied, but allocator, sync points and queue are only referred to.
VideoProcessing::VideoProcessing(const mfxVideoParam& parameters,
                                 const mfxFrameAllocator& allocator, SyncPoints& points,
                                 FrameQueue& queue)
    : mInput(parameters.vpp.In), mOutput(parameters.vpp.Out), mAllocator(allocator),
      mPoints(points), mQueue(queue) {}

std::unique_ptr<VideoProcessing> VideoProcessing::Open(const mfxVideoParam& parameters,
                                                       const mfxFrameAllocator& allocator,
                                                       SyncPoints& points, FrameQueue& queue) {
    // The one thing that may be said besides: which filters the program can do without.
    const std::span buffers(parameters.ExtParam, parameters.NumExtParam);
    // True as well when there are no buffers. A null entry or another kind of buffer makes Open
    // refuse, instead of ignoring a wish of the program.
    const bool isKnown = std::ranges::all_of(buffers, [](const mfxExtBuffer* buffer) {
        return buffer && buffer->BufferId == MFX_EXTBUFF_VPP_DONOTUSE;
    });
    if (!isKnown || !CanProcess(parameters.vpp.In, parameters.vpp.Out))
        return nullptr;
    return std::unique_ptr<VideoProcessing>(
        new VideoProcessing(parameters, allocator, points, queue));
}

VideoProcessing::~VideoProcessing() {
    // Set before the wait, so that tasks which haven't begun skip the scaling. Their promises then
    // end as MFX_ERR_ABORTED when the tasks are destroyed.
    mIsClosing = true;
    // The queue belongs to the session and may hold other work too, which this also waits for.
    mQueue.Finish();
}

mfxStatus VideoProcessing::RunFrame(mfxFrameSurface1& input, mfxFrameSurface1& output,
                                    mfxSyncPoint& point) {
    // Asked before anything is promised or held, so the program can repeat the call unchanged. The
    // count takes in all that waits in the shared queue.
    if (mQueue.WaitingTasks() >= kMostWaiting)
        return MFX_WRN_DEVICE_BUSY;
    const std::optional<PictureTarget> from = FindPicture(input, mAllocator);
    const std::optional<PictureTarget> to = FindPicture(output, mAllocator);
    const auto isAsAgreed = [](const mfxFrameSurface1& surface, const mfxFrameInfo& frames) {
        return surface.Info.FourCC == frames.FourCC && surface.Info.Width == frames.Width &&
               surface.Info.Height == frames.Height;
    };
    // The crop was checked against the agreed Width and Height, so surfaces of another size could
    // let it reach outside their memory. The surfaces' own crop values aren't looked at.
    if (!from || !to || !isAsAgreed(input, mInput) || !isAsAgreed(output, mOutput))
        return MFX_ERR_INVALID_VIDEO_PARAM;
    SyncPoints::Promise promise = mPoints.MakeFleeting();
    // Taken before the promise moves into the task, which may be finished before this function
    // returns.
    point = promise.Point();
    // The surfaces are held from here until the task is destroyed, which is after the promise was
    // settled. A program that has waited for the point may therefore still find them locked for a
    // moment.
    mQueue.Add([this, source = CropPicture(*from, mInput), target = CropPicture(*to, mOutput),
                promise = std::move(promise), inputUse = SurfaceUse(input),
                outputUse = SurfaceUse(output)]() mutable {
        // Without a success the promise is left alone, and its destructor reports MFX_ERR_ABORTED.
        if (!mIsClosing && Process(source, target))
            promise.Finish(MFX_ERR_NONE);
    });
    return MFX_ERR_NONE;
}

bool VideoProcessing::Process(const PictureTarget& input, const PictureTarget& output) {
    if (!IsInterlaced(mInput))
        return mScaler.Scale(input, output);
    // Fields are scaled apart because they show different moments; filtering across neighbouring
    // rows would blend them. Open made sure that both sides have the same PicStruct, so asking the
    // input is enough.
    return mScaler.Scale(FieldOf(input, 0), FieldOf(output, 0)) &&
           mScaler.Scale(FieldOf(input, 1), FieldOf(output, 1));
}

} // namespace VPLRuntime
