#include "Headers/Recovery.h"

namespace FFmpegBridge {

void Recovery::Lose() {
    if (IsWaiting())
        return;
    mState = State::Waits;
    mIsBehindLoss = true;
    mSamples = 0;
}

void Recovery::BreakRefresh() {
    if (IsWaiting())
        mSamples = 0;
}

bool Recovery::MayLeaveOut(const SampleHeader& next) const {
    return mState == State::AtFirstKey &&
           (next.type != PictureType::B || next.displayNumber < mFirstNumber);
}

// What is shown after the key picture refers neither to samples before it nor to pictures that are
// shown before it.
bool Recovery::EndsLeading(const SampleHeader& next) {
    if (!mLeadingEnd || (!next.isKeyFrame && next.displayNumber < *mLeadingEnd))
        return false;
    mLeadingEnd.reset();
    return !next.isKeyFrame && IsBehindLoss();
}

bool Recovery::Lacks(const SampleHeader& header) {
    if (header.isBehindCut)
        Restart();
    const bool isRefreshed =
        mState == State::Waits && header.refreshLength && *header.refreshLength <= mSamples;
    ++mSamples;
    if (header.isIDR || (header.restartsNumbers && mState != State::Waits))
        mState = State::Complete;
    else if (header.isKeyFrame && !header.isSecondField)
        BeginAt(header, State::AtFirstKey);
    else if (isRefreshed)
        BeginAt(header, State::SkipsLeading);
    else if (mState == State::AtFirstKey)
        mState = State::SkipsLeading;
    if (mState == State::SkipsLeading)
        return header.displayNumber < mFirstNumber;
    return mState == State::Waits;
}

// What is decoded behind the first right picture but shown before it refers to earlier ones.
void Recovery::BeginAt(const SampleHeader& first, State state) {
    mState = mState == State::Waits ? state : State::Complete;
    mFirstNumber = first.displayNumber;
}

} // namespace FFmpegBridge
