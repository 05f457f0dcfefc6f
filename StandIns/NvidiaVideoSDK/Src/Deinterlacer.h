#pragma once

#include <FFmpegBridge/Picture.h>

#include <vector>

namespace NvidiaVideoSDK {

// Makes one moment of two: the upper field stays, and where the lower one doesn't fit between its
// rows, it is interpolated from them. What stands still keeps its full detail.
class Deinterlacer {
public:
    // The picture, of planes with one component each, is good until the next call.
    FFmpegBridge::PictureView Deinterlace(const FFmpegBridge::PictureView& picture);

private:
    std::vector<uint8_t> mMemory;
};

} // namespace NvidiaVideoSDK
