// What the headers of samples say about each other.
#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// Which pictures can be right after a jump. The decoder itself gives wrong ones there, and marks
// nothing.
class Recovery {
public:
    void Restart() { mState = State::Waits; }

    // Whether the sample's picture refers to samples from before the restart.
    bool Lacks(const SampleHeader& header);

private:
    enum class State { Waits, SkipsLeading, Complete };

    void BeginAt(const SampleHeader& key);

    State mState = State::Waits;
    int mKeyNumber = 0;
};

// Which fields belong together when each has a sample of its own.
class FieldPairs {
public:
    // Whether the sample completes the picture that the one before began.
    bool IsSecond(const SampleHeader& header);

private:
    std::optional<SampleHeader> mFirst;
    bool mFieldsShareNumbers = false; // in this stream, as its last IDR picture showed
};

} // namespace FFmpegBridge
