#include <Samples/Kind.h>
#include <SonyRawSDK/Camera.h>
#include <Tarvel/HardwareResident.h>
#include <Wendrix/SonyRaw.h>

#include <array>
#include <bit>
#include <span>
#include <stdexcept>

namespace {

using namespace Samples;

constexpr uint32_t kCameraType = 8;

// Of this camera, which knows its formats by their sizes.
uint32_t TypeFor(int width, int height) {
    if (width == 1920 && height == 1080)
        return 628;
    if (width == 3840 && height == 2160)
        return 626;
    if (width == 4096 && height == 2160)
        return 593;
    throw std::runtime_error("no camera records " + std::to_string(width) + " x " +
                             std::to_string(height) + " pixels");
}

Frame Record(const Picture& picture) {
    return SonyRawSDK::RecordFrame(ReadRGB(picture).data(),
                                   TypeFor(picture.Width(), picture.Height()));
}

Stream RecordFilm(const std::vector<Picture>& film) {
    Stream stream{film.front().Width(), film.front().Height()};
    for (const Picture& picture : film)
        stream.frames.push_back(Record(picture));
    stream.properties.SetValue("SonyRawCameraType", kCameraType);
    stream.properties.SetValue("ImageWidth", uint32_t(stream.width));
    stream.properties.SetValue("ImageHeight", uint32_t(stream.height));
    return stream;
}

// From the decoder's words to floats, which is all that the GPU has to do here.
std::span<const uint32_t> GetPlainTable() {
    constexpr size_t kEntries = 65536;
    constexpr float kWhite = 32768;
    static const std::array<uint32_t, kEntries> table = [] {
        std::array<uint32_t, kEntries> entries;
        for (size_t word = 0; word < kEntries; ++word)
            entries[word] = std::bit_cast<uint32_t>(float(word) / kWhite);
        return entries;
    }();
    return table;
}

Tarvel::VideoFrameRef MakeResident(const Stream& stream, const Frame& frame) {
    static const auto tableId = quoncore::utility::Guid::CreateUnique();
    const auto params = std::make_shared<Wendrix::SonyRawDecodeParams>();
    params->imageWidth = uint32_t(stream.width);
    params->imageHeight = uint32_t(stream.height);
    params->cameraType = kCameraType;
    params->lutId = tableId;
    params->lutValues = GetPlainTable().data();
    params->compressedSample = ToMemory(frame);
    params->kernelValue0 = params->kernelValue1 = params->kernelValue2 = 1;
    params->kernelValue5 = 1;

    Tarvel::VideoFrameRef resident;
    if (Wendrix::CreateSonyRawVideoFrame(resident, quonmediatypes::kPixelFormat_GPU16f,
                                         params->imageWidth, params->imageHeight, {}, {}) < 0)
        throw std::runtime_error("no resident frame");
    quoncore::classref::Query<Tarvel::IHardwareResidentVideoFrame>(resident)->SetDecodeParams(
        params);
    return resident;
}

const KindRegistrar gKinds{{.name = "Sony RAW",
                            .type = Wendrix::CodecType::SonyRaw,
                            .make = RecordFilm,
                            .format = quonmediatypes::kPixelFormat_Bgrx,
                            .leastWidth = 1920,
                            .leastHeight = 1080,
                            .writer = kSimulatedCamera,
                            .makeResident = MakeResident}};

} // namespace
