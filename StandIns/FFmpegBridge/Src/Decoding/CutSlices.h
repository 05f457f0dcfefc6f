// HEVC's decoder reads on behind the end of a slice that was cut off, and what it makes up there
// fills the picture without an error.
#pragma once

#include "FFmpeg/FFmpegObjects.h"

#include <cstdint>
#include <span>
#include <vector>

namespace FFmpegBridge {

// How many set bits, in bytes, the decoder has to find behind the sample. A whole slice ends before
// them. In a cut one they soon read as its end, so that the blocks behind the cut stay unwritten.
// Only where few small blocks are left can the picture end before that, and nobody sees the cut.
size_t SliceEndBytes(const AVCodecContext& codec, std::span<const uint8_t> sample);

// A file's holes read as zeros, which decoders take for data. The sample with each H.264 and HEVC
// slice ended where its hole begins, so that the decoder notices; empty when none has one. Zeros
// behind a whole slice are no damage: there it does no harm.
std::vector<uint8_t> EndSlicesAtHoles(const AVCodecContext& codec, std::span<const uint8_t> sample);

} // namespace FFmpegBridge
