/*
 * Codes pictures on the queue's thread while the program's thread hands in surfaces and gets sync
 * points. Each promised buffer and each coded picture joins its own list, and the two are paired
 * first to first, whichever side comes earlier. Counts of pictures taken and promised decide when
 * a call owes a sync point. A failure breaks the stream for good: open promises are dropped and
 * later calls are refused.
 */
#include "Encoding.h"

#include "VPLRuntime/IntelMachine.h"

#include <FFmpegBridge/Planes.h>

#include <cstring>

namespace VPLRuntime {

using namespace FFmpegBridge;

namespace {

constexpr size_t kThousand = 1000;

// Free bytes behind the data already there: with MaxLength 1000, offset 100 and length 300 it is
// 600. The sum has 64 bits, since two 32-bit values could wrap; a full buffer, or one without
// memory, has room for 0.
size_t RoomIn(const mfxBitstream& buffer) {
    const uint64_t used = uint64_t(buffer.DataOffset) + buffer.DataLength;
    return buffer.Data && used < buffer.MaxLength ? buffer.MaxLength - used : 0;
}

// As players assume it where a stream says nothing.
YCbCrCoding CodingFor(int height) {
    constexpr int kHighestSD = 576;
    return {height > kHighestSD ? ColorMatrix::BT709 : ColorMatrix::BT601};
}

} // namespace

mfxFrameAllocRequest RequestEncoderSurfaces(const mfxVideoParam& parameters) {
    const bool isInSystemMemory = parameters.IOPattern == MFX_IOPATTERN_IN_SYSTEM_MEMORY;
    mfxFrameAllocRequest request{};
    request.Info = parameters.mfx.FrameInfo;
    request.Type = mfxU16(
        MFX_MEMTYPE_EXTERNAL_FRAME | MFX_MEMTYPE_FROM_ENCODE |
        (isInSystemMemory ? MFX_MEMTYPE_SYSTEM_MEMORY : MFX_MEMTYPE_VIDEO_MEMORY_DECODER_TARGET));
    request.NumFrameMin = request.NumFrameSuggested = kMostWaiting + 1; // one is being coded
    return request;
}

// The count of held back pictures is read before the encoder is moved into its member, which is
// declared later. `value()` throws if the encoder can't tell the count.
Encoding::Encoding(const EncodingPlan& plan, std::unique_ptr<VideoEncoder> encoder,
                   const mfxFrameAllocator& allocator, SyncPoints& points, FrameQueue& queue)
    : mPlan(plan), mHeldBack(encoder->PicturesHeldBack().value()), mAllocator(allocator),
      mPoints(points), mQueue(queue), mEncoder(std::move(encoder)) {}

std::unique_ptr<Encoding> Encoding::Open(const EncodingPlan& plan,
                                         const mfxFrameAllocator& allocator, SyncPoints& points,
                                         FrameQueue& queue) {
    std::string reason;
    auto encoder = VideoEncoder::Open(plan.settings, reason);
    if (!encoder)
        return nullptr;
    return std::unique_ptr<Encoding>(
        new Encoding(plan, std::move(encoder), allocator, points, queue));
}

Encoding::~Encoding() {
    // The flag comes first, so that tasks which haven't started skip their coding. They hold
    // `this`, so the queue must be finished before the members go.
    mIsClosing = true;
    mQueue.Finish();
}

mfxStatus Encoding::EncodeFrame(mfxFrameSurface1* surface, mfxBitstream& output,
                                mfxSyncPoint& point) {
    if (mIsBroken)
        return MFX_ERR_DEVICE_FAILED;
    // With 2 held back, the first two surfaces give no point and the third gives the first. If the
    // stream ends after these three, two calls without a surface fetch the rest, and the next gets
    // MFX_ERR_MORE_DATA.
    const int64_t due = surface ? mTaken + 1 - mHeldBack : mTaken;
    const bool isPictureDue = mPromised < due;
    if (!surface && !isPictureDue)
        return MFX_ERR_MORE_DATA;
    // Checked before the surface is taken, so the program can repeat the call with a larger buffer
    // and nothing is counted twice.
    if (isPictureDue && RoomIn(output) < LargestPicture(mPlan) * kThousand)
        return MFX_ERR_NOT_ENOUGH_BUFFER;
    if (surface) {
        if (const mfxStatus status = Take(*surface); status != MFX_ERR_NONE)
            return status;
    } else {
        EndStream();
    }
    if (!isPictureDue)
        return MFX_ERR_MORE_DATA;
    point = Promise(output);
    return MFX_ERR_NONE;
}

mfxStatus Encoding::Take(mfxFrameSurface1& surface) {
    if (mHasEnded)
        return MFX_ERR_UNDEFINED_BEHAVIOR;
    if (mQueue.WaitingTasks() >= kMostWaiting)
        return MFX_WRN_DEVICE_BUSY;
    const std::optional<PictureTarget> picture = FindPicture(surface, mAllocator);
    if (!picture || surface.Info.FourCC != mPlan.frames.FourCC ||
        surface.Info.Width != mPlan.frames.Width || surface.Info.Height != mPlan.frames.Height)
        return MFX_ERR_INVALID_VIDEO_PARAM;
    // Counted only after all checks: a busy or refused call leaves the sum in EncodeFrame
    // unchanged.
    ++mTaken;
    // The task owns the SurfaceUse, which thus lasts until the task itself is gone. The crop is
    // the plan's, not the surface's own.
    mQueue.Add([this, view = CropPicture(*picture, mPlan.frames), use = SurfaceUse(surface)] {
        if (!mIsClosing)
            Encode(view);
    });
    return MFX_ERR_NONE;
}

void Encoding::EndStream() {
    // Each fetching call at the end comes through here, but the encoder may be finished only once.
    if (std::exchange(mHasEnded, true))
        return;
    mQueue.Add([this] {
        if (!mIsClosing)
            Finish();
    });
}

mfxSyncPoint Encoding::Promise(mfxBitstream& output) {
    ++mPromised;
    const std::scoped_lock lock(mMutex);
    mOutputs.push_back({&output, mPoints.Make()});
    // Read before matching, which may remove the entry at once if its picture is already coded.
    const mfxSyncPoint point = mOutputs.back().promise.Point();
    // Break sets the flag under the same mutex: either it clears this entry, or the flag is seen
    // here. No promise stays behind in a broken stream.
    mIsBroken ? mOutputs.clear() : MatchOutputs();
    return point;
}

void Encoding::Encode(const PictureTarget& picture) {
    if (mIsBroken)
        return;
    if (Calls::Enter(kEncodePicture))
        return Break();
    PictureView view = picture;
    if (view.format.isRGB) {
        // The encoder gets NV12 in place of RGB. The view then points into this member, so it must
        // not be resized before the encoder has returned.
        mConverted.resize(PictureBytes(kNV12, view.width, view.height));
        PictureTarget converted = LayOutPicture(kNV12, view.width, view.height, mConverted.data());
        converted.isInterlaced = mPlan.settings.fieldOrder != FieldOrder::Progressive;
        if (!ConvertPlanes(view, {}, converted, CodingFor(view.height)))
            return Break();
        view = converted;
    }
    if (!mEncoder->Encode(view, [this](const EncodedPicture& coded) { Deliver(coded); }))
        Break();
}

void Encoding::Finish() {
    if (!mIsBroken && !mEncoder->Finish([this](const EncodedPicture& coded) { Deliver(coded); }))
        Break();
}

void Encoding::Deliver(const EncodedPicture& picture) {
    const std::scoped_lock lock(mMutex);
    // The bytes are copied, as the promise for this picture may come only with a later call.
    mCoded.push_back({{picture.data.begin(), picture.data.end()}, picture.isKeyFrame});
    MatchOutputs();
}

// Without one picture, no later one would go into its own buffer.
void Encoding::Break() {
    const std::scoped_lock lock(mMutex);
    mIsBroken = true;
    mOutputs.clear();
}

void Encoding::MatchOutputs() {
    while (!mOutputs.empty() && !mCoded.empty()) {
        const Coded coded = std::move(mCoded.front());
        mCoded.pop_front();
        Output output = std::move(mOutputs.front());
        mOutputs.pop_front();
        mfxBitstream& buffer = *output.buffer;
        // The picture is lost to its own promise alone; the next one still goes to the next
        // buffer.
        if (coded.bytes.size() > RoomIn(buffer)) {
            output.promise.Finish(MFX_ERR_NOT_ENOUGH_BUFFER);
            continue;
        }
        std::memcpy(buffer.Data + buffer.DataOffset + buffer.DataLength, coded.bytes.data(),
                    coded.bytes.size());
        buffer.DataLength += mfxU32(coded.bytes.size());
        buffer.FrameType = coded.isKeyPicture
                               ? MFX_FRAMETYPE_I | MFX_FRAMETYPE_REF | MFX_FRAMETYPE_IDR
                               : MFX_FRAMETYPE_UNKNOWN;
        // Last, since the program may read the buffer as soon as the promise is kept.
        output.promise.Finish(MFX_ERR_NONE);
    }
}

} // namespace VPLRuntime
