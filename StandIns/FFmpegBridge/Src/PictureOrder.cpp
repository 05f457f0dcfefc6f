#include "PictureOrder.h"

#include <algorithm>
#include <utility>

namespace FFmpegBridge {

Continuity::Gap Continuity::Find(const SampleHeader& header, ReferenceNumber number) const {
    if (header.isIDR || !mShown)
        return Gap::None;
    const int next = mIsReference && number.end > 0 ? (mNumber + 1) % number.end : mNumber;
    const bool isNext = number.end == 0 || number.value == next;
    if (header.isKeyFrame)
        return isNext && header.displayNumber > *mShown ? Gap::None : Gap::Cut;
    // Behind a reference the decoder itself notices it, and knows where numbers begin anew.
    return isNext || mIsReference ? Gap::None : Gap::LostReference;
}

Continuity::Gap Continuity::Follow(const SampleHeader& header, ReferenceNumber number) {
    const bool isSecondField = header.isSingleField && mShown && number.value == mNumber;
    const Gap gap = isSecondField ? Gap::None : Find(header, number);
    if (header.isIDR || gap == Gap::Cut)
        mShown.reset();
    mShown = std::max(mShown.value_or(header.displayNumber), header.displayNumber);
    mIsReference = header.isReference || (isSecondField && mIsReference);
    mNumber = number.value;
    return gap;
}

bool Recovery::Lacks(const SampleHeader& header) {
    if (header.isBehindCut)
        Restart();
    if (header.isIDR)
        mState = State::Complete;
    else if (header.isKeyFrame)
        BeginAt(header);
    else if (mState == State::AtFirstKey)
        mState = State::SkipsLeading;
    if (mState == State::SkipsLeading)
        return header.displayNumber < mKeyNumber;
    return mState == State::Waits;
}

// What is decoded behind the first key picture but shown before it refers to earlier ones.
void Recovery::BeginAt(const SampleHeader& key) {
    mState = mState == State::Waits ? State::AtFirstKey : State::Complete;
    mKeyNumber = key.displayNumber;
}

// Without its first field, a second one must not take the next picture's first: all later pictures
// would be put together of two. Most encoders give both fields of a picture the numbers 2n and
// 2n + 1, or the same one, and the rest begin anew with an IDR picture.
bool FieldPairs::IsSecond(const SampleHeader& header) {
    const std::optional<SampleHeader> first = std::exchange(mFirst, std::nullopt);
    if (!header.isSingleField)
        return false;
    if (first && !header.isIDR && first->isTopFieldFirst != header.isTopFieldFirst) {
        const bool sharesNumber = first->displayNumber >> 1 == header.displayNumber >> 1;
        if (first->isIDR)
            mFieldsShareNumbers = sharesNumber;
        if (sharesNumber || !mFieldsShareNumbers)
            return true;
    }
    mFirst = header;
    return false;
}

} // namespace FFmpegBridge
