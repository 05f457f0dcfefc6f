#include "PictureOrder.h"

#include <algorithm>
#include <utility>

namespace FFmpegBridge {

bool Continuity::IsCut(const SampleHeader& header, bool isNext) {
    const bool isCut = header.isKeyFrame && !header.restartsNumbers && mShown &&
                       (!isNext || header.displayNumber <= *mShown);
    if (header.restartsNumbers || isCut)
        mShown.reset();
    mShown = std::max(mShown.value_or(header.displayNumber), header.displayNumber);
    return isCut;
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

// Without its first field, a second one must not take the next picture's first: all later pictures
// would be put together of two. References have a number of their own. Between them, most encoders
// give both fields of a picture the display numbers 2n and 2n + 1, or the same one.
bool FieldPairs::IsSecond(const SampleHeader& header, int number) {
    const std::optional<SampleHeader> first = std::exchange(mFirst, std::nullopt);
    const bool hasSameNumber = std::exchange(mNumber, number) == number;
    if (!header.isSingleField)
        return false;
    if (first && hasSameNumber && !header.isIDR && first->isReference == header.isReference &&
        first->isTopFieldFirst != header.isTopFieldFirst) {
        const bool sharesNumber = first->displayNumber >> 1 == header.displayNumber >> 1;
        if (header.isReference)
            mFieldsShareNumbers = sharesNumber;
        if (header.isReference || sharesNumber || !mFieldsShareNumbers)
            return true;
    }
    mFirst = header;
    return false;
}

} // namespace FFmpegBridge
