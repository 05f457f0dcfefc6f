// Plain pictures as the records describe them.
#pragma once

#include "DNxSDK/DNxSDK.h"

#include <FFmpegBridge/Picture.h>

#include <optional>

namespace DNxSDK {

struct RawLayout {
    DNX_ComponentType type;
    DNX_ComponentOrder order;
    FFmpegBridge::PictureFormat format;
    // Where alpha stands, in samples.
    int samplesOfPixel = 0; // 0 without alpha
    int alphaPlace = 0;

    bool HasAlpha() const { return samplesOfPixel != 0; }
};

// Null for layouts that aren't known, and for levels other than those of video.
const RawLayout* FindRawLayout(const DNX_RawFormat& raw);

template<class Byte>
FFmpegBridge::BasicPicture<Byte> ViewPicture(const RawLayout& layout, Byte* pixels, int rowBytes,
                                             int width, int height) {
    return {layout.format, width, height, false, {pixels}, {rowBytes}};
}

// Whether rows of this length hold the picture, and the picture fits 32 bits.
bool HoldsPicture(const RawLayout& layout, int rowBytes, int width, int height);

} // namespace DNxSDK
