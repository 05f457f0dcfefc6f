// The usual way of full-chroma frames, in a plain loop that takes half the time of one for all
// layouts.
#pragma once

#include <FFmpegBridge/Picture.h>

namespace DNxSDK {

// From planes of 9 to 15 bits to B G R A of 16 bits, opaque. False, with nothing written, for other
// layouts and sizes.
bool JoinDeepRGB(const FFmpegBridge::PictureView& planes,
                 const FFmpegBridge::PictureTarget& target);

} // namespace DNxSDK
