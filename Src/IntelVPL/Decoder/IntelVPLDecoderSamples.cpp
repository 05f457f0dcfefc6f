/*
 * Registers the kinds of sample streams for the Intel decoder, from H.264 through HEVC 4:2:2.
 * IntelKind joins a codec type to encoder settings and a picture format, and the registrar takes
 * the resulting list when this file's variables are initialised.
 */
#include <Samples/Kind.h>
#include <Samples/VideoStream.h>

namespace {

using namespace Samples;
using FFmpegBridge::VideoCodec;
using FFmpegBridge::VideoSettings;
using Wendrix::CodecType;

// The reader's codec comes from the settings, not the type, because AVC, M4V and AVC-Intra are all
// encoded as H.264 here. The make function holds its own copy of the settings.
Kind IntelKind(const char* name, CodecType type, const VideoSettings& settings,
               const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12) {
    constexpr int kLeastSide = 32;
    return {.name = name,
            .type = type,
            .make = [settings](const auto& film) { return EncodeVideo(film, settings); },
            .reader = {.codec = CodecName(settings.codec)},
            .format = format,
            .vendor = Wendrix::CodecVendor::Intel,
            .road = Road::RunsOfSamples,
            .leastWidth = kLeastSide,
            .leastHeight = kLeastSide,
            .needsExactFrames = true};
}

const VideoSettings kH264{.codec = VideoCodec::H264};
const VideoSettings kH264Intra{.codec = VideoCodec::H264, .keyDistance = 1};
const VideoSettings kHEVC{.codec = VideoCodec::HEVC};
const VideoSettings kHEVCIntra{.codec = VideoCodec::HEVC, .keyDistance = 1};
const VideoSettings kMain10{.codec = VideoCodec::HEVC, .bits = 10};
const VideoSettings kMain422{
    .codec = VideoCodec::HEVC, .chroma = FFmpegBridge::ChromaSampling::Half422, .bits = 10};

// Must stand below the settings: variables of one file are initialised in the order of their
// definition, and this one reads them.
const KindRegistrar gKinds{
    IntelKind("H.264, Intel", CodecType::H264, kH264),
    IntelKind("AVC, Intel", CodecType::AVC, kH264, quonmediatypes::kPixelFormat_Yvi7),
    IntelKind("M4V, Intel", CodecType::M4V, kH264),
    IntelKind("AVC-Intra, Intel", CodecType::AVCIntra, kH264Intra),
    IntelKind("HEVC, Intel", CodecType::HEVC, kHEVC),
    IntelKind("HEVC intra, Intel", CodecType::HEVCIntra, kHEVCIntra),
    IntelKind("HEVC Main 10, Intel", CodecType::HEVC, kMain10, quonmediatypes::kPixelFormat_p010),
    IntelKind("HEVC 4:2:2, Intel", CodecType::HEVC, kMain422, quonmediatypes::kPixelFormat_Y210),
};

} // namespace
