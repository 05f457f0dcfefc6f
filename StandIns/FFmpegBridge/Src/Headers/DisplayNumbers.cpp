#include "Headers/DisplayNumbers.h"

#include <numeric>

namespace FFmpegBridge {

DisplayNumbers::Fields DisplayNumbers::FromLowerEnd(const SliceHeader& slice,
                                                    const OrderCoding& coding) {
    const int64_t end = int64_t(1) << coding.bits, distance = slice.order - mLowerEnd;
    const int64_t upperEnd = distance <= -end / 2 ? mUpperEnd + end
                             : distance > end / 2 ? mUpperEnd - end
                                                  : mUpperEnd;
    if (slice.isReference) {
        mLowerEnd = slice.order;
        mUpperEnd = upperEnd;
    }
    const int64_t number = upperEnd + slice.order;
    return {number, number + slice.orderDifferences[1]};
}

DisplayNumbers::Fields DisplayNumbers::FromReferences(const SliceHeader& slice,
                                                      const OrderCoding& coding) const {
    int64_t number = slice.isReference ? 0 : coding.droppableOffset;
    int64_t references = coding.steps.empty() ? 0 : mRounds + slice.number;
    references -= references > 0 && !slice.isReference;
    if (references > 0) {
        const auto begin = coding.steps.begin();
        const auto count = int64_t(coding.steps.size());
        number += references / count * std::accumulate(begin, coding.steps.end(), int64_t(0));
        number += std::accumulate(begin, begin + references % count, int64_t(0));
    }
    number += slice.orderDifferences[0];
    const int64_t lower = number + coding.lowerFieldOffset + slice.orderDifferences[1];
    return slice.isLowerField ? Fields{lower, lower}
                              : Fields{number, slice.isField ? number : lower};
}

// The stream shows its pictures as they come. Its own numbers have gaps where none is lost.
DisplayNumbers::Fields DisplayNumbers::Count(const SliceHeader& slice) {
    const int next = mFormer.number + mFormer.isReference;
    const int lost = (slice.number - next + slice.numberEnd) % slice.numberEnd;
    const bool isSecondField = slice.isField && mFormer.isField && slice.number == mFormer.number &&
                               slice.isLowerField != mFormer.isLowerField &&
                               slice.isReference == mFormer.isReference;
    if (!isSecondField)
        mCount += 2 * (1 + lost);
    return {mCount, mCount};
}

DisplayNumbers::Fields DisplayNumbers::Next(const SliceHeader& slice, const OrderCoding& coding) {
    if (slice.isIDR) {
        *this = {};
        mCount = -2;
        mFormer.number = 0;
    }
    if (slice.number < mFormer.number)
        mRounds = std::min(mRounds + slice.numberEnd, int64_t(INT32_MAX)); // no real film's
    Fields fields = coding.type == 0   ? FromLowerEnd(slice, coding)
                    : coding.type == 1 ? FromReferences(slice, coding)
                                       : Count(slice);
    mFormer = slice;
    if (!slice.EndsSequence())
        return fields;
    const int64_t first = std::min(fields.upper, fields.lower);
    fields = {fields.upper - first, fields.lower - first};
    *this = {};
    mFormer.isReference = true; // with the number 0
    mLowerEnd = slice.isLowerField ? 0 : fields.upper;
    return fields;
}

} // namespace FFmpegBridge
