/*
 * Builds the chain of SDK transforms that turns an ARRIRAW frame into a picture, and keeps the
 * last one for reuse. MakeStages first links the factories: an HDE decoder if the frame is
 * compressed, the ARRIRAW decoder, and a color converter unless the decoder's color space is kept.
 * Each factory is configured with the metadata that the one before it puts out. MakeInstances then
 * gives each stage its platforms and makes the instances. SetupProcessingChain runs both under a
 * lock, and does so again when the values gathered by GetOrigin change. An empty chain stands for
 * failure.
 */
#include "ArriRaw/ProcessingChain.h"

#include "ArriRaw/Constraints.h"
#include "ArriRaw/HdeDecoderFactory.h"
#include "Framework/Trace.h"

#include <mutex>

namespace Wendrix::ArriRaw {

using namespace ArriImageSdk;
using Metadata::IMetaElement;
using Metadata::readProperty;
using Types::UUID;
namespace Elements = Metadata::Structural::Elements;
namespace Properties = Metadata::Structural::Properties;

namespace {

constexpr int kTraceLevel = 7;
constexpr char kTraceCategory[] = "ArriRawInitialize";

void Trace(const char* text) {
    Framework::TraceIn(kTraceCategory, kTraceLevel, text);
}

// One step of the chain before it knows where it will run.
struct Stage {
    FactoryPointer factory;
    // What the factory puts out in configuration 0. It describes the input of the next stage and
    // is also passed to makeAbstraction.
    MetadataPointer output;
};
using Stages = std::vector<Stage>;

// Adds the factory and goes on with what it answers.
bool AddStage(Stages& stages, const FactoryPointer& factory, MetadataPointer& metadata) {
    MetadataPointer output;
    // The output pointer is tested as well, because a factory can report success and leave it
    // null. On failure neither the stages nor the metadata change.
    if (!factory || !factory->outputMetadata(0, output) || !output)
        return false;
    stages.push_back({factory, output});
    metadata = output;
    return true;
}

struct ColorSpaceNames {
    std::string primaries, whitePoint, transferCurve;
};

// Of the converter's output with these primaries.
std::optional<ColorSpaceNames> FindColorSpace(const Transform::ITransformFactory& converter,
                                              std::string_view primaries) {
    // The first configuration with exactly these primaries wins, and a refused one ends the
    // search.
    for (size_t i = 0; i < converter.outputConfigurationCount(); ++i) {
        MetadataPointer output;
        if (!converter.outputMetadata(i, output))
            return std::nullopt;
        GetElementDescriptor(GetDescriptor(output->name()), Elements::colorSpace());
        const IMetaElement& space = GetElement(*output, Elements::colorSpace());
        const auto read = [&](std::string_view name) {
            return readProperty<std::string>(space, name).value_or("");
        };
        if (read(Properties::colorPrimaries()) == primaries)
            return ColorSpaceNames{read(Properties::colorPrimaries()),
                                   read(Properties::whitePoint()),
                                   read(Properties::transferCurve())};
    }
    return std::nullopt;
}

// Empty after a trace.
FactoryPointer MakeColorConverter(const MetadataPointer& input) {
    constexpr std::string_view kTarget = "Rec.709";
    Trace("Color transform factory creation.");
    // The order matters: the input metadata is set before the converter is asked for its
    // configurations, and the parameters are chosen from those.
    const FactoryPointer converter = Transform::ColorSpaceConverter::makeFactory();
    if (!converter) {
        Trace("Failed to create ColorSpaceConverter transform factory.");
        return {};
    }
    if (!converter->setInputMetadata(input)) {
        Trace("Failed to set metadata in ColorSpaceConverter transform factory.");
        return {};
    }
    // The white point and transfer curve come from the converter's own list, so the three names
    // belong to a combination that it offers.
    const auto names = FindColorSpace(*converter, kTarget);
    if (!names) {
        Trace("ColorSpaceConverter doesn't know Rec.709.");
        return {};
    }
    const auto space = Metadata::makeMetaElement(Elements::colorSpace());
    // Stops at the first refusal; the null test in front keeps the calls off a missing element.
    const bool isSet = space &&
                       space->setProperty(Properties::colorPrimaries(),
                                          Metadata::makePropertyValue(names->primaries)) &&
                       space->setProperty(Properties::whitePoint(),
                                          Metadata::makePropertyValue(names->whitePoint)) &&
                       space->setProperty(Properties::transferCurve(),
                                          Metadata::makePropertyValue(names->transferCurve));
    if (!isSet || !converter->setParameters(space)) {
        Trace("Failed to set parameters ColorSpaceConverter transform factory.");
        return {};
    }
    return converter;
}

// The metadata is a copy of the pointer that AddStage moves on from stage to stage, so the order
// of the blocks below is the order of the chain. A failure gives no stages at all rather than a
// shortened chain.
Stages MakeStages(MetadataPointer metadata, const ArriRawChainSettings& settings, uint32_t width,
                  uint32_t height) {
    Stages stages;
    // Comes first because the ARRIRAW decoder is then configured from the unpacked, uncompressed
    // description, not from the HDE one.
    if (HdeDecoder::IsHdeCoded(*metadata)) {
        const FactoryPointer factory = HdeDecoder::MakeFactory(metadata);
        if (!factory) {
            Trace("ArriRawHdeDecoder creation failed");
            return {};
        }
        if (!AddStage(stages, factory, metadata)) {
            Trace("HdeDecoder did not return any output capabilities");
            return {};
        }
    }
    const FactoryPointer decoder = ConfigureDecoderFactory(metadata, width, height, settings);
    if (!decoder) {
        Trace("ArriRawDecoder creation failed");
        return {};
    }
    if (!AddStage(stages, decoder, metadata)) {
        Trace("ArriRawDecoder did not return any output capabilities");
        return {};
    }
    // The decoder's output is the end of the chain here; the converter below would take it to
    // Rec.709.
    if (settings.keepDecoderColorSpace != 0)
        return stages;
    const FactoryPointer converter = MakeColorConverter(metadata);
    if (!converter)
        return {};
    if (!AddStage(stages, converter, metadata)) {
        Trace("ColorSpaceConverter did not return any output capabilities");
        return {};
    }
    return stages;
}

// Leaves a trace and no more: a missing transfer doesn't stop the chain, and makeInstance has the
// last word. Equal platforms need no transfer and aren't asked about.
void CheckTransfer(const Transform::ITransformAbstraction& abstraction, const UUID& from,
                   const UUID& to, const char* directions) {
    constexpr char kCategory[] = "Wendrix";
    if (from != to && !abstraction.supportsTransfer(from, to))
        Framework::TraceIn(kCategory, kTraceLevel,
                           "Transform does not support transferring memory from ", directions);
}

// Compressed frames begin in the processors' memory. Their decoder may have to stay there, then the
// next transform gets them from it.
Chain MakeInstances(const Stages& stages, const UUID& platform, bool isHde) {
    const UUID& cpu = Platform::Cpu::platformId();
    const bool hasGPUDecoder =
        platform == Platform::Metal::platformId() || platform == Platform::Cuda::platformId();
    // isHde is tested here too, since the debug switch makes UseCpuHdeDecoding true for
    // uncompressed frames as well, and then stage 0 would be the wrong one to keep on the
    // processors.
    const bool usesCpuHde = isHde && HdeDecoder::UseCpuHdeDecoding(isHde, hasGPUDecoder);
    Chain chain;
    for (size_t i = 0; i < stages.size(); ++i) {
        const bool staysOnCpu = usesCpuHde && i == 0;
        // On Cuda with HDE kept on the processors, stage 0 goes from cpu to cpu, stage 1 from cpu
        // to Cuda and stage 2 from Cuda to Cuda. With HDE on the device, stage 0 goes from cpu to
        // Cuda and the others stay on Cuda.
        const UUID& input = i == 0 || (usesCpuHde && i == 1) ? cpu : platform;
        const UUID& output = staysOnCpu ? cpu : platform;
        SharedPtr<Transform::ITransformAbstraction> abstraction;
        SharedPtr<Transform::ITransformInstance> instance;
        if (!stages[i].factory->makeAbstraction(stages[i].output, abstraction) || !abstraction) {
            Trace("A transform can't be prepared");
            return {};
        }
        CheckTransfer(*abstraction, input, platform, "Cpu to GPU");
        CheckTransfer(*abstraction, platform, output, "GPU to CPU");
        // Each stage runs where its output lies, so the output platform is passed for processing
        // too. The instance is tested because success alone doesn't promise one.
        if (!abstraction->makeInstance(input, output, output, 0, instance) || !instance) {
            Trace("A transform can't run there");
            return {};
        }
        chain.push_back(instance);
    }
    return chain;
}

} // namespace

// Collects what a chain was built for, to compare with the next request. A property that should
// cause a new chain must be in the list below; a change in an unlisted one keeps the old chain in
// use.
ArriRawInitialize::Origin ArriRawInitialize::GetOrigin(const IMetaElement& metadata,
                                                       const ArriRawChainSettings& settings,
                                                       uint32_t width, uint32_t height,
                                                       const UUID& platform) {
    // For textureGen1 it counts whether the element is there, not what it contains.
    Origin origin{{settings.keepDecoderColorSpace, settings.exposureIndex, settings.tint,
                   settings.colorTemperature},
                  {width, height, platform},
                  {},
                  metadata.element(Elements::textureGen1()) != nullptr};
    for (const std::string_view name :
         {Properties::pictureEssenceCoding(), Properties::bitPackingType(), Properties::width(),
          Properties::height(), Properties::displayWidth(), Properties::displayHeight(),
          Properties::aspectRatio(), Properties::colorFilterArrayLayout(), Properties::flip(),
          Properties::flop(), Properties::exposureIndex(), Properties::colorTemperature(),
          Properties::tint()}) {
        const Metadata::PropertyValue* value = metadata.property(name);
        // An absent property is kept as nullopt, so the list keeps its length and absence differs
        // from a value that was set.
        origin.recording.push_back(value ? std::optional(*value) : std::nullopt);
    }
    return origin;
}

// Repeated calls for like frames get the same instances back. Missing metadata gives an empty
// chain and leaves the kept one alone.
Chain ArriRawInitialize::SetupProcessingChain(const MetadataPointer& metadata,
                                              const ArriRawChainSettings& settings, uint32_t width,
                                              uint32_t height, const UUID& platform) {
    mMutex.Lock("ArriRawInitialize::SetupProcessingChain",
                quoncore::threads::RecursiveMutex::kDefaultTimeout);
    const std::lock_guard lock(mMutex, std::adopt_lock);
    if (!metadata)
        return {};
    Origin origin = GetOrigin(*metadata, settings, width, height, platform);
    if (mOrigin == origin)
        return mChain;
    // The old chain is given up before the new one is built. If building fails, nothing is kept,
    // and the next call tries again even with the same origin.
    mOrigin.reset();
    mChain.clear();
    // No stages give no instances, so a failure in MakeStages also ends up as an empty chain here.
    const Chain chain = MakeInstances(MakeStages(metadata, settings, width, height), platform,
                                      HdeDecoder::IsHdeCoded(*metadata));
    if (!chain.empty()) {
        // The origin and its chain are stored together and after success, so a match above can't
        // return an empty chain.
        mOrigin = std::move(origin);
        mChain = chain;
    }
    return chain;
}

} // namespace Wendrix::ArriRaw
