// What the headers of samples say about each other.
#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// Counts the references of an H.264 stream, from 0 to `end` - 1 and from 0 again. `end` is 0 where
// nobody counts: in HEVC, and where references may be missing on purpose.
struct ReferenceNumber {
    int value = 0;
    int end = 0;
};

// Whether a picture follows those before it in the stream, as far as their numbers show it. Both
// numbers are short: after some groups of pictures they may agree by chance.
class Continuity {
public:
    enum class Gap : uint8_t {
        None,
        LostReference,
        Cut, // in front of a key picture
    };
    Gap Follow(const SampleHeader& header, ReferenceNumber number);

private:
    Gap Find(const SampleHeader& header, ReferenceNumber number) const;

    std::optional<int> mShown; // so far, in display order
    int mNumber = 0;           // of the picture before
    bool mIsReference = false;
};

// Which pictures can be right after a jump. The decoder itself gives wrong ones there, and marks
// nothing.
class Recovery {
public:
    void Restart() { mState = State::Waits; }
    bool IsWaiting() const { return mState == State::Waits; } // for a key picture
    // Whether references may be missing between the first key picture and this one, the next: hosts
    // may leave out what refers to samples from before it. A B picture that is shown later needs
    // one from in between.
    bool MayLeaveOut(const SampleHeader& next) const {
        return mState == State::AtFirstKey &&
               (next.type != PictureType::B || next.displayNumber < mKeyNumber);
    }

    // Whether the sample's picture refers to samples from before the restart.
    bool Lacks(const SampleHeader& header);

private:
    enum class State { Waits, AtFirstKey, SkipsLeading, Complete };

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
