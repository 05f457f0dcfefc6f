#include "HiddenCuts.h"

#include <algorithm>
#include <cstdlib>

namespace Vintrel {

using FFmpegBridge::SampleHeader;

bool HiddenCuts::IsBehindOne(std::span<const std::optional<SampleHeader>> group) const {
    const int64_t key = group.front()->displayNumber;
    if (!mShown || mStep == 0 || key == *mShown) // the host asks for it again
        return false;
    int64_t shownBefore = 0;
    for (const std::optional<SampleHeader>& header : group.subspan(1)) {
        if (!header || header->isSingleField || header->isKeyFrame)
            return false;
        if (header->displayNumber > key) { // from here on none is shown before it
            const int64_t gap = key - *mShown - mStep * (shownBefore + 1);
            return gap < 0 || (gap > 0 && !mHasGaps);
        }
        ++shownBefore;
    }
    return false;
}

void HiddenCuts::Note(const SampleHeader& header) {
    const int number = header.displayNumber;
    if (header.restartsNumbers || header.isBehindCut)
        mShown.reset();
    if (header.isKeyFrame || !mShown) {
        mKey = number;
        mPictures = 0;
    }
    mPictures += number >= mKey;
    if (mShown && number != *mShown) {
        const int distance = int(std::min<int64_t>(std::abs(int64_t(number) - *mShown), INT32_MAX));
        mStep = mStep > 0 ? std::min(mStep, distance) : distance;
    }
    mShown = std::max(mShown.value_or(number), number);
}

void HiddenCuts::Mark(Headers& samples) {
    for (size_t at = 0; at < samples.size(); ++at) {
        std::optional<SampleHeader>& header = samples[at];
        if (!header)
            continue;
        if (header->isKeyFrame) // the group before has ended
            mHasGaps |= mShown && int64_t(*mShown) - mKey > mStep * (mPictures - 1);
        if (header->isKeyFrame && !header->isIDR)
            header->isBehindCut |= IsBehindOne(std::span(samples).subspan(at));
        Note(*header);
    }
}

} // namespace Vintrel
