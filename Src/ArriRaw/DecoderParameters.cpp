/*
 * Builds the parameters for the SDK's ARRIRAW decoder from a frame's metadata and the chain's
 * settings, and gives both to a new decoder factory. The parameters come first, because the aspect
 * ratio depends on their input crop; the ratio goes into a copy of the metadata, and mirroring and
 * noise reduction are then set from that copy. Properties are checked against the SDK's
 * descriptors on the way. Failures take two paths: metadata or properties that don't fit throw a
 * Result, while a factory that refuses is traced and gives an empty pointer.
 */
#include "ArriRaw/DecoderParameters.h"

#include "ArriRaw/ArriRawUtils.h"
#include "ArriRaw/Constraints.h"
#include "Framework/Trace.h"

#include <limits>

namespace Wendrix::ArriRaw {

using namespace ArriImageSdk;
using Metadata::IMetaElement;
using Metadata::makePropertyValue;
using Metadata::readProperty;
namespace Elements = Transform::ArriRawDecoder::Elements;
namespace Names = Transform::ArriRawDecoder::Properties;
namespace Structural = Metadata::Structural;

namespace {

constexpr int kTraceLevel = 7;
constexpr char kTraceCategory[] = "ArriRawInitialize";

// Turns the SDK's returned error into an exception, so that a parameter that can't be set ends the
// configuration and isn't passed over.
void Set(IMetaElement& element, std::string_view name, const Metadata::PropertyValue& value) {
    if (const Result result = element.setProperty(name, value); !result)
        throw result;
}

// Converting a double outside the range of uint32_t is undefined, so the value is limited first:
// 5600.7 gives 5600, -5 gives 0 and 1e12 gives 4294967295. NaN fails the comparison and never
// reaches the conversion.
uint32_t LimitTemperature(double kelvin) {
    constexpr double kMost = std::numeric_limits<uint32_t>::max();
    return kelvin > 0 ? uint32_t(std::min(kelvin, kMost)) : 0; // 0 for NaN
}

SharedPtr<IMetaElement> MakeParameters(const IMetaElement& metadata, uint32_t width,
                                       uint32_t height, const ArriRawChainSettings& settings) {
    const auto parameters = Metadata::makeMetaElement(Elements::arriRawDecoderParameters());
    const ElementDescriptor& descriptor = GetDescriptor(Elements::arriRawDecoderParameters());
    // Called only for its exception: a descriptor without output scaling is reported by name
    // before the element is used.
    GetElementDescriptor(descriptor, Elements::outputScaling());
    IMetaElement& scaling = *parameters->element(Elements::outputScaling());
    Set(scaling, Names::targetWidth(), makePropertyValue(width));
    Set(scaling, Names::targetHeight(), makePropertyValue(height));
    // Without a colour filter there is no white to balance.
    if (ReadConstrained<std::string>(metadata, Structural::Properties::colorFilterArrayLayout()) !=
        Metadata::ColorFilterArrayLayout::none()) {
        // A layout that is absent from the metadata also gets here, since an empty optional
        // differs from every value. Only a recorded layout of none leaves out temperature and
        // tint.
        Set(*parameters, Names::colorTemperatureOverride(),
            makePropertyValue(LimitTemperature(settings.colorTemperature)));
        Set(*parameters, Names::tintOverride(), makePropertyValue(float(settings.tint)));
    }
    CheckProperty(descriptor, Names::exposureIndexOverride());
    Set(*parameters, Names::exposureIndexOverride(), makePropertyValue(settings.exposureIndex));
    return parameters;
}

// The metadata are shared and constant, so the new ratio is set on a clone and the caller's frame
// description stays as it was.
MetadataPointer WithAspectRatio(const MetadataPointer& metadata, const IMetaElement& parameters) {
    const IMetaElement& crop = GetElement(parameters, Elements::inputCrop());
    const auto read = [&](std::string_view name) {
        // A missing override becomes 0, for which ReadDisplayAspect falls back on the picture's
        // own displayed size.
        return readProperty<uint32_t>(crop, name).value_or(0);
    };
    const Types::Rational aspect = ArriRawUtils::ReadDisplayAspect(
        *metadata, read(Names::displayWidthOverride()), read(Names::displayHeightOverride()));
    const SharedPtr<IMetaElement> copy = metadata->clone();
    Set(*copy, Structural::Properties::aspectRatio(), makePropertyValue(aspect));
    return copy;
}

// The mode is a set of bits of which only mustBeMirrored counts here; an absent mode reads as 0
// and changes nothing.
void ApplyMirror(IMetaElement& parameters, std::string_view parameter,
                 const std::optional<uint8_t>& mode, const char* refusal) {
    if (!(mode.value_or(0) & Metadata::FlipFlopMode::mustBeMirrored()))
        return;
    // True only for a property that is there and holds false. An absent one compares unequal to
    // false, so it is set to true below, as is one that was true already.
    if (readProperty<bool>(parameters, parameter) == false)
        WENDRIX_TRACE(kTraceLevel, "ARRIRAW", refusal);
    else
        Set(parameters, parameter, makePropertyValue(true));
}

} // namespace

// The factory learns the metadata before the parameters, and is asked for its output
// configurations only after it has accepted both. Every refusal returns an empty pointer, so
// callers need a single test.
FactoryPointer ConfigureDecoderFactory(const MetadataPointer& metadata, uint32_t width,
                                       uint32_t height, const ArriRawChainSettings& settings) {
    const auto parameters = MakeParameters(*metadata, width, height, settings);
    const MetadataPointer picture = WithAspectRatio(metadata, *parameters);
    ApplyDeflip(*parameters, *picture);
    SetTextureAndNoiseReduction(*parameters, *picture);

    const FactoryPointer factory = Transform::ArriRawDecoder::makeFactory();
    if (!factory)
        return {};
    if (const Result answer = factory->setInputMetadata(picture); !answer) {
        WENDRIX_TRACE(kTraceLevel, kTraceCategory,
                      "Error in setting metadata in decoder factory: " << answer.msg());
        return {};
    }
    if (!factory->setParameters(parameters)) {
        WENDRIX_TRACE(kTraceLevel, kTraceCategory,
                      "Error in setting parameters in decoder factory");
        return {};
    }
    // Accepted settings can still leave no format to decode to, and such a factory would be of no
    // use to the chain.
    if (factory->outputConfigurationCount() == 0) {
        WENDRIX_TRACE(kTraceLevel, kTraceCategory,
                      "ARRIRAW SDK decoder didn't return any output capabilities.");
        return {};
    }
    return factory;
}

// The two directions are handled apart, so one may be refused while the other is applied. A
// picture with both marks ends up turned by half a circle.
void ApplyDeflip(IMetaElement& parameters, const IMetaElement& metadata) {
    ApplyMirror(parameters, Names::applyFlip(),
                readProperty<uint8_t>(metadata, Structural::Properties::flip()),
                "Failed to apply deflip as decoder parameters already have flipping explicitly "
                "disabled.");
    ApplyMirror(parameters, Names::applyFlop(),
                readProperty<uint8_t>(metadata, Structural::Properties::flop()),
                "Failed to apply deflip as decoder parameters already have flopping explicitly "
                "disabled.");
}

// The descriptor is asked before the element: metadata of a kind that can't have a texture at all
// throw, and those that merely have none return with the parameters unchanged.
void SetTextureAndNoiseReduction(IMetaElement& parameters, const IMetaElement& metadata) {
    GetElementDescriptor(GetDescriptor(metadata.name()), Structural::Elements::textureGen1());
    if (!metadata.element(Structural::Elements::textureGen1()))
        return;
    // The override must be known to the parameters' descriptor before it is set, so a mismatch
    // with the SDK shows up as a named constraint.
    const ElementDescriptor& texture =
        GetElementDescriptor(GetDescriptor(parameters.name()), Elements::textureGen1Override());
    CheckProperty(texture, Names::noiseReductionModeOverride());
    Set(*parameters.element(Elements::textureGen1Override()), Names::noiseReductionModeOverride(),
        makePropertyValue(Metadata::NoiseReductionMode::off()));
}

} // namespace Wendrix::ArriRaw
