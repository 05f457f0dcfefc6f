#include "FFmpegBridge/DisplaySequence.h"

#include <utility>

namespace FFmpegBridge {

// Where the key picture that begins a sequence is lost, numbers come that were there already, or
// lower ones than the last key picture's, though later ones have come.
int DisplaySequence::Next(const SampleHeader& header) {
    if (header.isSecondField)
        return mSequence;
    const int number = header.displayNumber;
    const bool isRepeated = std::exchange(mLastNumber, number) == number;
    const bool isStart = header.isKeyFrame || header.restartsNumbers;
    const bool hasLater = !mNumbers.empty() && *mNumbers.rbegin() > mKey;
    const bool isKeyLost =
        !isStart && !isRepeated && ((hasLater && number < mKey) || mNumbers.contains(number));
    if (isStart || isKeyLost) {
        mNumbers.clear();
        mKey = isStart ? number : INT_MIN;
    }
    mNumbers.insert(number);
    return mSequence += header.restartsNumbers || isKeyLost;
}

} // namespace FFmpegBridge
