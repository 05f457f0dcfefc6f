// One stream: frames wait for the thread that codes them, and their bytes for whoever takes them.
#pragma once

#include "EncoderProperties.h"
#include "Surface.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/VideoEncoder.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace AMFRuntime {

// Any thread may call everything here.
class EncodeSession {
public:
    // Null when the encoder refuses the settings. They have to hold no pictures back.
    static std::shared_ptr<EncodeSession> Open(const StreamPlan& plan);
    EncodeSession(std::unique_ptr<FFmpegBridge::VideoEncoder> encoder, const StreamPlan& plan);
    ~EncodeSession(); // drops what is inside

    AMFSurfaceFormat Input() const { return mPlan.Input(); }

    // As AMFComponent has them.
    AMFResult Submit(AMFRef<Surface> frame);
    AMFResult Query(AMFData** data);
    AMFResult Drain();

private:
    void Run();
    std::vector<uint8_t> Encode(Surface& frame);

    Calls::Alive mAlive{"AMF encode session"};
    const std::unique_ptr<FFmpegBridge::VideoEncoder> mEncoder; // the thread's
    const StreamPlan mPlan;
    int64_t mPictures = 0; // the thread's

    std::mutex mMutex; // guards what follows
    std::condition_variable mChanged;
    std::deque<AMFRef<Surface>> mFrames; // the first one is being coded
    std::deque<AMFRef<AMFData>> mOutputs;
    bool mIsDraining = false;
    bool mIsBroken = false;
    bool mIsEnding = false;

    std::thread mThread;
};

} // namespace AMFRuntime
