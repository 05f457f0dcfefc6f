#include <NvidiaVideoSDK/Machine.h>
#include <Samples/Machine.h>
#include <Samples/VideoStream.h>

namespace {

using namespace Samples;
using namespace FFmpegBridge;
using namespace quonmediatypes;
using Wendrix::CodecType;

Kind VideoKind(const char* name, CodecType type, const PixelFormat& format,
               const VideoSettings& settings) {
    return {.name = name,
            .type = type,
            .make = [settings](const auto& film) { return EncodeVideo(film, settings); },
            .reader = {.codec = CodecName(settings.codec)},
            .format = format,
            .vendor = Wendrix::CodecVendor::NVIDIA,
            .road = Road::RunsOfSamples,
            .needsExactFrames = true};
}

const KindRegistrar gKinds{
    VideoKind("H.264, NVIDIA", CodecType::H264, kPixelFormat_nv12, {.codec = VideoCodec::H264}),
    VideoKind("AVC High 10, NVIDIA", CodecType::AVC, kPixelFormat_p010,
              {.codec = VideoCodec::H264, .bits = 10}),
    VideoKind("M4V, NVIDIA", CodecType::M4V, kPixelFormat_nv12,
              {.codec = VideoCodec::H264, .bPictures = 0}),
    VideoKind("AVC-Intra, NVIDIA", CodecType::AVCIntra, kPixelFormat_sv22,
              {.codec = VideoCodec::H264,
               .chroma = FFmpegBridge::ChromaSampling::Half422,
               .bits = 10,
               .keyDistance = 1}),
    VideoKind("HEVC, NVIDIA", CodecType::HEVC, kPixelFormat_nv12, {.codec = VideoCodec::HEVC}),
    VideoKind("HEVC intra, NVIDIA", CodecType::HEVCIntra, kPixelFormat_p010,
              {.codec = VideoCodec::HEVC, .bits = 10, .keyDistance = 1}),
};

const HardwareRegistrar gMachine([] { return std::make_shared<NvidiaVideoSDK::Machine>(); });

} // namespace
