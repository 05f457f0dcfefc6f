// Media types of pictures, as plain data.
#pragma once

#include "MediaFoundation/Machine.h"

#include <optional>

namespace MediaFoundation {

struct VideoType {
    GUID subtype;
    uint32_t width = 0;
    uint32_t height = 0;

    friend bool operator==(const VideoType&, const VideoType&) = default;
};

// Empty for anything but pictures of 1 to 16384 pixels a side, and when the type contradicts
// itself.
std::optional<VideoType> ReadVideoType(IMFMediaType& type);

COM::Ref<IMFMediaType> DescribeVideo(const VideoType& type);

} // namespace MediaFoundation
