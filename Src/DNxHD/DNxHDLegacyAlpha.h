// Alpha that older files carry behind the frame: a plain plane, or a second frame whose picture is
// the alpha turned to its negative. Nothing but the length of the sample tells of it.
#pragma once

#include "Framework/PixelRows.h"
#include "Wendrix/DNxHD.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Wendrix {

namespace DNxHD {

enum class LegacyAlpha { None, Plane, Frame };

// Sizes are those of the whole picture. None for formats that can't take it.
LegacyAlpha FindLegacyAlpha(const quonmediatypes::PixelFormat& format, DNX_CompressionID_t id,
                            size_t frameBytes, size_t sampleBytes, int width, int height);

// How opaque each pixel is, from 0 to 1, row by row from the top.
using Opacity = std::vector<float>;

// Each side is divided by the reduction.
Opacity ReadAlphaPlane(const uint8_t* plane, int width, int height, int reduction);
// The picture of an alpha frame: B G R A of 8 or 16 bits.
Opacity ReadAlphaFrame(const uint8_t* picture, int rowBytes, int bits, int width, int height);

} // namespace DNxHD

// Into pixels of 'VUYA', 'bgra', 'vUYa' or 'BGra'.
void GetDNxHDAlpha(const DNxHD::Opacity& opacity, const quonmediatypes::PixelFormat& format,
                   const Framework::PixelRows& pixels, int width, int height);

} // namespace Wendrix
