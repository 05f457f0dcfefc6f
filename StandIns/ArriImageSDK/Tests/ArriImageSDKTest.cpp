#include "ArriImageSDK/Camera.h"
#include "ArriImageSDK/Transform.h"

#include <Calls/Calls.h>
#include <CUDA/Runtime.h>
#include <Dravik/SoftwareDevice.h>
#include <RawCamera/CameraColor.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>

using namespace ArriImageSdk;
using namespace ArriImageSdk::Transform;
namespace Parameters = ArriRawDecoder::Properties;
namespace Properties = Metadata::Structural::Properties;
using Platform::TaskStatus;

namespace {

// Slopes of the camera's codes, another one for each colour.
float GetRamp(float x, float y, int channel) {
    constexpr float kSlopes[3][2] = {{0.5f, 0.1f}, {0.3f, 0.35f}, {-0.4f, 0.2f}};
    constexpr float kStarts[3] = {0.2f, 0.15f, 0.6f};
    return kStarts[channel] + kSlopes[channel][0] * x + kSlopes[channel][1] * y;
}

RawCamera::Mosaic TakeRamps(int32_t width, int32_t height, const CameraSettings& settings) {
    std::vector<float> rgb;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            for (int channel = 0; channel < 3; ++channel)
                rgb.push_back(GetRamp((float(x) + 0.5f) / float(width),
                                      (float(y) + 0.5f) / float(height), channel));
    return RawCamera::TakeMosaic(rgb.data(), width, height, settings.bits, settings.filter);
}

void Expect(const Result& result) {
    EXPECT_TRUE(result) << result.msg();
}

struct Queue {
    explicit Queue(const Types::UUID& platform) {
        SharedPtr<Platform::IComputeDevice> device;
        Expect(Platform::deviceManager().device(platform, 0, device));
        Expect(device->allocator(0xC0000000, allocator));
        Expect(device->transferAllocator(0x60000000, hostAllocator));
        Expect(device->commandQueueProvider(provider));
    }

    SharedPtr<Platform::IMemoryAllocator> allocator, hostAllocator;
    SharedPtr<Platform::ICommandQueueProvider> provider;
};

SharedPtr<IAsyncSample> MakeSample(const Queue& queue, const RawCamera::Mosaic& mosaic,
                                   const SharedPtr<const IMetaElement>& metadata) {
    const std::vector<uint8_t> bytes = WriteFrame(mosaic);
    SharedPtr<IMemoryBlock> block;
    Expect(queue.hostAllocator->allocate(bytes.size(), block));
    std::memcpy(block->data(), bytes.data(), bytes.size());
    SharedPtr<IAsyncSample> sample;
    Expect(makeSample(7, {1, 24}, metadata, block, sample));
    return sample;
}

SharedPtr<ITransformInstance> MakeInstance(ITransformFactory& factory,
                                           const Types::UUID& platform) {
    SharedPtr<const IMetaElement> output;
    Expect(factory.outputMetadata(0, output));
    SharedPtr<ITransformAbstraction> abstraction;
    Expect(factory.makeAbstraction(output, abstraction));
    SharedPtr<ITransformInstance> instance;
    Expect(abstraction->makeInstance(Platform::Cpu::platformId(), platform, platform, 0, instance));
    return instance;
}

SharedPtr<IMetaElement> MakeParameters(uint32_t width = 0, uint32_t height = 0) {
    const auto parameters =
        Metadata::makeMetaElement(ArriRawDecoder::Elements::arriRawDecoderParameters());
    IMetaElement* scaling = parameters->element(ArriRawDecoder::Elements::outputScaling());
    Expect(scaling->setProperty(Parameters::targetWidth(), Metadata::makePropertyValue(width)));
    Expect(scaling->setProperty(Parameters::targetHeight(), Metadata::makePropertyValue(height)));
    return parameters;
}

struct Picture {
    uint32_t width, height;
    size_t channels;
    std::vector<float> samples;

    float Get(uint32_t x, uint32_t y, size_t channel) const {
        return samples[(size_t(y) * width + x) * channels + channel];
    }
};

Picture GetPicture(const IAsyncSample& sample) {
    const auto read = [&](std::string_view name) {
        return *Metadata::readProperty<uint32_t>(*sample.metadata(), name);
    };
    Picture picture{read(Properties::width()),
                    read(Properties::height()),
                    read(Properties::pitch()) / read(Properties::width()) / 4,
                    {}};
    const auto* floats = static_cast<const float*>(sample.memory()->data());
    picture.samples.assign(floats, floats + sample.memory()->size() / 4);
    EXPECT_EQ(picture.samples.size(), picture.width * picture.height * picture.channels);
    return picture;
}

Picture Develop(const RawCamera::Mosaic& mosaic, const CameraSettings& settings,
                const SharedPtr<const IMetaElement>& parameters) {
    const Queue queue(Platform::Cpu::platformId());
    const auto metadata = DescribeFrame(mosaic.width, mosaic.height, settings);
    const auto factory = ArriRawDecoder::makeFactory();
    Expect(factory->setInputMetadata(metadata));
    Expect(factory->setParameters(parameters));
    SharedPtr<IAsyncSample> output;
    Expect(MakeInstance(*factory, Platform::Cpu::platformId())
               ->push(MakeSample(queue, mosaic, metadata), queue.provider, queue.allocator,
                      queue.allocator, output));
    EXPECT_EQ(output->index(), 7);
    return GetPicture(*output);
}

TEST(ArriRawDecoder, RampsStayAtEverySize) {
    struct Case {
        CameraSettings settings;
        int32_t width, height;
        uint32_t targetWidth, targetHeight;
    };
    const CameraSettings bits13{
        .coding = Metadata::PictureEssenceCoding::arriraw_uncompressed_13bit(), .bits = 13};
    for (const Case& c :
         {Case{{}, 64, 48, 0, 0}, Case{{}, 63, 47, 0, 0}, Case{bits13, 64, 48, 0, 0},
          Case{{}, 640, 360, 320, 180}, Case{{}, 641, 361, 321, 181}, Case{{}, 640, 360, 160, 90},
          Case{{}, 640, 360, 500, 190}}) {
        const Picture picture = Develop(TakeRamps(c.width, c.height, c.settings), c.settings,
                                        MakeParameters(c.targetWidth, c.targetHeight));
        EXPECT_EQ(picture.width, c.targetWidth ? c.targetWidth : uint32_t(c.width));
        EXPECT_EQ(picture.height, c.targetHeight ? c.targetHeight : uint32_t(c.height));
        float largest = 0;
        for (uint32_t y = 2; y + 2 < picture.height; ++y)
            for (uint32_t x = 2; x + 2 < picture.width; ++x)
                for (int i = 0; i < 3; ++i)
                    largest = std::max(
                        largest, std::abs(picture.Get(x, y, size_t(i)) -
                                          GetRamp((float(x) + 0.5f) / float(picture.width),
                                                  (float(y) + 0.5f) / float(picture.height), i)));
        EXPECT_LT(largest, 1.5f / 4095) << c.width << " to " << c.targetWidth;
    }
}

TEST(ArriRawDecoder, TurnsThePictureRound) {
    const RawCamera::Mosaic mosaic = TakeRamps(32, 24, {});
    const Picture picture = Develop(mosaic, {}, MakeParameters());
    const auto parameters = MakeParameters();
    Expect(parameters->setProperty(Parameters::applyFlip(), Metadata::makePropertyValue(true)));
    const Picture flipped = Develop(mosaic, {}, parameters);
    Expect(parameters->setProperty(Parameters::applyFlop(), Metadata::makePropertyValue(true)));
    const Picture both = Develop(mosaic, {}, parameters);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(flipped.Get(5, 3, i), picture.Get(5, 20, i));
        EXPECT_EQ(both.Get(5, 3, i), picture.Get(26, 20, i));
    }
}

TEST(ArriRawDecoder, RelightsAgainstWhatWasRecorded) {
    const CameraSettings settings{.exposureIndex = 400, .colorTemperature = 4000, .tint = 8};
    const RawCamera::Mosaic mosaic = TakeRamps(32, 24, settings);
    const Picture recorded = Develop(mosaic, settings, MakeParameters());
    struct Case {
        std::string_view name;
        Metadata::PropertyValue value;
        std::array<double, 3> gains;
    };
    for (const Case& c : {
             Case{Parameters::exposureIndexOverride(), 800u, {2, 2, 2}},
             Case{Parameters::colorTemperatureOverride(), 5000u, {1.25, 1, 0.8}},
             Case{Parameters::tintOverride(), 0.f, {1, 0.5, 1}},
             Case{Parameters::exposureIndexOverride(), 400u, {1, 1, 1}},
         }) {
        const auto parameters = MakeParameters();
        Expect(parameters->setProperty(c.name, c.value));
        const Picture picture = Develop(mosaic, settings, parameters);
        for (size_t i = 0; i < 3; ++i) {
            using RawCamera::Curve;
            const double light = RawCamera::ToLinear(Curve::ArriLogC, recorded.Get(9, 7, i));
            EXPECT_NEAR(picture.Get(9, 7, i),
                        RawCamera::FromLinear(Curve::ArriLogC, light * c.gains[i]), 5e-4)
                << c.name << ' ' << i;
        }
    }
}

TEST(ArriRawDecoder, RefusesWhatItCannotRead) {
    const auto factory = ArriRawDecoder::makeFactory();
    EXPECT_EQ(factory->validate().errorCode(), int32_t(ErrorCode::InvalidState));
    EXPECT_FALSE(factory->setInputMetadata(DescribeFrame(3, 48)));
    EXPECT_FALSE(factory->setInputMetadata(
        DescribeFrame(64, 48, {.coding = "ARRIRAW HDE Compressed Picture Coding 12bit"})));
    EXPECT_FALSE(factory->setInputMetadata(
        Metadata::makeMetaElement(Metadata::Structural::Elements::colorSpace())));
    EXPECT_EQ(factory->outputConfigurationCount(), 0u);

    const auto metadata = DescribeFrame(64, 48);
    Expect(factory->setInputMetadata(metadata));
    EXPECT_FALSE(factory->setParameters(MakeParameters(65536, 0)));
    const Queue queue(Platform::Cpu::platformId());
    SharedPtr<IAsyncSample> output;
    const auto instance = MakeInstance(*factory, Platform::Cpu::platformId());
    EXPECT_FALSE(instance->push(MakeSample(queue, TakeRamps(64, 47, {}), metadata), queue.provider,
                                queue.allocator, queue.allocator, output));
    EXPECT_FALSE(output);
}

TEST(ColorSpaceConverter, NamesItsSpacesAndConverts) {
    const RawCamera::Mosaic mosaic = TakeRamps(32, 24, {});
    const Queue queue(Platform::Cpu::platformId());
    const auto metadata = DescribeFrame(32, 24);
    const auto decoder = ArriRawDecoder::makeFactory();
    Expect(decoder->setInputMetadata(metadata));
    SharedPtr<IAsyncSample> developed, converted;
    Expect(MakeInstance(*decoder, Platform::Cpu::platformId())
               ->push(MakeSample(queue, mosaic, metadata), queue.provider, queue.allocator,
                      queue.allocator, developed));

    const auto converter = ColorSpaceConverter::makeFactory();
    Expect(converter->setInputMetadata(developed->metadata()));
    EXPECT_GT(converter->outputConfigurationCount(), 1u);
    SharedPtr<const IMetaElement> output;
    Expect(converter->outputMetadata(0, output));
    const auto readPrimaries = [](const IMetaElement& element) {
        return *Metadata::readProperty<std::string>(
            *element.element(Metadata::Structural::Elements::colorSpace()),
            Properties::colorPrimaries());
    };
    EXPECT_NE(readPrimaries(*output), "Rec.709");
    const auto space = Metadata::makeMetaElement(Metadata::Structural::Elements::colorSpace());
    EXPECT_FALSE(converter->setParameters(space));
    for (const auto& [name, text] : {std::pair{Properties::colorPrimaries(), "Rec.709"},
                                     std::pair{Properties::whitePoint(), "D65"},
                                     std::pair{Properties::transferCurve(), "Rec.709"}})
        Expect(space->setProperty(name, Metadata::makePropertyValue(text)));
    Expect(converter->setParameters(space));
    EXPECT_EQ(converter->outputConfigurationCount(), 1u);
    Expect(MakeInstance(*converter, Platform::Cpu::platformId())
               ->push(developed, queue.provider, queue.allocator, queue.allocator, converted));
    EXPECT_EQ(readPrimaries(*converted->metadata()), "Rec.709");

    Picture expected = GetPicture(*developed);
    RawCamera::ColorConversion(RawCamera::kArriLogC, RawCamera::kRec709)
        .Convert(expected.samples.data(), 32 * 24);
    EXPECT_EQ(GetPicture(*converted).samples, expected.samples);
}

TEST(ColorSpaceConverter, KeepsOneChannelOfCamerasWithoutFilter) {
    const CameraSettings settings{.filter = RawCamera::ColorFilter::None};
    const RawCamera::Mosaic mosaic = TakeRamps(32, 24, settings);
    const Picture picture = Develop(mosaic, settings, MakeParameters());
    EXPECT_EQ(picture.channels, 1u);
    EXPECT_NEAR(picture.Get(4, 5, 0), float(mosaic.samples[5 * 32 + 4]) / 4095, 1e-6);
}

TEST(CudaPlatform, WorksOnTheStreamOfItsQueue) {
    const auto card = Dravik::SoftwareDevice::Register({.vendor = Dravik::DeviceVendor::NVIDIA});
    {
        const Queue queue(Platform::Cuda::platformId());
        const auto metadata = DescribeFrame(32, 24);
        const auto factory = ArriRawDecoder::makeFactory();
        Expect(factory->setInputMetadata(metadata));
        std::atomic<bool> mayGoOn{false};
        const auto hold = [](void* gate) { static_cast<std::atomic<bool>*>(gate)->wait(false); };
        const auto& provider =
            static_cast<const Platform::ICudaCommandQueueProvider&>(*queue.provider);
        ASSERT_EQ(queue.provider->interfaceId(), Platform::ICudaCommandQueueProvider::kInterfaceId);
        ASSERT_EQ(cudaLaunchHostFunc(provider.stream(), hold, &mayGoOn), cudaSuccess);

        SharedPtr<IAsyncSample> output;
        Expect(MakeInstance(*factory, Platform::Cuda::platformId())
                   ->push(MakeSample(queue, TakeRamps(32, 24, {}), metadata), queue.provider,
                          queue.allocator, queue.allocator, output));
        ASSERT_TRUE(output->future());
        EXPECT_EQ(output->future()->isReady(), TaskStatus::Pending);
        EXPECT_EQ(output->memory()->platformId(), Platform::Cuda::platformId());
        mayGoOn = true;
        mayGoOn.notify_one();
        EXPECT_EQ(output->future()->wait(), TaskStatus::Complete);
        EXPECT_NEAR(GetPicture(*output).Get(16, 12, 0), GetRamp(16.5f / 32, 12.5f / 24, 0), 1e-3);
    }
    EXPECT_EQ(card->GetAllocatedMemory(), 0u);
    EXPECT_TRUE(Calls::AliveCounts().empty());
    card->Unregister();
    SharedPtr<Platform::IComputeDevice> device;
    EXPECT_FALSE(Platform::deviceManager().device(Platform::Cuda::platformId(), 0, device));
}

TEST(Metadata, KnowsItsTypes) {
    const auto element = MakeParameters();
    EXPECT_FALSE(element->setProperty("unknown", 1u));
    EXPECT_FALSE(element->setProperty(Parameters::exposureIndexOverride(), std::string("800")));
    EXPECT_FALSE(element->setProperty(Parameters::exposureIndexOverride(), uint64_t(1) << 32));
    Expect(element->setProperty(Parameters::exposureIndexOverride(), uint64_t(300)));
    const auto read = [&]<typename T>(T) {
        return Metadata::readProperty<T>(*element, Parameters::exposureIndexOverride());
    };
    EXPECT_EQ(read(uint32_t()), 300u);
    EXPECT_EQ(read(uint64_t()), 300u);
    EXPECT_EQ(read(uint8_t()), std::nullopt);

    const auto copy = element->clone();
    copy->element(ArriRawDecoder::Elements::outputScaling())
        ->setProperty(Parameters::targetWidth(), 5u);
    EXPECT_EQ(Metadata::readProperty<uint32_t>(
                  *element->element(ArriRawDecoder::Elements::outputScaling()),
                  Parameters::targetWidth()),
              0u);
    EXPECT_FALSE(Metadata::Reflect::metaDescriptor("unknown"));
    EXPECT_TRUE(Metadata::Reflect::metaDescriptor(element->name())
                    ->element(ArriRawDecoder::Elements::textureGen1Override())
                    ->hasProperty(Parameters::noiseReductionModeOverride()));
    const IMetaElement& constant = *element;
    EXPECT_FALSE(constant.element(ArriRawDecoder::Elements::textureGen1Override()));
    EXPECT_TRUE(constant.element(ArriRawDecoder::Elements::inputCrop()));
}

TEST(Rational, IsReducedAndRounded) {
    using Types::Rational;
    EXPECT_EQ(Rational(6, -4), Rational(-3, 2));
    EXPECT_EQ(Rational(4, 3) * Rational(1080, 1920), Rational(3, 4));
    EXPECT_EQ(Rational(1920, 1) / Rational(4, 3), Rational(1440, 1));
    EXPECT_EQ(Rational(5, 2).round(), 3);
    EXPECT_EQ(Rational(-5, 2).round(), -3);
    EXPECT_EQ((Rational(1, 1) / Rational(0, 1)).round(), 0);
}

} // namespace
