#include "Decoding/WrittenBlocks.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <cstring>

namespace FFmpegBridge {
namespace {

constexpr int kBlock = 16;

// Calls it with the place of each mark in the luma plane.
template<typename Visit>
void VisitMarks(const AVFrame& frame, int width, int height, const Visit& visit) {
    const int sampleBytes = av_pix_fmt_desc_get(AVPixelFormat(frame.format))->comp[0].step;
    for (int y = 0; y < height; y += kBlock)
        for (int field = 0; field < 2; ++field) {
            uint8_t* const row = frame.data[0] + ptrdiff_t(y + field) * frame.linesize[0];
            for (int x = 0; x < width; x += kBlock)
                visit(row + ptrdiff_t(x) * sampleBytes);
        }
}

// ThreadSanitizer doesn't see that libavutil counts the references to a frame's memory, and takes
// its next use for a race with those who have read the picture before.
__attribute__((no_sanitize("thread"))) void WriteMark(uint8_t* place, uint64_t mark) {
    std::memcpy(place, &mark, sizeof(mark));
}

} // namespace

void MarkBlocks(AVFrame& frame, int width, int height, uint64_t mark) {
    VisitMarks(frame, width, height, [mark](uint8_t* place) { WriteMark(place, mark); });
}

BlockCounts CountBlocks(const AVFrame& frame, int width, int height, uint64_t mark) {
    BlockCounts counts;
    VisitMarks(frame, width, height, [&](const uint8_t* place) {
        ++(std::memcmp(place, &mark, sizeof(mark)) != 0 ? counts.written : counts.unwritten);
    });
    return counts;
}

} // namespace FFmpegBridge
