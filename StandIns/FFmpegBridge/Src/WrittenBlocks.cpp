#include "WrittenBlocks.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <cstdint>
#include <cstring>

namespace FFmpegBridge {
namespace {

constexpr int kBlock = 16;
constexpr uint64_t kMark = 0x9e3779b97f4a7c15; // no picture has this by chance

// Calls it with the place of each mark in the luma plane until it answers false.
template<typename Visit>
bool VisitMarks(const AVFrame& frame, int width, int height, const Visit& visit) {
    const int sampleBytes = av_pix_fmt_desc_get(AVPixelFormat(frame.format))->comp[0].step;
    for (int y = 0; y < height; y += kBlock)
        for (int field = 0; field < 2; ++field) {
            uint8_t* const row = frame.data[0] + ptrdiff_t(y + field) * frame.linesize[0];
            for (int x = 0; x < width; x += kBlock)
                if (!visit(row + ptrdiff_t(x) * sampleBytes))
                    return false;
        }
    return true;
}

// ThreadSanitizer doesn't see that libavutil counts the references to a frame's memory, and takes
// its next use for a race with those who have read the picture before.
__attribute__((no_sanitize("thread"))) bool WriteMark(uint8_t* place) {
    std::memcpy(place, &kMark, sizeof(kMark));
    return true;
}

} // namespace

void MarkBlocks(AVFrame& frame, int width, int height) {
    VisitMarks(frame, width, height, WriteMark);
}

bool HasUnwrittenBlocks(const AVFrame& frame, int width, int height) {
    return !VisitMarks(frame, width, height, [](const uint8_t* place) {
        return std::memcmp(place, &kMark, sizeof(kMark)) != 0;
    });
}

} // namespace FFmpegBridge
