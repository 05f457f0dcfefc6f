// The host's frame that a decoded picture goes into.
#pragma once

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/PixelFormat.h>
#include <vpl/mfxvideo.h>

#include <cstdint>
#include <optional>

namespace Wendrix::IntelVPL {

struct HostPicture {
    quonmediatypes::SampleLayout layout; // NV12, P010, YV12 or YUYV10
    uint8_t* planes[3];                  // Y, UV or Y, U, V
    int32_t rowBytes[3];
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
