#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// Which pictures can be right after a jump. The decoder itself gives wrong ones there, and marks
// nothing.
class Recovery {
public:
    void Restart() { *this = {}; }
    void End() { mState = State::Complete; }
    // A picture wasn't decoded as a whole: a refresh that it belongs to isn't whole, either.
    void BreakRefresh() {
        if (IsWaiting())
            Restart();
    }
    // For a key picture, or a whole gradual refresh.
    bool IsWaiting() const { return mState == State::Waits; }
    // Whether references may be missing between the first key picture and this one, the next: hosts
    // may leave out what refers to samples from before it. A B picture that is shown later needs
    // one from in between.
    bool MayLeaveOut(const SampleHeader& next) const {
        return mState == State::AtFirstKey &&
               (next.type != PictureType::B || next.displayNumber < mFirstNumber);
    }

    // Whether the sample's picture refers to samples from before the restart.
    bool Lacks(const SampleHeader& header);

private:
    enum class State { Waits, AtFirstKey, SkipsLeading, Complete };

    void BeginAt(const SampleHeader& first, State state);

    State mState = State::Waits;
    int64_t mSamples = 0; // since the restart
    int mFirstNumber = 0; // of the first picture that is right
};

} // namespace FFmpegBridge
