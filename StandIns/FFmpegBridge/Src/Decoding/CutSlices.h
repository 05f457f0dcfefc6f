// HEVC's decoder reads on behind the end of a slice that was cut off, and what it makes up there
// fills the picture without an error.
#pragma once

#include "FFmpeg/FFmpegObjects.h"

#include <cstdint>
#include <span>

namespace FFmpegBridge {

// How many set bits, in bytes, the decoder has to find behind the sample. A whole slice ends before
// them. In a cut one they soon read as its end, so that the blocks behind the cut stay unwritten.
// Only where few small blocks are left can the picture end before that, and nobody sees the cut.
size_t SliceEndBytes(const AVCodecContext& codec, std::span<const uint8_t> sample);

} // namespace FFmpegBridge
