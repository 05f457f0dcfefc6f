#include "BitstreamBuffer.h"

namespace NvidiaVideoSDK {

void BitstreamBuffer::ChangeTo(State state) {
    {
        const std::scoped_lock lock(mMutex);
        mState = state;
    }
    mChanged.notify_all();
}

void BitstreamBuffer::Expect() {
    ChangeTo(State::Expected);
}

void BitstreamBuffer::Fill(std::span<const uint8_t> coded) {
    mBytes.assign(coded.begin(), coded.end());
    ChangeTo(State::Filled);
}

void BitstreamBuffer::Lose() {
    ChangeTo(State::Lost);
}

BitstreamBuffer::State BitstreamBuffer::Wait(bool mayWait) {
    std::unique_lock lock(mMutex);
    if (mayWait)
        mChanged.wait(lock, [this] { return mState != State::Expected; });
    return mState;
}

} // namespace NvidiaVideoSDK
