// How H.264 and HEVC are to be written.
#pragma once

#include "FFmpegBridge/Picture.h"

#include <optional>
#include <string>

namespace FFmpegBridge {

enum class VideoCodec : uint8_t { H264, HEVC };

// As Decoder and StreamHeader call it.
constexpr const char* CodecName(VideoCodec codec) {
    return codec == VideoCodec::H264 ? "h264" : "hevc";
}

enum class VideoProfile : uint8_t {
    Automatic,
    Baseline,
    Main,
    High,
    High10,
    High422,
    Main10,
    Main422_10,
};

enum class FieldOrder : uint8_t { Progressive, TopFirst, BottomFirst };

enum class EncoderSpeed : uint8_t {
    Ultrafast,
    Superfast,
    Veryfast,
    Faster,
    Fast,
    Medium,
    Slow,
    Slower,
    Veryslow,
    Placebo,
};

enum class RateControl : uint8_t {
    Lossless,
    ConstantQuality,
    ConstantRate, // filler data where pictures need less
    VariableRate,
};

enum class EncoderPass : uint8_t {
    Single,
    First,  // writes the statistics file; its pictures are coded in a hurry
    Second, // reads it; the same pictures and settings again
};

// Numbers of ITU-T H.273; 2 is unspecified.
struct ColorCodes {
    int primaries = 2;
    int transfer = 2;
    int matrix = 2;
    bool isFullRange = false;
};

// As the streams' messages carry them: coordinates in steps of 0.00002, luminance in steps of
// 0.0001 candelas a square metre.
struct MasteringDisplay {
    struct Point {
        uint16_t x, y;
    };
    Point green, blue, red, white;
    uint32_t maximumLuminance;
    uint32_t minimumLuminance;
};

// Candelas a square metre.
struct ContentLight {
    uint16_t maximum;
    uint16_t maximumPictureAverage;
};

struct VideoSettings {
    VideoCodec codec = VideoCodec::H264;
    int width = 0; // a multiple of 2; so is the height in 4:2:0, each field counted alone
    int height = 0;
    Ratio frameRate{25, 1};
    Ratio pixelAspect{1, 1};
    ChromaSampling chroma = ChromaSampling::Quarter420; // or Half422
    int bits = 8;                                       // or 10
    FieldOrder fieldOrder = FieldOrder::Progressive;    // HEVC has frames only

    VideoProfile profile = VideoProfile::Automatic;
    // Times ten; 0 takes the lowest one that holds the stream. For HEVC pictures with a side below
    // 32, 41 takes the place of 0 and of all higher ones.
    int level = 0;
    bool highTier = false; // HEVC: allowed, and told in the stream where the rate needs it

    EncoderSpeed speed = EncoderSpeed::Medium;
    // 0 follows the processors that the process may use. The same bytes come out each time only
    // with one thread and a look-ahead of 0: libx264's plans for later pictures read memory that it
    // hasn't written.
    int threads = 0;
    // So many later pictures the encoder may look at before it writes one. With 0 each picture
    // leaves at once, or after the B-pictures that are asked for; VideoEncoder::PicturesHeldBack
    // tells the exact number. Not given: what the speed has, which is dozens.
    std::optional<int> lookAhead;

    RateControl rateControl = RateControl::ConstantQuality;
    double quality = 23;     // of ConstantQuality: 0 is best, 51 worst
    int64_t bitRate = 0;     // bits per second, of ConstantRate and VariableRate
    int64_t maximumRate = 0; // of VariableRate; 0 sets no limit
    int64_t bufferSize =
        0; // bits in the decoder's buffer, where the rate is limited; 0 is one second
    EncoderPass pass = EncoderPass::Single; // two passes need VariableRate
    // The encoder writes more files beside it, whose names begin with this one.
    std::string statisticsFile;

    int keyDistance = 250;   // from each key picture to the next, exactly; 0 has the first one only
    bool openGroups = false; // pictures before a key picture may refer to the group before
    // So many between two other pictures, where the key distance leaves room. Not given: what the
    // speed has, as many as suit the film.
    std::optional<int> bPictures;
    bool bPyramid = false; // B-pictures refer to others
    // Of each picture. 0 is one, but with a given look-ahead H.264 has one for each thread.
    int slices = 0;

    bool delimiters = false;   // before each picture
    bool repeatHeaders = true; // parameter sets with each key picture
    ColorCodes colors;
    std::optional<MasteringDisplay> masteringDisplay;
    std::optional<ContentLight> contentLight;
};

// Why no encoder is opened with these settings, in a few words; empty when they are sound. Nothing
// is ever corrected.
FFMPEG_BRIDGE_API std::string FindFault(const VideoSettings& settings);

} // namespace FFmpegBridge
