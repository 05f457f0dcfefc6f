#include <Direct3D11/Machine.h>
#include <MediaFoundation/Camera.h>
#include <MediaFoundation/Transforms.h>
#include <quoncore/modules.h>
#include <Samples/Kind.h>
#include <Samples/Machine.h>
#include <Samples/VideoStream.h>

namespace {

using namespace Samples;
using FFmpegBridge::VideoCodec;
using FFmpegBridge::VideoSettings;
using quonmediatypes::PixelFormat;
using Wendrix::CodecType;

// The decoder wants to hear of the size that the host will ask for.
Stream EncodeForMediaFoundation(const std::vector<Picture>& film, const VideoSettings& settings) {
    Stream stream = EncodeVideo(film, settings);
    stream.properties.SetValue("DecodeWidth", int32_t(stream.width));
    stream.properties.SetValue("DecodeHeight", int32_t(stream.height));
    return stream;
}

Kind VideoKind(const char* name, const VideoSettings& settings,
               const PixelFormat& format = quonmediatypes::kPixelFormat_nv12) {
    constexpr int kLeastSide = 32;
    return {
        .name = name,
        .type = settings.codec == VideoCodec::H264 ? CodecType::H264 : CodecType::HEVC,
        .make = [settings](const auto& film) { return EncodeForMediaFoundation(film, settings); },
        .reader = {.codec = CodecName(settings.codec)},
        .format = format,
        .vendor = Wendrix::CodecVendor::MediaFoundation,
        .road = Road::RunsOfSamples,
        .leastWidth = kLeastSide,
        .leastHeight = kLeastSide,
        .needsExactFrames = true};
}

// Sensors see linear light.
Frame Record(const Picture& picture) {
    const Picture light = picture.ConvertedTo(quonmediatypes::kPixelFormat_BGxL);
    std::vector<float> rgb;
    rgb.reserve(3 * size_t(light.Width()) * size_t(light.Height()));
    for (int y = 0; y < light.Height(); ++y) {
        const auto* pixel = reinterpret_cast<const float*>(light.Row(y));
        for (int x = 0; x < light.Width(); ++x, pixel += 4)
            rgb.insert(rgb.end(), {pixel[2], pixel[1], pixel[0]});
    }
    return MediaFoundation::RecordProResRawFrame(rgb.data(), light.Width(), light.Height());
}

Stream RecordFilm(const std::vector<Picture>& film) {
    Stream stream{film.front().Width(), film.front().Height()};
    for (const Picture& picture : film)
        stream.frames.push_back(Record(picture));
    return stream;
}

const KindRegistrar gKinds{
    VideoKind("H.264, Media Foundation", {.codec = VideoCodec::H264}),
    VideoKind("HEVC, Media Foundation", {.codec = VideoCodec::HEVC}),
    VideoKind("HEVC Main 10, Media Foundation", {.codec = VideoCodec::HEVC, .bits = 10},
              quonmediatypes::kPixelFormat_p010),
    {.name = "ProRes RAW",
     .type = CodecType::ProResRAW,
     .make = RecordFilm,
     .format = quonmediatypes::kPixelFormat_BGrx,
     .leastWidth = 2,
     .leastHeight = 2,
     .writer = kSimulatedCamera},
};

// The transforms are the system's, with and without a card: ProRes RAW needs none.
struct InstalledTransforms {
    InstalledTransforms() { MediaFoundation::InstallTransforms(); }
} gTransforms;

class Direct3DModules {
public:
    Direct3DModules() {
        quoncore::utility::InstallModule("d3d11.dll", Direct3D::D3D11Entries());
        quoncore::utility::InstallModule("dxgi.dll", Direct3D::DXGIEntries());
    }
    ~Direct3DModules() {
        quoncore::utility::RestoreModule("d3d11.dll");
        quoncore::utility::RestoreModule("dxgi.dll");
    }
    Direct3DModules(const Direct3DModules&) = delete;
    Direct3DModules& operator=(const Direct3DModules&) = delete;
};

const HardwareRegistrar gHardware([] { return std::make_shared<Direct3DModules>(); });

} // namespace
