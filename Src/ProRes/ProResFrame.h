// A frame within its sample.
#pragma once

#include "Wendrix/CodecTypes.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace Wendrix::ProRes {

struct FrameInSample {
    std::span<const uint8_t> frame; // empty: `fault` says why, and `answer` is the codec's
    CodecErrorType answer = CodecErrorType::None;
    const char* fault = nullptr;
};

// Some files put a few bytes before the frame, with their count first.
FrameInSample FindFrame(std::span<const uint8_t> sample);

// What decoding needs of a frame's header, read as the decoder library reads it: it writes pictures
// of the size that it finds. Empty for a header that it refuses.
struct FrameShape {
    int width;
    int height;
    bool is422;
};
std::optional<FrameShape> ReadShape(std::span<const uint8_t> frame);

} // namespace Wendrix::ProRes
