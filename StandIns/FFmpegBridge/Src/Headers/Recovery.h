#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// From which picture on a stream is right again, behind a jump or a loss. The decoder itself gives
// wrong ones there, and marks nothing.
class Recovery {
public:
    // The next sample comes from elsewhere, or the decoder begins anew with it.
    void Restart() { *this = {}; }
    // A reference is lost or damaged.
    void Lose();
    void End() { mState = State::Complete; }
    // A picture wasn't decoded as a whole: a refresh that it belongs to isn't whole, either.
    void BreakRefresh();

    // For a key picture, or a whole gradual refresh.
    bool IsWaiting() const { return mState == State::Waits; }
    bool IsBehindLoss() const { return IsWaiting() && mIsBehindLoss; }
    // Whether references may be missing between the first key picture and this one, the next: hosts
    // may leave out what refers to samples from before it. A B picture that is shown later needs
    // one from in between.
    bool MayLeaveOut(const SampleHeader& next) const;

    // HEVC's key picture is right: a loss among those that are shown before it ends with them.
    void BeginLeading(const SampleHeader& key) { mLeadingEnd = key.displayNumber; }
    // Whether such a loss ends in front of this picture.
    bool EndsLeading(const SampleHeader& next);

    // Whether the sample's picture refers to samples from before the restart.
    bool Lacks(const SampleHeader& header);

private:
    enum class State { Waits, AtFirstKey, SkipsLeading, Complete };

    void BeginAt(const SampleHeader& first, State state);

    State mState = State::Waits;
    bool mIsBehindLoss = false;
    int64_t mSamples = 0; // since the restart
    int mFirstNumber = 0; // of the first picture that is right
    std::optional<int> mLeadingEnd;
};

} // namespace FFmpegBridge
