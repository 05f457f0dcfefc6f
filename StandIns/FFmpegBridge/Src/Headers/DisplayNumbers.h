// In which order an H.264 stream shows its pictures.
#pragma once

#include "Headers/SliceHeader.h"

#include <algorithm>

namespace FFmpegBridge {

class DisplayNumbers {
public:
    struct Fields {
        int64_t upper = 0;
        int64_t lower = 0; // of a single field both are its own
        int First() const { return int(std::min(upper, lower)); }
    };
    // Of the next picture in decoding order, from its first slice. They begin anew with each IDR
    // picture and with those that end a sequence.
    Fields Next(const SliceHeader& slice, const OrderCoding& coding);

private:
    Fields FromLowerEnd(const SliceHeader& slice, const OrderCoding& coding);
    Fields FromReferences(const SliceHeader& slice, const OrderCoding& coding) const;
    Fields Count(const SliceHeader& slice);

    SliceHeader mFormer;
    int64_t mLowerEnd = 0; // of the last reference
    int64_t mUpperEnd = 0;
    int64_t mRounds = 0; // of the references' numbers
    int64_t mCount = 0;
};

} // namespace FFmpegBridge
