#include "AMF/Thread.h"

#include <chrono>

namespace amf {

void amf_sleep(uint32_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

AMFThread::~AMFThread() {
    if (IsThisThread())
        mThread.detach();
    else
        AMFThread::WaitForStop();
}

bool AMFThread::Start() {
    if (IsRunning() || !WaitForStop())
        return false;
    mState = std::make_shared<State>();
    mThread = std::thread([this, state = mState] {
        // The object may be destroyed meanwhile.
        if (Init())
            Run();
        state->isRunning = false;
    });
    return true;
}

bool AMFThread::RequestStop() {
    if (mState)
        mState->isStopRequested = true;
    return true;
}

bool AMFThread::WaitForStop() {
    if (IsThisThread())
        return false;
    if (!mThread.joinable())
        return true;
    mThread.join();
    return Terminate();
}

bool AMFThread::StopRequested() {
    return mState && mState->isStopRequested;
}

bool AMFThread::IsRunning() {
    return mState && mState->isRunning;
}

} // namespace amf
