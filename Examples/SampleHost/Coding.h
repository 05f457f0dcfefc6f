// How a host carries pictures through the library's codecs. Everything throws with the reason when
// a codec answers a failure.
#pragma once

#include "Picture.h"

#include <Wendrix/CodecTypes.h>

#include <cstdint>
#include <vector>

template<typename Frame>
struct Film {
    std::vector<Frame> frames;
    double seconds = 0; // that the codec took for them

    double FramesPerSecond() const { return double(frames.size()) / seconds; }
};
using CompressedFrame = std::vector<uint8_t>;

Film<CompressedFrame> Compress(Wendrix::CodecType type, const std::vector<Picture>& pictures);

Film<Picture> Decompress(Wendrix::CodecType type, Wendrix::CodecVendor vendor,
                         const std::vector<CompressedFrame>& frames, int width, int height);
