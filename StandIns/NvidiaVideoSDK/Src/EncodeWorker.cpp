#include "EncodeWorker.h"

#include "NvidiaVideoSDK/EncodeLibrary.h"

#include <string>
#include <utility>

namespace NvidiaVideoSDK {

using FFmpegBridge::VideoEncoder;

std::unique_ptr<EncodeWorker> EncodeWorker::Start(const FFmpegBridge::VideoSettings& settings,
                                                  AsyncEvents& events) {
    std::string reason;
    auto encoder = VideoEncoder::Open(settings, reason);
    if (!encoder)
        return nullptr;
    return std::unique_ptr<EncodeWorker>(new EncodeWorker(settings, std::move(encoder), events));
}

EncodeWorker::EncodeWorker(const FFmpegBridge::VideoSettings& settings,
                           std::unique_ptr<VideoEncoder> encoder, AsyncEvents& events)
    : mSettings(settings), mEvents(events),
      mPicturesHeldBack(encoder->PicturesHeldBack().value_or(0)), mEncoder(std::move(encoder)),
      mThread([this](const std::stop_token& stop) { Run(stop); }) {}

void EncodeWorker::Take(EncodeJob job) {
    {
        const std::scoped_lock lock(mMutex);
        mJobs.push_back(std::move(job));
    }
    mHasJobs.notify_one();
}

void EncodeWorker::Run(const std::stop_token& stop) {
    for (;;) {
        EncodeJob job;
        {
            std::unique_lock lock(mMutex);
            mHasJobs.wait(lock, stop, [this] { return !mJobs.empty(); });
            if (stop.stop_requested())
                return;
            job = std::move(mJobs.front());
            mJobs.pop_front();
        }
        if (job.output) {
            Code(std::move(job));
        } else {
            EndStream();
            mEvents.Signal(job.completionEvent);
        }
    }
}

void EncodeWorker::Code(EncodeJob job) {
    std::string reason;
    if (!mEncoder)
        mEncoder = VideoEncoder::Open(mSettings, reason);
    if (!mEncoder || Calls::Enter(kCodePicture))
        return Lose(job);
    const FFmpegBridge::PictureView picture = job.picture;
    mWaitingForOutput.push_back(std::move(job));
    if (!mEncoder->Encode(picture, [this](const auto& coded) { Deliver(coded); }))
        LoseWaitingPictures();
}

void EncodeWorker::EndStream() {
    if (mEncoder)
        mEncoder->Finish([this](const auto& coded) { Deliver(coded); });
    mEncoder.reset();
    LoseWaitingPictures();
}

// Without B-pictures they come out in the order in which they went in.
void EncodeWorker::Deliver(const FFmpegBridge::EncodedPicture& coded) {
    const EncodeJob job = std::move(mWaitingForOutput.front());
    mWaitingForOutput.pop_front();
    job.output->Fill(coded.data);
    mEvents.Signal(job.completionEvent);
}

void EncodeWorker::Lose(const EncodeJob& job) {
    job.output->Lose();
    mEvents.Signal(job.completionEvent);
}

void EncodeWorker::LoseWaitingPictures() {
    for (const EncodeJob& job : std::exchange(mWaitingForOutput, {}))
        Lose(job);
}

} // namespace NvidiaVideoSDK
