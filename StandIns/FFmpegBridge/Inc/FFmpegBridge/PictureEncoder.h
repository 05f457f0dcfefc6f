// Any encoder of libavcodec that makes a frame of each picture at once: intra codecs and images.
#pragma once

#include "FFmpegBridge/Picture.h"

#include <map>
#include <string>
#include <vector>

namespace FFmpegBridge {

struct PictureEncoderSettings {
    std::string codec;       // libavcodec's name: "dnxhd", "cfhd", "hap", "mjpeg", "png"
    std::string pixelFormat; // of what it reads, as FFmpeg calls it: "yuv422p10le"
    int width = 0;
    int height = 0;
    Ratio frameRate{25, 1};
    // Of Y'CbCr that is made from RGB, and told to the encoder.
    YCbCrCoding coding{ColorMatrix::BT709, false};
    // By their names in FFmpeg's manual, the codec's own as well as the general ones.
    std::map<std::string, std::string> options{};
};

// One thread at a time. Nothing throws but std::bad_alloc.
class FFMPEG_BRIDGE_API PictureEncoder {
public:
    // Null when libavcodec has no such encoder or refuses the settings; `reason` says why.
    static std::unique_ptr<PictureEncoder> Open(const PictureEncoderSettings& settings,
                                                std::string& reason);
    ~PictureEncoder();

    // The picture's frame; empty when the encoder refuses it, and for a picture of another size.
    std::vector<uint8_t> Encode(const PictureView& picture);

private:
    struct State;
    explicit PictureEncoder(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

} // namespace FFmpegBridge
