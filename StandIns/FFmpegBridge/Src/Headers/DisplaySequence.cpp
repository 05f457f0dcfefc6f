#include "FFmpegBridge/DisplaySequence.h"

#include <utility>

namespace FFmpegBridge {

// Where the key picture that begins a sequence is lost, numbers come that were there already, or
// lower ones than can still come.
int DisplaySequence::Next(const SampleHeader& header) {
    constexpr size_t kMostOutOfOrder = 64; // none is shown before so many that came earlier
    if (header.isSecondField)
        return mSequence;
    const int number = header.displayNumber;
    const bool isRepeated = std::exchange(mLastNumber, number) == number;
    const bool isStart = header.isKeyFrame || header.restartsNumbers;
    const bool hasLater = !mNumbers.empty() && *mNumbers.rbegin() > mLowest;
    const bool isKeyLost =
        !isStart && !isRepeated && ((hasLater && number < mLowest) || mNumbers.contains(number));
    if (isStart || isKeyLost || mNumbers.empty()) {
        mNumbers.clear();
        // Some films mark none of their intra pictures as keys.
        mLowest = isStart || header.type == PictureType::I ? number : INT_MIN;
    }
    mNumbers.insert(number);
    if (mNumbers.size() > kMostOutOfOrder) { // some films have only one key picture
        mNumbers.erase(mNumbers.begin());
        mLowest = *mNumbers.begin();
    }
    return mSequence += header.restartsNumbers || header.isBehindCut || isKeyLost;
}

} // namespace FFmpegBridge
