// Whether a decoder has written a whole picture. With several threads libavcodec says nothing of
// slices that a sample lacks, and what the memory held before shows there.
#pragma once

extern "C" {
#include <libavutil/frame.h>
}

#include <cstdint>

namespace FFmpegBridge {

constexpr uint64_t kMark = 0x9e3779b97f4a7c15; // no picture has this by chance, nor a multiple

// Before the decoder writes: puts marks into all blocks of 16 × 16 samples, in both fields.
void MarkBlocks(AVFrame& frame, int width, int height, uint64_t mark = kMark);

// In the same area, each field's alone. A mark that has come from another picture counts, too.
struct BlockCounts {
    int written = 0;
    int unwritten = 0;
};
BlockCounts CountBlocks(const AVFrame& frame, int width, int height, uint64_t mark = kMark);

} // namespace FFmpegBridge
