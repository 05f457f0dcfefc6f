#include "PictureOrder.h"

#include <utility>

namespace FFmpegBridge {

bool Recovery::Lacks(const SampleHeader& header) {
    if (header.isIDR)
        mState = State::Complete;
    else if (header.isKeyFrame)
        BeginAt(header);
    else if (mState == State::SkipsLeading)
        return header.displayNumber < mKeyNumber;
    return mState == State::Waits;
}

// What is decoded behind the first key picture but shown before it refers to earlier ones.
void Recovery::BeginAt(const SampleHeader& key) {
    mState = mState == State::Waits ? State::SkipsLeading : State::Complete;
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
