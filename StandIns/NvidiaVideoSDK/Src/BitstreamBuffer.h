// Where a coded picture waits for the program.
#pragma once

#include <Calls/Calls.h>

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace NvidiaVideoSDK {

class BitstreamBuffer {
public:
    enum class State { Empty, Expected, Filled, Lost };

    void Expect();
    void Fill(std::span<const uint8_t> coded);
    void Lose();

    // As long as a picture is expected, this waits if it may.
    State Wait(bool mayWait);
    // Nobody writes to them until the next picture is expected.
    std::span<uint8_t> Bytes() { return mBytes; }

private:
    void ChangeTo(State state);

    Calls::Alive mAlive{"bitstream buffer"};
    std::mutex mMutex;
    std::condition_variable mChanged;
    State mState = State::Empty;
    std::vector<uint8_t> mBytes;
};

} // namespace NvidiaVideoSDK
