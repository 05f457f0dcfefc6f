// The host's frame that a decoded picture goes into.
#pragma once

#include "Framework/FramePlanes.h"

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/PixelFormat.h>
#include <vpl/mfxvideo.h>

#include <cstdint>
#include <optional>

namespace Wendrix::IntelVPL {

struct HostPicture : Framework::FramePlanes {
    quonmediatypes::SampleLayout layout; // NV12, P010, YV12 or YUYV10
    int32_t width;
    int32_t height;
    bool isHalfSize; // else that of the stream's pictures
};

// Empty for a frame that can't take the picture: read-only, without memory, in another format, or
// neither as large as the stream's pictures nor half as large, rounded either way.
std::optional<HostPicture> DescribePicture(KPixHand pixels, int streamWidth, int streamHeight);

// The layouts that pictures can be copied into; Unknown for other formats.
quonmediatypes::SampleLayout LayoutForPictures(const quonmediatypes::PixelFormat& format);
// Unknown for those that the decoder doesn't make.
quonmediatypes::SampleLayout LayoutOfSurface(const mfxFrameInfo& surface);

} // namespace Wendrix::IntelVPL
