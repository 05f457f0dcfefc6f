#pragma once

#include <MainConceptSDK/Bufstreams.h>
#include <MainConceptSDK/EncoderOptions.h>

namespace Wendrix::H26x {

// What an encoder is told at the start of a pass.
class PassOptions {
public:
    // Null in an encode of one pass.
    explicit PassOptions(bufstream* statistics)
        : mList{{statistics ? kOptionStatistics : 0, statistics}, {0, nullptr}} {}

    const mc_option* List() const { return mList; }

private:
    mc_option mList[2];
};

} // namespace Wendrix::H26x
