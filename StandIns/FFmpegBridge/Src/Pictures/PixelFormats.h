// Our picture formats and those of FFmpeg.
#pragma once

#include "FFmpegBridge/Picture.h"

extern "C" {
#include <libavutil/pixfmt.h>
}

namespace FFmpegBridge {

// Order Unknown for formats that our record can't describe: palettes, sensor patterns, big-endian
// words, floating point. FFmpeg's names for full range ("yuvj420p") mean the same samples.
PictureFormat Describe(AVPixelFormat format);

// AV_PIX_FMT_NONE when FFmpeg has none, as for v210.
AVPixelFormat FindPixelFormat(const PictureFormat& format);

// The plane of FFmpeg's that holds each of ours. Only planar RGB differs: G, B, R.
std::array<int, 4> PlaneNumbers(const PictureFormat& format);

} // namespace FFmpegBridge
