#include "GPUDecoder/DecoderBase.h"

#include "Framework/Trace.h"
#include "Framework/VideoFrames.h"
#include "GPUDecoder/CacheRoom.h"
#include "GPUDecoder/DecodeIdentifier.h"
#include "GPUDecoder/FailureFill.h"

#include <quoncore/guard.h>
#include <Tarvel/FrameCache.h>
#include <Tarvel/GPUFrames.h>

#include <boost/rational.hpp>

#include <algorithm>
#include <limits>
#include <utility>

namespace Wendrix {

using namespace GPUDecoder;
using namespace quonmediatypes;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

namespace {

constexpr const char* kCategory = "GPU264Decode";
constexpr const char* kAccessName = "DecoderBase";
constexpr int32_t kResult_Stopping = int32_t(0xa00f0007);

PendingFrame AttachFutureEvent(const VideoFrameRef& frame) {
    auto completion = quoncore::allocator::MakeShared<Dravik::FutureEvent>();
    QueryCompletionEventFrame(frame)->SetEvent(completion);
    return {frame, std::move(completion)};
}

int32_t Refuse(int32_t answer, const char* reason) {
    WENDRIX_TRACE(4, kCategory, reason << " (" << answer << ")");
    return answer;
}

} // namespace

DecoderBase::DecoderBase(const std::shared_ptr<Dravik::Device>& device) : Decoder(device) {}

DecoderBase::~DecoderBase() = default;

int32_t DecoderBase::Initialize() {
    constexpr uint32_t kConcurrency = 1;
    if (!mExecutor) // tasks of a former one would still run when this object goes
        mExecutor = quoncore::threads::CreateSubExecutor(quoncore::threads::CreateIOBoundExecutor(),
                                                         kConcurrency);
    return mExecutor ? Tarvel::kResult_Success
                     : Refuse(Tarvel::kResult_Failed, "No executor for decode requests");
}

void DecoderBase::TerminateAndFlush() {
    if (!mExecutor)
        return;
    mExecutor->Terminate();
    mExecutor->Flush();
}

bool DecoderBase::IsExecutorStopping() const {
    return mExecutor && mExecutor->IsStopping();
}

int32_t DecoderBase::Decode(const VideoFrameRef& source, VideoFrameRef& output, const Guid& key,
                            int64_t timeNumerator, int64_t timeDenominator, int32_t width,
                            int32_t height, const PixelAspectRatio& ratio, FieldType fieldType,
                            const Point& origin) {
    const std::optional<DecodeSource> group = ReadDecodeSource(source);
    const std::shared_ptr<Dravik::Device> device = mDevice.lock();
    if (!group || !device || !mExecutor)
        return Refuse(Tarvel::kResult_Failed,
                      !group ? "Decode request refused: the source is shorter than its header says"
                      : !device ? "Decode request refused: the device has gone"
                                : "Decode request refused: the decoder isn't initialized");
    if (IsExecutorStopping())
        return Refuse(kResult_Stopping, "Decode request refused: the decoder has ended");

    constexpr int64_t kLowest = -std::numeric_limits<int64_t>::max(); // one below has no opposite
    const boost::rational<int64_t> time(std::max(timeNumerator, kLowest),
                                        std::max(timeDenominator, kLowest));
    const int64_t frameNumber = RoundRationalToInt64(time.numerator(), time.denominator());
    const OutputPicture picture{width, height, ratio, fieldType, origin};
    const Guid sourceIdentifier = MakeSourceIdentifier(*group, picture);
    const Guid identifier = MakeDecodeIdentifier(frameNumber, sourceIdentifier);

    const std::shared_ptr<Tarvel::FrameCache> cache = Tarvel::GetDeviceFrameCache(device);
    PendingFrame frame{cache->FindFrame(identifier)};
    if (!frame)
        frame = mPendingFrames.Find(identifier);
    if (!frame) {
        if (const int32_t status = CreateOutputFrame(source, picture, device, frame); status < 0)
            return status;
        Requests request;
        request.emplace_back(*this, DecodeRequest{*group, frame.frame, timeNumerator,
                                                  timeDenominator, frameNumber, key, identifier,
                                                  sourceIdentifier, Guid::CreateUnique(), device});
        const bool isNeeded = mPendingFrames.Insert(frame, identifier, *cache);
        if (isNeeded && !Enqueue(std::move(request)))
            return Refuse(IsExecutorStopping() ? kResult_Stopping : Tarvel::kResult_Failed,
                          "Decode request failed to enqueue");
    }
    output = frame.frame;
    return Tarvel::kResult_Success;
}

int32_t DecoderBase::CreateOutputFrame(const VideoFrameRef& source, const OutputPicture& picture,
                                       const std::shared_ptr<Dravik::Device>& device,
                                       PendingFrame& frame) {
    VideoFrameRef made;
    const int32_t status = Tarvel::CreateGPUVideoFrame(
        made, device, GetOutputPixelFormat(source, picture.fieldType), picture.width,
        picture.height, picture.ratio, picture.fieldType, picture.origin, source->GetColorSpace(),
        0, 0, GetFrameMemorySize(uint64_t(picture.width), uint64_t(picture.height)), nullptr, {},
        false);
    if (status < 0)
        return Refuse(status, "Decode request refused: no frame for the picture");
    frame = AttachFutureEvent(made);
    return status;
}

bool DecoderBase::Enqueue(Requests request) {
    const std::scoped_lock lock(mRequestsMutex); // the task may begin at once
    if (!mExecutor->CallAsync([this] { RunNextRequest(); }))
        return false;
    mRequests.splice(mRequests.end(), request);
    return true;
}

// What nobody waits for any more comes last: its group is in the cache for who plays on. Of the
// many that a scrubbing host leaves behind only the latest count, since each holds a frame, and
// their groups would push better ones out of the cache.
void DecoderBase::RunNextRequest() {
    constexpr size_t kMostAbandoned = 4;
    Requests taken; // destroyed after the lock is gone
    bool isLeftOut;
    {
        const std::scoped_lock lock(mRequestsMutex);
        auto next = mRequests.begin();
        size_t abandoned = 0;
        for (; abandoned <= kMostAbandoned && next != mRequests.end() && next->IsAbandoned();
             ++next)
            ++abandoned;
        isLeftOut = abandoned > kMostAbandoned;
        if (isLeftOut || next == mRequests.end())
            next = mRequests.begin();
        taken.splice(taken.end(), mRequests, next);
    }
    if (isLeftOut)
        taken.front().LeaveOut();
    else
        taken.front().Run();
}

DecoderBase::QueuedRequest::QueuedRequest(DecoderBase& decoder, DecodeRequest request)
    : mDecoder(decoder), mRequest(std::make_shared<const DecodeRequest>(std::move(request))),
      mReservation(mRequest->device) {}

bool DecoderBase::QueuedRequest::IsAbandoned() const {
    return mDecoder.mPendingFrames.IsAbandoned(mRequest->decodeIdentifier, mRequest->frame);
}

void DecoderBase::QueuedRequest::Run() {
    if (mDecoder.mPendingFrames.NeedsDecoding(mRequest->decodeIdentifier, mRequest->frame) &&
        !mDecoder.IsExecutorStopping())
        mDecoder.ProcessDecodeRequest(mRequest);
}

void DecoderBase::QueuedRequest::LeaveOut() {
    if (const PendingFrame abandoned =
            mDecoder.mPendingFrames.RemoveAbandoned(mRequest->decodeIdentifier, mRequest->frame))
        abandoned.completion->Complete(nullptr);
    else
        Run();
}

DecoderBase::QueuedRequest::~QueuedRequest() {
    if (const PendingFrame unserved =
            mDecoder.mPendingFrames.Remove(mRequest->decodeIdentifier, mRequest->frame))
        mDecoder.FailFrame(unserved, mRequest->device);
}

DecoderBase::PictureDelivery::PictureDelivery(DecoderBase& decoder,
                                              std::shared_ptr<const DecodeRequest> request,
                                              int64_t frameNumber)
    : mDecoder(decoder), mRequest(std::move(request)), mReservation(mRequest->device),
      mFrameNumber(frameNumber),
      mIdentifier(MakeDecodeIdentifier(frameNumber, mRequest->sourceIdentifier)),
      mIsExpected(decoder.mPendingFrames.Expect(mIdentifier)) {}

DecoderBase::PictureDelivery::~PictureDelivery() {
    if (!mIsExpected)
        return;
    if (const PendingFrame unserved = mDecoder.mPendingFrames.RemoveExpected(mIdentifier))
        mDecoder.FailFrame(unserved, mRequest->device);
}

VideoFrameRef DecoderBase::PictureDelivery::AcquireOutputFrame() {
    if (!mIsExpected)
        return {};
    PendingFrameMap& pendingFrames = mDecoder.mPendingFrames;
    mFrame = pendingFrames.Find(mIdentifier);
    if (mFrame)
        return mFrame.frame;

    const auto cache = Tarvel::GetDeviceFrameCache(mRequest->device);
    if (const VideoFrameRef made = IsWorthCaching(*cache) ? MakeSimilarFrame() : VideoFrameRef()) {
        mFrame = AttachFutureEvent(made);
        // Somebody may have asked meanwhile: then it is their frame.
        pendingFrames.Insert(mFrame, mIdentifier, *cache);
        mGoesIntoCache = mFrame.frame == made;
    } else {
        mFrame = pendingFrames.FindOrGiveUp(mIdentifier);
        mIsExpected = bool(mFrame);
    }
    return mFrame.frame;
}

bool DecoderBase::PictureDelivery::IsWorthCaching(Tarvel::FrameCache& cache) const {
    const auto memory =
        quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(mRequest->frame);
    return !cache.FindFrame(mIdentifier) &&
           GPUDecoder::IsWorthCaching(mFrameNumber, mRequest->frameNumber,
                                      mRequest->source.header.firstFrameNumber,
                                      cache.GetLimit() / memory->GetSize());
}

VideoFrameRef DecoderBase::PictureDelivery::MakeSimilarFrame() const {
    const Dravik::ScopedExclusiveAccess access(mRequest->device, kAccessName);
    return mRequest->frame->CloneFrame();
}

void DecoderBase::PictureDelivery::DeliverDecodedFrame(
    const std::shared_ptr<Dravik::Event>& event) {
    if (mGoesIntoCache) {
        quoncore::classref::Query<Tarvel::IGPUVideoFrame>(mFrame.frame)->SetIdentifier(mIdentifier);
        Tarvel::GetDeviceFrameCache(mRequest->device)
            ->CacheFrame(mIdentifier, mFrame.frame, mRequest->requestGuid);
    }
    mDecoder.mPendingFrames.RemoveExpected(mIdentifier);
    mIsExpected = false;
    mFrame.completion->Complete(event);
}

uint64_t DecoderBase::GetFrameMemorySize(uint64_t, uint64_t) {
    return 0;
}

int32_t DecoderBase::FillFrameOnFailure(const VideoFrameRef& frame,
                                        const std::array<float, 4>* color) {
    constexpr std::array<float, 4> kBlue{0, 0, 1, 1};
    const std::shared_ptr<Dravik::Device> device = mDevice.lock();
    if (!device)
        return Tarvel::kResult_Failed;
    const Dravik::ScopedExclusiveAccess access(device, kAccessName);
    return FillFrame(device, frame, color ? *color : kBlue);
}

void DecoderBase::FailFrame(const PendingFrame& frame,
                            const std::shared_ptr<Dravik::Device>& device) {
    std::shared_ptr<Dravik::Event> event;
    quoncore::utility::exceptions::RunGuarded(
        [&] {
            const Dravik::ScopedExclusiveAccess access(device, kAccessName);
            if (const int32_t status = FillFrameOnFailure(frame.frame, nullptr); status < 0)
                WENDRIX_TRACE(4, kCategory, "Filling a frame without a picture failed: " << status);
            event = GetCompletionEvent();
        },
        __FILE__, __LINE__, kAccessName);
    frame.completion->Complete(std::move(event));
}

} // namespace Wendrix
