// When the pictures of a group can be shown.
#pragma once

#include "NvidiaVideoSDK/nvcuvid.h"

#include <FFmpegBridge/StreamHeader.h>

#include <map>
#include <optional>
#include <span>
#include <vector>

namespace NvidiaVideoSDK {

class DisplayOrder {
public:
    // When so many wait, the first one goes.
    static constexpr size_t kMostWaiting = 16;

    DisplayOrder() = default;
    // The group's pictures, in decoding order.
    explicit DisplayOrder(std::span<const FFmpegBridge::SampleHeader> pictures);

    // The next picture in decoding order: how many are shown before it. Empty when it is left out.
    std::optional<int64_t> NextPlace();
    // How many the film has before it, those included that the group has lost.
    int64_t NumberAt(int64_t place) const { return mNumbers[size_t(place)]; }

    void Add(int64_t place, const CUVIDPARSERDISPINFO& picture) {
        mWaiting.emplace(place, picture);
    }
    bool IsWaiting(int surface) const;
    // The first one that waits, when all before it are decoded or so many wait.
    std::optional<CUVIDPARSERDISPINFO> Show(size_t mostWaiting);

private:
    std::vector<std::optional<int64_t>> mPlaces;
    std::vector<int64_t> mNumbers; // by place
    size_t mDecoded = 0;
    std::map<int64_t, CUVIDPARSERDISPINFO> mWaiting;
    int64_t mShown = 0; // the place behind the last one
};

} // namespace NvidiaVideoSDK
