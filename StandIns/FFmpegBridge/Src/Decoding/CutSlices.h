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

// A file's holes read as zeros, which decoders take for data. Ends each H.264 and HEVC slice where
// it has one, so that the decoder notices, and says whether any had. Zeros behind a whole slice,
// which are no damage, count too and do no harm.
bool EndSlicesAtHoles(const AVCodecContext& codec, std::span<uint8_t> sample);

} // namespace FFmpegBridge
