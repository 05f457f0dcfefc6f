/*
 * Encodes frames on a thread of its own. Submit queues a surface in mFrames, Run encodes the front
 * one with the mutex open and puts the bytes into mOutputs, and Query hands them out in order.
 * Through mChanged, Run waits for a frame and room for its output, and Query for an output or an
 * end. A failure sets mIsBroken, which ends the thread for good; outputs made before it can still
 * be fetched.
 */
#include "EncodeSession.h"

#include "Buffer.h"

namespace AMFRuntime {

using namespace FFmpegBridge;

namespace {
constexpr size_t kMostFrames = 4;
constexpr size_t kMostOutputs = 16;
} // namespace

std::shared_ptr<EncodeSession> EncodeSession::Open(const StreamPlan& plan) {
    std::string reason;
    auto encoder = VideoEncoder::Open(plan.settings, reason);
    return encoder ? std::make_shared<EncodeSession>(std::move(encoder), plan) : nullptr;
}

EncodeSession::EncodeSession(std::unique_ptr<VideoEncoder> encoder, const StreamPlan& plan)
    : mEncoder(std::move(encoder)), mPlan(plan), mThread(&EncodeSession::Run, this) {}

EncodeSession::~EncodeSession() {
    {
        const std::lock_guard lock(mMutex);
        // Set under the mutex, so that Run can't miss it between its test and its wait. Frames
        // still queued are dropped.
        mIsEnding = true;
    }
    mChanged.notify_all();
    mThread.join();
}

AMFResult EncodeSession::Submit(AMFRef<Surface> frame) {
    const PictureView& picture = frame->Picture();
    if (picture.width != mPlan.settings.width || picture.height != mPlan.settings.height ||
        frame->GetFormat() != mPlan.Input())
        return AMF_INVALID_ARGUMENT;
    {
        const std::lock_guard lock(mMutex);
        if (mIsBroken)
            return AMF_FAILED;
        if (mIsDraining)
            return AMF_WRONG_STATE;
        // The frame being encoded stays in mFrames and counts, so three more can wait behind it.
        if (mFrames.size() == kMostFrames)
            return AMF_INPUT_FULL;
        mFrames.push_back(std::move(frame));
    }
    mChanged.notify_all();
    return AMF_OK;
}

AMFResult EncodeSession::Query(AMFData** data) {
    // Callers ask again and again, which costs more than to let them wait here for a moment.
    constexpr std::chrono::milliseconds kPatience(10);
    std::unique_lock lock(mMutex);
    mChanged.wait_for(lock, kPatience, [this] {
        return !mOutputs.empty() || mIsBroken || (mIsDraining && mFrames.empty());
    });
    if (!mOutputs.empty()) {
        *data = mOutputs.front().Detach();
        mOutputs.pop_front();
        // Run may be waiting for room among the outputs.
        mChanged.notify_all();
        return AMF_OK;
    }
    if (mIsBroken)
        return AMF_FAILED;
    // Run removes a frame and queues its output under one lock, so an empty mFrames means that no
    // picture is still to come.
    if (!mIsDraining || !mFrames.empty())
        return AMF_REPEAT;
    mIsDraining = false;
    return AMF_END_OF_STREAM;
}

AMFResult EncodeSession::Drain() {
    const std::lock_guard lock(mMutex);
    mIsDraining = true;
    return AMF_OK;
}

void EncodeSession::Run() {
    std::unique_lock lock(mMutex);
    while (true) {
        mChanged.wait(lock, [this] {
            return mIsEnding || mIsBroken || (!mFrames.empty() && mOutputs.size() < kMostOutputs);
        });
        if (mIsEnding || mIsBroken)
            return;
        const AMFRef<Surface> frame = mFrames.front();
        lock.unlock();
        std::vector<uint8_t> bytes = Encode(*frame.Get());
        lock.lock();
        mFrames.pop_front();
        mIsBroken = bytes.empty();
        if (!mIsBroken) {
            auto output = Make<Buffer>(std::move(bytes));
            output->SetPts(frame->GetPts());
            mOutputs.emplace_back(output);
        }
        mChanged.notify_all();
    }
}

// Empty after a failure.
std::vector<uint8_t> EncodeSession::Encode(Surface& frame) {
    std::vector<uint8_t> bytes;
    const int64_t number = mPictures++;
    // With a spacing of 30, pictures 0, 30 and 60 get the parameter sets in front; with 0 only the
    // first one does.
    if (mPlan.headerSpacing > 0 ? number % mPlan.headerSpacing == 0 : number == 0)
        bytes.assign(mEncoder->ParameterSets().begin(), mEncoder->ParameterSets().end());
    const size_t headerSize = bytes.size();
    const bool works = mEncoder->Encode(frame.Picture(), [&](const EncodedPicture& picture) {
        bytes.insert(bytes.end(), picture.data.begin(), picture.data.end());
    });
    // Parameter sets alone are a failure, too: the encoder has to give out each picture's bytes
    // within the call.
    if (!works || bytes.size() == headerSize)
        bytes.clear();
    return bytes;
}

} // namespace AMFRuntime
