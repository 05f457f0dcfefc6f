#include "ArriImageSDK/Metadata.h"

#include "ArriImageSDK/Transform.h"
#include "Object.h"

#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <map>
#include <memory>
#include <vector>

namespace ArriImageSdk::Metadata {

namespace {

// A value without a default isn't there until it is set; the default tells its type.
struct PropertyDescriptor {
    std::string_view name;
    PropertyValue value;
    bool isThere = true;
};

class Descriptor final : public Reflect::IMetaDescriptor {
public:
    struct Child {
        const Descriptor* descriptor;
        bool isThere;
    };

    Descriptor(std::string_view elementName, std::vector<PropertyDescriptor> propertyList,
               std::vector<Child> childList = {})
        : name(elementName), properties(std::move(propertyList)), children(std::move(childList)) {}

    const IMetaDescriptor* element(std::string_view child) const override {
        return FindChild(child);
    }
    bool hasProperty(std::string_view property) const override { return FindProperty(property); }

    const Descriptor* FindChild(std::string_view child) const {
        for (const Child& each : children)
            if (each.descriptor->name == child)
                return each.descriptor;
        return nullptr;
    }
    const PropertyDescriptor* FindProperty(std::string_view property) const {
        const auto found = std::ranges::find(properties, property, &PropertyDescriptor::name);
        return found == properties.end() ? nullptr : &*found;
    }

    const std::string_view name;
    const std::vector<PropertyDescriptor> properties;
    const std::vector<Child> children;
};

namespace Parameters = Transform::ArriRawDecoder::Properties;

struct Descriptors {
    const Descriptor colorSpace{Structural::Elements::colorSpace(),
                                {
                                    {Structural::Properties::colorPrimaries(), std::string()},
                                    {Structural::Properties::whitePoint(), std::string()},
                                    {Structural::Properties::transferCurve(), std::string()},
                                }};
    const Descriptor textureGen1{Structural::Elements::textureGen1(), {}};
    const Descriptor arriRawPictureTrack{
        Structural::Elements::arriRawPictureTrackDescriptor(),
        {
            {Structural::Properties::pictureEssenceCoding(), std::string()},
            {Structural::Properties::bitPackingType(), std::string()},
            {Structural::Properties::width(), uint32_t()},
            {Structural::Properties::height(), uint32_t()},
            {Structural::Properties::pitch(), uint32_t(), false},
            {Structural::Properties::displayWidth(), uint32_t()},
            {Structural::Properties::displayHeight(), uint32_t()},
            {Structural::Properties::aspectRatio(), Types::Rational(), false},
            {Structural::Properties::colorFilterArrayLayout(),
             std::string(ColorFilterArrayLayout::rggb())},
            {Structural::Properties::flip(), uint32_t(), false},
            {Structural::Properties::flop(), uint32_t(), false},
            {Structural::Properties::exposureIndex(), uint32_t(800)},
            {Structural::Properties::colorTemperature(), uint32_t(5600)},
            {Structural::Properties::tint(), 0.f},
        },
        {{&colorSpace, true}, {&textureGen1, false}}};
    const Descriptor picture{Structural::Elements::pictureDescriptor(),
                             {
                                 {Structural::Properties::width(), uint32_t()},
                                 {Structural::Properties::height(), uint32_t()},
                                 {Structural::Properties::pitch(), uint32_t()},
                                 {Structural::Properties::colorFilterArrayLayout(), std::string()},
                             },
                             {{&colorSpace, true}}};

    const Descriptor outputScaling{Transform::ArriRawDecoder::Elements::outputScaling(),
                                   {
                                       {Parameters::targetWidth(), uint32_t()},
                                       {Parameters::targetHeight(), uint32_t()},
                                   }};
    const Descriptor inputCrop{Transform::ArriRawDecoder::Elements::inputCrop(),
                               {
                                   {Parameters::displayWidthOverride(), uint32_t()},
                                   {Parameters::displayHeightOverride(), uint32_t()},
                               }};
    const Descriptor textureGen1Override{
        Transform::ArriRawDecoder::Elements::textureGen1Override(),
        {{Parameters::noiseReductionModeOverride(), std::string()}}};
    const Descriptor arriRawDecoderParameters{
        Transform::ArriRawDecoder::Elements::arriRawDecoderParameters(),
        {
            {Parameters::colorTemperatureOverride(), uint32_t(), false},
            {Parameters::tintOverride(), 0.f, false},
            {Parameters::exposureIndexOverride(), uint32_t(), false},
            {Parameters::applyFlip(), false, false},
            {Parameters::applyFlop(), false, false},
        },
        {{&outputScaling, true}, {&inputCrop, true}, {&textureGen1Override, false}}};
};

const Descriptor* FindDescriptor(std::string_view name) {
    static quoncore::NeverDestroyed<const Descriptors> all;
    for (const Descriptor* descriptor :
         {&all->colorSpace, &all->textureGen1, &all->arriRawPictureTrack, &all->picture,
          &all->arriRawDecoderParameters})
        if (descriptor->name == name)
            return descriptor;
    return nullptr;
}

// The value under the type of the descriptor's.
std::optional<PropertyValue> Adapt(const PropertyValue& value, const PropertyValue& type) {
    return std::visit(
        [&](const auto& held) -> std::optional<PropertyValue> {
            const auto adapted = readValue<std::decay_t<decltype(held)>>(value);
            return adapted ? std::optional<PropertyValue>(*adapted) : std::nullopt;
        },
        type);
}

class MetaElement final : public Object<IMetaElement> {
public:
    explicit MetaElement(const Descriptor& descriptor)
        : Object("ARRI metadata"), mDescriptor(descriptor), mName(descriptor.name) {
        for (const PropertyDescriptor& property : descriptor.properties)
            if (property.isThere)
                mProperties.emplace(property.name, property.value);
        for (const Descriptor::Child& child : descriptor.children)
            if (child.isThere)
                mElements.emplace(child.descriptor->name,
                                  makeShared<MetaElement>(*child.descriptor));
    }
    MetaElement(const MetaElement& other)
        : Object("ARRI metadata"), mDescriptor(other.mDescriptor), mName(other.mName),
          mProperties(other.mProperties) {
        for (const auto& [name, child] : other.mElements)
            mElements.emplace(name, makeShared<MetaElement>(*child));
    }

    const std::string& name() const override { return mName; }
    SharedPtr<IMetaElement> clone() const override { return makeShared<MetaElement>(*this); }

    const PropertyValue* property(std::string_view name) const override {
        const auto found = mProperties.find(name);
        return found == mProperties.end() ? nullptr : &found->second;
    }
    Result setProperty(std::string_view name, const PropertyValue& value) override {
        ARRI_IMAGE_ENTER("IMetaElement.setProperty");
        const PropertyDescriptor* descriptor = mDescriptor.FindProperty(name);
        const auto adapted = descriptor ? Adapt(value, descriptor->value) : std::nullopt;
        if (!adapted)
            return {ErrorCode::InvalidArgument,
                    "Element '" + mName + "' can't hold this '" + std::string(name) + "'"};
        mProperties.insert_or_assign(descriptor->name, *adapted);
        return Result::success();
    }

    const IMetaElement* element(std::string_view name) const override {
        const auto found = mElements.find(name);
        return found == mElements.end() ? nullptr : found->second.get();
    }
    IMetaElement* element(std::string_view name) override {
        const Descriptor* descriptor = mDescriptor.FindChild(name);
        if (!descriptor)
            return nullptr;
        SharedPtr<MetaElement>& child = mElements[descriptor->name];
        if (!child)
            child = makeShared<MetaElement>(*descriptor);
        return child.get();
    }

private:
    const Descriptor& mDescriptor;
    const std::string mName;
    std::map<std::string_view, PropertyValue> mProperties; // names are the descriptor's
    std::map<std::string_view, SharedPtr<MetaElement>> mElements;
};

} // namespace

SharedPtr<IMetaElement> makeMetaElement(std::string_view name) {
    const Descriptor* descriptor = FindDescriptor(name);
    if (!descriptor)
        return {};
    return makeShared<MetaElement>(*descriptor);
}

const Reflect::IMetaDescriptor* Reflect::metaDescriptor(std::string_view elementName) {
    return FindDescriptor(elementName);
}

} // namespace ArriImageSdk::Metadata
