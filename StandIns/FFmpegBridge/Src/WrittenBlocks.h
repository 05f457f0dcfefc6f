// Whether a decoder has written a whole picture. With several threads libavcodec says nothing of
// slices that a sample lacks, and what the memory held before shows there.
#pragma once

extern "C" {
#include <libavutil/frame.h>
}

namespace FFmpegBridge {

// Before the decoder writes: puts marks into all blocks of 16 × 16 samples, in both fields.
void MarkBlocks(AVFrame& frame, int width, int height);

// Whether a mark is left in the same area, or has come there from such a picture.
bool HasUnwrittenBlocks(const AVFrame& frame, int width, int height);

} // namespace FFmpegBridge
