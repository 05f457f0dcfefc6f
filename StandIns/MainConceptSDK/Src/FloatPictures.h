// Pictures of floats in the samples that encoders read.
#pragma once

#include <FFmpegBridge/Picture.h>

#include <vector>

namespace MainConceptSDK {

// V, U, Y and alpha of each pixel. Y reaches from 0 to 1, V and U from -0.5 to 0.5.
struct FloatPicture {
    const uint8_t* pixels; // the top row
    ptrdiff_t rowStep;
    int width; // even
    int height;
    bool isInterlaced; // then the height is a multiple of 4
};

// Planes of 4:2:0 with 10 bits in video range, which live as long as `memory` isn't changed.
FFmpegBridge::PictureView ReduceFloats(const FloatPicture& picture, std::vector<uint8_t>& memory);

} // namespace MainConceptSDK
