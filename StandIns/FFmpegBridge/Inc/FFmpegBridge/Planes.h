// Samples from one layout into another.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// Both write the whole target, and answer false without touching it when
// - a format is unknown, an address is missing, or a row reaches into the next,
// - the target is neither as large as the source nor a half, a quarter, an eighth or a sixteenth
//   of it both ways, rounded up or down,
// - the colours can't get there: see below.
// Smaller pictures average the samples of each area. Chroma samples are repeated where the target
// has more of them, else averaged. Missing alpha becomes opaque. Source and target must not
// overlap.

// Samples travel unchanged, whatever they mean. Between depths, Y'CbCr moves its bits, which keeps
// black and white of video range where they belong; RGB and alpha keep 0 and the largest value.
// False between Y'CbCr and RGB.
FFMPEG_BRIDGE_API bool CopyPlanes(const PictureView& source, const PictureTarget& target);

// The same, with colours that are coded anew. A coding says nothing about RGB, which has full
// range. False when one that is needed has a matrix without numbers.
FFMPEG_BRIDGE_API bool ConvertPlanes(const PictureView& source, const YCbCrCoding& sourceCoding,
                                     const PictureTarget& target, const YCbCrCoding& targetCoding);

} // namespace FFmpegBridge
