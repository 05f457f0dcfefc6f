#include <AMFRuntime/Installation.h>
#include <Dravik/SoftwareDevice.h>
#include <quoncore/oscomponents.h>
#include <Samples/Kind.h>
#include <Samples/Machine.h>
#include <Samples/VideoStream.h>

namespace {

using namespace Samples;
using namespace FFmpegBridge;
using namespace quoncore::utility;
using Wendrix::CodecType;
using Wendrix::CodecVendor;

using FilmCoder = std::function<Stream(const std::vector<Samples::Picture>& film)>;

Kind AMDKind(const char* name, CodecType type, const char* reader, const FilmCoder& make,
             const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12) {
    constexpr int kLeastSide = 32; // of the hardware
    return {.name = name,
            .type = type,
            .make = make,
            .reader = {.codec = reader},
            .format = format,
            .vendor = CodecVendor::AMD,
            .road = Road::RunsOfSamples,
            .leastWidth = kLeastSide,
            .leastHeight = kLeastSide};
}

FilmCoder Coder(const VideoSettings& settings) {
    return [settings](const auto& film) { return EncodeVideo(film, settings); };
}

Stream EncodeMPEG4(const std::vector<Samples::Picture>& film) {
    return {
        film.front().Width(), film.front().Height(),
        EncodeFilm(film, "mpeg4", "yuv420p", {{"flags", "+qscale"}, {"global_quality", "236"}})};
}

const KindRegistrar gKinds{
    AMDKind("H.264, AMD", CodecType::H264, "h264", Coder({.codec = VideoCodec::H264})),
    AMDKind("HEVC, AMD", CodecType::HEVC, "hevc", Coder({.codec = VideoCodec::HEVC})),
    AMDKind("HEVC Main 10, AMD", CodecType::HEVC, "hevc",
            Coder({.codec = VideoCodec::HEVC, .bits = 10}), quonmediatypes::kPixelFormat_p010),
    AMDKind("MPEG-4, AMD", CodecType::M4V, "mpeg4", EncodeMPEG4),
};

// A graphics card with its driver, beside what else is installed.
class Machine {
public:
    Machine() = default;
    ~Machine() { mCard->Unregister(); }
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

private:
    static constexpr const char* kCardName = "AMD Radeon";

    const std::shared_ptr<Dravik::SoftwareDevice> mCard =
        Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::OpenCL,
                                          .vendor = Dravik::DeviceVendor::AMD,
                                          .memorySize = uint64_t(8) << 30,
                                          .name = kCardName});
    const InstalledOSComponent mDriver{OSComponentType::DisplayDriver,
                                       {kCardName, {30, 0, 13025, 1000}}}; // can code 10 bits
    const AMFRuntime::Installation mRuntime;
};

const HardwareRegistrar gHardware([] { return std::make_shared<Machine>(); });

} // namespace
