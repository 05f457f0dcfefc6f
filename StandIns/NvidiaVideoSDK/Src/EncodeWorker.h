// The card's side of a session: one thread that codes pictures in their order while the program
// goes on.
#pragma once

#include "AsyncEvents.h"
#include "BitstreamBuffer.h"

#include <FFmpegBridge/VideoEncoder.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

namespace NvidiaVideoSDK {

struct EncodeJob {
    FFmpegBridge::PictureView picture;       // in the program's surface
    std::shared_ptr<BitstreamBuffer> output; // empty at the end of the stream
    void* completionEvent = nullptr;
};

class EncodeWorker {
public:
    // Null when the encoder refuses the settings. The events have to outlive the worker.
    static std::unique_ptr<EncodeWorker> Start(const FFmpegBridge::VideoSettings& settings,
                                               AsyncEvents& events);

    // Drops what it hasn't begun.
    ~EncodeWorker() = default;

    void Take(EncodeJob job);

    // Whether a picture comes out only after later ones have gone in; `number` counts from 0 since
    // the stream's beginning.
    bool IsHeldBack(int64_t number) const { return number < mPicturesHeldBack; }

private:
    EncodeWorker(const FFmpegBridge::VideoSettings& settings,
                 std::unique_ptr<FFmpegBridge::VideoEncoder> encoder, AsyncEvents& events);

    void Run(const std::stop_token& stop);
    void Code(EncodeJob job);
    void EndStream();
    void Deliver(const FFmpegBridge::EncodedPicture& coded);
    void Lose(const EncodeJob& job);
    void LoseWaitingPictures();

    const FFmpegBridge::VideoSettings mSettings;
    AsyncEvents& mEvents;
    const int mPicturesHeldBack;

    // The thread's own.
    std::unique_ptr<FFmpegBridge::VideoEncoder> mEncoder; // null between two streams
    std::deque<EncodeJob> mWaitingForOutput;

    std::mutex mMutex;
    std::condition_variable_any mHasJobs;
    std::deque<EncodeJob> mJobs;

    std::jthread mThread; // the last member: everything else outlives it
};

} // namespace NvidiaVideoSDK
