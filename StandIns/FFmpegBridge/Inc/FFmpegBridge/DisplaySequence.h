// Display numbers begin anew now and then: pictures are shown sequence after sequence, each in the
// order of its numbers.
#pragma once

#include "FFmpegBridge/StreamHeader.h"

#include <climits>
#include <set>

namespace FFmpegBridge {

class FFMPEG_BRIDGE_API DisplaySequence {
public:
    // The number of the picture's sequence. All pictures in decoding order.
    int Next(const SampleHeader& header);

private:
    int mSequence = 0;
    int mLowest = INT_MIN;  // that can come once a higher one has: mostly the last key picture's
    std::set<int> mNumbers; // from it on
    int mLastNumber = INT_MIN;
};

} // namespace FFmpegBridge
