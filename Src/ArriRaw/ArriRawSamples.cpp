/*
 * Makes ArriRaw streams from pictures, uncompressed or HDE-coded, and registers both as kinds.
 * RecordFilm exposes every picture to a simulated sensor, passes the mosaic to the kind's writer
 * and attaches the settings from DescribeFrames. MakeResident takes an uncompressed frame further:
 * it builds decode parameters with a decoder and a Rec. 709 converter, and hands them to a GPU
 * frame. SDK results that go through Check become exceptions on failure.
 */
#include "Wendrix/ArriRaw.h"

#include <ArriImageSDK/Camera.h>
#include <HDEDecoder/Encoder.h>
#include <quoncore/neverdestroyed.h>
#include <Samples/Kind.h>
#include <Tarvel/HardwareResident.h>
#include <Wendrix/GPURenderers.h>

#include <cstring>
#include <map>
#include <mutex>
#include <stdexcept>

namespace {

using namespace Samples;
using ArriImageSdk::CameraSettings;

const CameraSettings kUncompressed;
const CameraSettings kHde{.coding = "ARRIRAW HDE Compressed Picture Coding 13bit", .bits = 13};

// Settings are bytes with pointers in them, so what they point to stays.
std::vector<uint8_t> DescribeFrames(int width, int height, const CameraSettings& camera) {
    using Key = std::tuple<int, int, std::string_view>;
    static std::mutex mutex;
    // Entries are never erased or destroyed, so the metadata that the returned bytes point to
    // stays. The key only views the text of the coding, which therefore has to outlive the map.
    static quoncore::NeverDestroyed<std::map<Key, Wendrix::ArriRawFrameDescription>> kept;
    // Covers the filling in too, so no other thread can copy a half-filled description.
    const std::scoped_lock lock(mutex);
    // Exposure index and colour temperature aren't in the key, so cameras that differ in them need
    // different codings as well.
    const auto [entry, isNew] = kept->try_emplace({width, height, camera.coding});
    Wendrix::ArriRawFrameDescription& description = entry->second;
    if (isNew) {
        description.metadata = ArriImageSdk::DescribeFrame(width, height, camera);
        description.settings.exposureIndex = camera.exposureIndex;
        description.settings.colorTemperature = camera.colorTemperature;
        description.isValid = 1;
    }
    std::vector<uint8_t> bytes(sizeof(description));
    // The copied bytes own nothing; the entry in the map is what keeps the metadata.
    std::memcpy(bytes.data(), static_cast<const void*>(&description), bytes.size());
    return bytes;
}

RawCamera::Mosaic Expose(const Picture& picture, const CameraSettings& camera) {
    return ArriImageSdk::ExposeSensor(ReadRGB(picture).data(), picture.Width(), picture.Height(),
                                      camera);
}

template<typename Write>
Stream RecordFilm(const std::vector<Picture>& film, const CameraSettings& camera,
                  const Write& write) {
    // The film can't be empty, and its pictures need one size: the first one sets it for the
    // stream and for the single description of all frames.
    Stream stream{film.front().Width(), film.front().Height()};
    for (const Picture& picture : film)
        stream.frames.push_back(write(Expose(picture, camera)));
    stream.perFrameSettings = DescribeFrames(stream.width, stream.height, camera);
    return stream;
}

using namespace ArriImageSdk;
using FactoryPointer = SharedPtr<Transform::ITransformFactory>;
using MetadataPointer = SharedPtr<const Metadata::IMetaElement>;

// Lets SDK calls follow each other without a branch after each: a failure leaves the calling
// function with the SDK's message.
void Check(const Result& result) {
    if (!result)
        throw std::runtime_error(result.msg());
}

FactoryPointer MakeConverterToRec709(const MetadataPointer& picture) {
    namespace Structural = Metadata::Structural;
    const FactoryPointer factory = Transform::ColorSpaceConverter::makeFactory();
    Check(factory->setInputMetadata(picture));
    for (size_t i = 0; i < factory->outputConfigurationCount(); ++i) {
        MetadataPointer output;
        Check(factory->outputMetadata(i, output));
        const auto space = output->element(Structural::Elements::colorSpace())->clone();
        if (Metadata::readProperty<std::string>(*space, Structural::Properties::colorPrimaries()) ==
            "Rec.709") {
            // AddTransform asks for configuration 0 afterwards, whatever i was, so the choice is
            // passed on through the parameters.
            Check(factory->setParameters(space));
            return factory;
        }
    }
    throw std::runtime_error("the SDK doesn't know Rec. 709");
}

// Takes the output of the transform before, and answers what comes out of this one.
MetadataPointer AddTransform(Wendrix::ArriRawDecodeParams& params, const FactoryPointer& factory,
                             const Types::UUID& input, const Types::UUID& platform) {
    MetadataPointer output;
    SharedPtr<Transform::ITransformAbstraction> abstraction;
    Check(factory->outputMetadata(0, output));
    Check(factory->makeAbstraction(output, abstraction));
    // The instance goes into a new last slot, so transforms run in the order in which they are
    // added.
    Check(abstraction->makeInstance(input, platform, platform, 0,
                                    params.transformInstances.emplace_back()));
    return output;
}

Tarvel::VideoFrameRef MakeResident(const Stream& stream, const Frame& frame) {
    constexpr uint32_t kDeviceMemory = 0xC0000000;
    const Types::UUID &cpu = Platform::Cpu::platformId(), &gpu = Platform::Cuda::platformId();
    const auto params = std::make_shared<Wendrix::ArriRawDecodeParams>();
    SharedPtr<Platform::IComputeDevice> processors;
    Check(Platform::deviceManager().device(cpu, 0, processors));
    Check(Platform::deviceManager().device(gpu, 0, params->computeDevice));
    Check(processors->allocator(kDeviceMemory, params->hostAllocator));
    Check(params->computeDevice->allocator(kDeviceMemory, params->platformAllocator));

    // Has to describe the camera that recorded the frame; of the kinds below, only the one
    // recorded with kUncompressed offers MakeResident.
    const MetadataPointer metadata = DescribeFrame(stream.width, stream.height, kUncompressed);
    SharedPtr<Platform::IMemoryBlock> block;
    Check(params->hostAllocator->allocate(frame.size(), block));
    std::memcpy(block->data(), frame.data(), frame.size());
    Check(Transform::makeSample(0, {}, metadata, block, params->inputSample));
    params->compressedSample = ToMemory(frame);

    const FactoryPointer decoder = Transform::ArriRawDecoder::makeFactory();
    Check(decoder->setInputMetadata(metadata));
    // The decoder comes first because the converter needs the description of its output. It takes
    // the frame from the CPU and leaves the picture on the GPU, where the converter stays.
    const MetadataPointer picture = AddTransform(*params, decoder, cpu, gpu);
    AddTransform(*params, MakeConverterToRec709(picture), gpu, gpu);

    Tarvel::VideoFrameRef resident;
    if (Wendrix::CreateArriRawVideoFrame(resident, quonmediatypes::kPixelFormat_GPU32f,
                                         uint32_t(stream.width), uint32_t(stream.height), {}, {},
                                         Wendrix::kRenderer_CUDA) < 0)
        throw std::runtime_error("no resident frame");
    // Handed over last, when the input sample and both transforms are in place.
    quoncore::classref::Query<Tarvel::IHardwareResidentVideoFrame>(resident)->SetDecodeParams(
        params);
    return resident;
}

const KindRegistrar gKinds{
    {.name = "ARRI RAW",
     .type = Wendrix::CodecType::ArriRaw,
     .make =
         [](const std::vector<Picture>& film) {
             return RecordFilm(film, kUncompressed, ArriImageSdk::WriteFrame);
         },
     .leastWidth = 4,
     .leastHeight = 4,
     .writer = kSimulatedCamera,
     .makeResident = MakeResident},
    {.name = "ARRI RAW, HDE",
     .type = Wendrix::CodecType::ArriRaw,
     .make =
         [](const std::vector<Picture>& film) {
             return RecordFilm(film, kHde, [](const RawCamera::Mosaic& mosaic) {
                 // The mode has to agree with the 13 bits of kHde, from which RecordFilm describes
                 // these frames.
                 return HDEDecoder::EncodeFrame(mosaic, codex_hde_native_13bit);
             });
         },
     .leastWidth = 4,
     .leastHeight = 4,
     .writer = kSimulatedCamera}};

} // namespace
