// Pictures as the encoders' callers hand them over.
#pragma once

#include <FFmpegBridge/VideoSettings.h>

#include <optional>
#include <vector>

namespace MainConceptSDK {

struct InputPicture {
    const void* pixels;
    int32_t rowBytes;
    int32_t width;
    int32_t height;
    uint32_t format; // of EncoderOptions.h
};

class InputPictures {
public:
    // The picture in the stream's size: what goes beyond it, at most three rows and a column, is
    // left out. Empty for another size, an unknown format and rows that are too short. Valid until
    // the next call.
    std::optional<FFmpegBridge::PictureView> View(const InputPicture& picture,
                                                  const FFmpegBridge::VideoSettings& settings);

private:
    std::vector<uint8_t> mReduced;
};

} // namespace MainConceptSDK
