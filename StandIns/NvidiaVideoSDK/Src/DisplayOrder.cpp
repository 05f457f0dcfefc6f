#include "DisplayOrder.h"

#include <algorithm>
#include <tuple>

namespace NvidiaVideoSDK {

using FFmpegBridge::SampleHeader;

DisplayOrder::DisplayOrder(std::span<const SampleHeader> pictures) : mPlaces(pictures.size()) {
    struct Picture {
        size_t sequence;
        int number;
        size_t index;
    };
    std::vector<Picture> shown;
    size_t sequence = 0;
    for (size_t i = 0; i < pictures.size(); ++i) {
        sequence += pictures[i].isIDR; // display numbers begin anew
        if (!pictures[i].lacksReferences)
            shown.push_back({sequence, pictures[i].displayNumber, i});
    }
    std::ranges::sort(shown, {}, [](const Picture& picture) {
        return std::tuple(picture.sequence, picture.number, picture.index);
    });
    for (size_t place = 0; place < shown.size(); ++place)
        mPlaces[shown[place].index] = int64_t(place);
}

std::optional<int64_t> DisplayOrder::NextPlace() {
    return mDecoded < mPlaces.size() ? mPlaces[mDecoded++] : std::nullopt;
}

bool DisplayOrder::IsWaiting(int surface) const {
    return std::ranges::any_of(
        mWaiting, [&](const auto& entry) { return entry.second.picture_index == surface; });
}

std::optional<CUVIDPARSERDISPINFO> DisplayOrder::Show(size_t mostWaiting) {
    const auto first = mWaiting.begin();
    if (first == mWaiting.end() || (first->first > mShown && mWaiting.size() < mostWaiting))
        return std::nullopt;
    mShown = std::max(mShown, first->first + 1);
    const CUVIDPARSERDISPINFO picture = first->second;
    mWaiting.erase(first);
    return picture;
}

} // namespace NvidiaVideoSDK
