// What codecs ask of a pixel format.
#pragma once

#include <quonmediatypes/PixelFormat.h>

#include <cstdint>

namespace Wendrix {

// 0 for formats without a whole number of bytes a pixel.
uint32_t GetBytesPerPixel(quonmediatypes::PixelFormat format);

// Of a sample, with the padding that some layouts have; 0 for formats without a description.
int GetPixelFormatBitDepth(quonmediatypes::PixelFormat format);

} // namespace Wendrix
