/*
 * Turns the metadata of an ARRIRAW frame, with optional parameters, into a description of the
 * developed picture and into the work that develops samples. Configure and MakeWork both go
 * through ReadRecording and ReadDevelopment, so the size and pitch that one announces agree with
 * the bytes the other asks for and fills. Metadata that can't be decoded end in a thrown Result, a
 * sample that doesn't fit them in a returned one. The pixels themselves are left to a Developer.
 */
#include "CameraColors.h"
#include "Development.h"
#include "PictureTransform.h"

#include <algorithm>
#include <limits>

namespace ArriImageSdk::Transform {

namespace Elements = Metadata::Structural::Elements;
namespace Properties = Metadata::Structural::Properties;
namespace Coding = Metadata::PictureEssenceCoding;
using Metadata::readProperty;
using RawCamera::ColorFilter;

namespace {

struct Recording {
    int32_t bits;
    int32_t width, height;
    ColorFilter filter;
    Lighting lighting;
};

// A side outside 4 to 65535 throws. Within that range it fits an int32_t, and neither a side nor a
// row's bytes can be 0 where they divide later.
int32_t ReadSide(const IMetaElement& element, std::string_view name) {
    constexpr uint32_t kLeast = 4, kMost = 65535;
    const auto side = GetProperty<uint32_t>(element, name);
    if (side < kLeast || side > kMost)
        throw Result(ErrorCode::InvalidSize,
                     "The picture's " + std::string(name) + " is " + std::to_string(side));
    return int32_t(side);
}

// The bits decide how far the Developer shifts samples and which one counts as 1: 4095 for 12
// bits, 8191 for 13.
int32_t ReadBits(const IMetaElement& input) {
    const auto coding = GetProperty<std::string>(input, Properties::pictureEssenceCoding());
    if (coding == Coding::arriraw_uncompressed_12bit() ||
        coding == Coding::arriraw_uncompressed_12bit_reverse())
        return 12;
    if (coding == Coding::arriraw_uncompressed_13bit())
        return 13;
    throw Result(ErrorCode::InvalidImage, "Unknown picture coding: " + coding);
}

Recording ReadRecording(const IMetaElement& input) {
    if (input.name() != Elements::arriRawPictureTrackDescriptor())
        throw Result(ErrorCode::InvalidArgument, "No ARRIRAW picture: " + input.name());
    if (GetProperty<std::string>(input, Properties::bitPackingType()) !=
        Metadata::BitPackingType::unpacked_LSB_16bit())
        throw Result(ErrorCode::InvalidImage, "Samples must be unpacked");
    const auto filter = GetProperty<std::string>(input, Properties::colorFilterArrayLayout());
    // Any layout other than none is taken as RGGB. Exposure index and temperature are raised to at
    // least 1, because GetGains divides by them.
    return {ReadBits(input),
            ReadSide(input, Properties::width()),
            ReadSide(input, Properties::height()),
            filter == Metadata::ColorFilterArrayLayout::none() ? ColorFilter::None
                                                               : ColorFilter::RGGB,
            {std::max(GetProperty<uint32_t>(input, Properties::exposureIndex()), 1u),
             std::max(GetProperty<uint32_t>(input, Properties::colorTemperature()), 1u),
             GetProperty<float>(input, Properties::tint())}};
}

// Without parameters the picture has the mosaic's size, gains of 1 and no flip or flop. With
// parameters but no overrides, wanted equals recorded, so the gains come out as 1 too and the
// Developer leaves out relighting.
Development ReadDevelopment(const Recording& recording, const IMetaElement* parameters) {
    namespace Names = ArriRawDecoder::Properties;
    Development development{
        .bits = recording.bits, .width = recording.width, .height = recording.height};
    if (!parameters)
        return development;
    if (const IMetaElement* scaling =
            parameters->element(ArriRawDecoder::Elements::outputScaling())) {
        constexpr uint32_t kMost = 65535;
        // A missing side and a 0 both keep the mosaic's side, each independently: a target of 1920
        // by 0 for a 3840 x 2160 mosaic gives 1920 x 2160.
        const auto width = readProperty<uint32_t>(*scaling, Names::targetWidth()).value_or(0);
        const auto height = readProperty<uint32_t>(*scaling, Names::targetHeight()).value_or(0);
        if (width > kMost || height > kMost)
            throw Result(ErrorCode::InvalidSize, "The target is too large");
        if (width > 0)
            development.width = int32_t(width);
        if (height > 0)
            development.height = int32_t(height);
    }
    const Lighting& recorded = recording.lighting;
    // A 0 counts as no override, which also keeps it out of the gains. Tint isn't read this way,
    // as 0 is a tint like others; there, just a missing value falls back to the recorded one.
    const auto readNumber = [&](std::string_view name, uint32_t recordedValue) {
        const uint32_t number = readProperty<uint32_t>(*parameters, name).value_or(0);
        return number > 0 ? number : recordedValue;
    };
    development.gains =
        GetGains(recorded,
                 {readNumber(Names::exposureIndexOverride(), recorded.exposureIndex),
                  readNumber(Names::colorTemperatureOverride(), recorded.colorTemperature),
                  readProperty<float>(*parameters, Names::tintOverride()).value_or(recorded.tint)});
    development.flip = readProperty<bool>(*parameters, Names::applyFlip()).value_or(false);
    development.flop = readProperty<bool>(*parameters, Names::applyFlop()).value_or(false);
    return development;
}

size_t GetPixelBytes(const Recording& recording) {
    return (recording.filter == ColorFilter::None ? 1 : 3) * sizeof(float);
}

class Factory final : public PictureFactory {
public:
    Factory() : PictureFactory(UUID("0b1f0b6e-6c35-4d0e-8f59-0f6d5c1f7a10")) {}

private:
    // A picture 1920 wide gets a pitch of 1920 * 12 = 23040 bytes with a colour filter, and 1920 *
    // 4 = 7680 without.
    Outputs Configure(const IMetaElement& input, const IMetaElement* parameters) const override {
        const Recording recording = ReadRecording(input);
        const Development development = ReadDevelopment(recording, parameters);
        const SharedPtr<IMetaElement> output =
            Metadata::makeMetaElement(Elements::pictureDescriptor());
        const auto set = [&](std::string_view name, const auto& value) {
            output->setProperty(name, Metadata::makePropertyValue(value));
        };
        set(Properties::width(), uint32_t(development.width));
        set(Properties::height(), uint32_t(development.height));
        set(Properties::pitch(), uint32_t(size_t(development.width) * GetPixelBytes(recording)));
        set(Properties::colorFilterArrayLayout(),
            GetProperty<std::string>(input, Properties::colorFilterArrayLayout()));
        // The Developer's result is in the camera's own colours, the first of the list, even with
        // gains, since relighting converts back to them.
        DescribeColorSpace(ListColorSpaces().front(), *output->element(Elements::colorSpace()));
        return {output};
    }

    PictureWork MakeWork(const IMetaElement& input, const IMetaElement* parameters,
                         const IMetaElement&) const override {
        const Recording recording = ReadRecording(input);
        const Development development = ReadDevelopment(recording, parameters);
        // The work outlives this call, so it captures by value, and its copies share one
        // Developer.
        const auto developer = std::make_shared<const Developer>(development);
        const auto readPitch = [recording](const IAsyncSample& sample) {
            return readProperty<uint32_t>(*sample.metadata(), Properties::pitch())
                .value_or(uint32_t(recording.width) * sizeof(uint16_t));
        };
        return {
            size_t(development.width) * size_t(development.height) * GetPixelBytes(recording),
            [=](const IAsyncSample& sample) {
                // Rows of another picture would be taken apart at the wrong places.
                const size_t pitch = readPitch(sample);
                // The pitch is compared first, so that a pitch of 0 returns before the division.
                // The division rounds down: extra bytes at the end pass if they are less than a
                // row.
                if (pitch != size_t(recording.width) * sizeof(uint16_t) ||
                    sample.memory()->size() / pitch != size_t(recording.height))
                    return Result(ErrorCode::InvalidImage, "The sample has another size");
                return Result::success();
            },
            [=](const IAsyncSample& sample, void* output) {
                developer->Develop({static_cast<const uint16_t*>(sample.memory()->data()),
                                    ptrdiff_t(readPitch(sample) / sizeof(uint16_t)),
                                    recording.width, recording.height, recording.filter},
                                   static_cast<float*>(output));
            },
        };
    }
};

} // namespace

SharedPtr<ITransformFactory> ArriRawDecoder::makeFactory() {
    if (Calls::Enter("ArriRawDecoder::makeFactory"))
        return {};
    return makeShared<Factory>();
}

} // namespace ArriImageSdk::Transform
