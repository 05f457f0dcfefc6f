#include "Headers/StreamCuts.h"

#include <algorithm>

namespace FFmpegBridge {

bool StreamCuts::IsCut(const SampleHeader& header, bool isNext) {
    const bool isCut = header.isKeyFrame && !header.restartsNumbers && mShown &&
                       (!isNext || header.displayNumber <= *mShown);
    if (header.restartsNumbers || isCut)
        mShown.reset();
    mShown = std::max(mShown.value_or(header.displayNumber), header.displayNumber);
    return isCut;
}

} // namespace FFmpegBridge
