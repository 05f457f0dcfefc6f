// libavcodec, as the program that nobody here wrote: it makes the frames that the library only
// reads, and reads those that it only writes. Everything throws with the reason.
#pragma once

#include "Samples/Picture.h"

#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/PictureEncoder.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Samples {

using Frame = std::vector<uint8_t>; // compressed

// As containers name codecs for FFmpeg: the first character in the lowest byte.
constexpr uint32_t ContainerTag(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) | uint32_t(uint8_t(text[1])) << 8 |
           uint32_t(uint8_t(text[2])) << 16 | uint32_t(uint8_t(text[3])) << 24;
}

// The pixel format by FFmpeg's name; its options by those of its manual.
std::vector<Frame> EncodeFilm(const std::vector<Picture>& film, const char* codec,
                              const char* pixelFormat,
                              const std::map<std::string, std::string>& options = {});

class FFmpegDecoder {
public:
    explicit FFmpegDecoder(const FFmpegBridge::CodecSettings& settings);
    // Refuses frames with errors.
    FFmpegBridge::Picture Decode(const Frame& frame);

private:
    std::unique_ptr<FFmpegBridge::Decoder> mDecoder;
};

// In 'bgra'.
Picture FromFFmpeg(const FFmpegBridge::Picture& picture);

// 'bgra' at a fraction of its size; each pixel is the average of those it stands for.
Picture Reduced(const Picture& picture, int factor);

void WritePng(const std::string& path, const Picture& picture);

} // namespace Samples
