#include "Headers/FieldPairs.h"

#include <utility>

namespace FFmpegBridge {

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
