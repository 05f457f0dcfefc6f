// What is known of a picture, and what a transform is told: elements with properties, and with
// elements of their own. Descriptors say which ones there can be.
#pragma once

#include "ArriImageSDK/Types.h"

#include <cmath>
#include <limits>
#include <optional>
#include <variant>

namespace ArriImageSdk::Metadata {

using PropertyValue = std::variant<bool, uint32_t, uint64_t, float, Types::Rational, std::string>;

inline PropertyValue makePropertyValue(bool value) {
    return value;
}
inline PropertyValue makePropertyValue(uint32_t value) {
    return value;
}
inline PropertyValue makePropertyValue(uint64_t value) {
    return value;
}
inline PropertyValue makePropertyValue(float value) {
    return value;
}
inline PropertyValue makePropertyValue(const Types::Rational& value) {
    return value;
}
inline PropertyValue makePropertyValue(std::string_view text) {
    return std::string(text);
}
inline PropertyValue makePropertyValue(const char* text) {
    return std::string(text);
}

// The value under this type. Whole numbers of one width are readable under another, uint8_t
// included, when they fit.
template<typename T>
std::optional<T> readValue(const PropertyValue& value) {
    if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
        uint64_t number = 0;
        if (const auto* narrow = std::get_if<uint32_t>(&value))
            number = *narrow;
        else if (const auto* wide = std::get_if<uint64_t>(&value))
            number = *wide;
        else
            return std::nullopt;
        return number <= std::numeric_limits<T>::max() ? std::optional(T(number)) : std::nullopt;
    } else {
        const T* held = std::get_if<T>(&value);
        return held ? std::optional(*held) : std::nullopt;
    }
}

class IMetaElement : public IInterfaceObject {
public:
    virtual const std::string& name() const = 0;
    virtual SharedPtr<IMetaElement> clone() const = 0;                      // with everything in it
    virtual const PropertyValue* property(std::string_view name) const = 0; // null when not there
    // Refuses names that the descriptor doesn't have, and values that aren't readable under its
    // type.
    virtual Result setProperty(std::string_view name, const PropertyValue& value) = 0;
    virtual const IMetaElement* element(std::string_view name) const = 0; // null when not there
    // Adds one that isn't there; null when the descriptor doesn't have it.
    virtual IMetaElement* element(std::string_view name) = 0;
};

template<typename T>
std::optional<T> readProperty(const IMetaElement& element, std::string_view name) {
    const PropertyValue* value = element.property(name);
    return value ? readValue<T>(*value) : std::nullopt;
}

// With the defaults of its descriptor; empty for unknown names.
ARRI_IMAGE_API SharedPtr<IMetaElement> makeMetaElement(std::string_view name);

namespace Reflect {

class IMetaDescriptor {
public:
    virtual const IMetaDescriptor* element(std::string_view name) const = 0; // null when absent
    virtual bool hasProperty(std::string_view name) const = 0;

protected:
    ~IMetaDescriptor() = default;
};

ARRI_IMAGE_API const IMetaDescriptor* metaDescriptor(std::string_view elementName); // or null

} // namespace Reflect

#define ARRI_IMAGE_NAME(name)                                                                      \
    inline constexpr std::string_view name() {                                                     \
        return #name;                                                                              \
    }
#define ARRI_IMAGE_TEXT(name, text)                                                                \
    inline constexpr std::string_view name() {                                                     \
        return text;                                                                               \
    }

namespace Structural {

namespace Elements {
ARRI_IMAGE_NAME(arriRawPictureTrackDescriptor) // a recorded frame
ARRI_IMAGE_NAME(pictureDescriptor)             // a developed one
ARRI_IMAGE_NAME(colorSpace)
ARRI_IMAGE_NAME(textureGen1) // of cameras that add grain
} // namespace Elements

namespace Properties {
ARRI_IMAGE_NAME(pictureEssenceCoding)
ARRI_IMAGE_NAME(bitPackingType)
ARRI_IMAGE_NAME(width)
ARRI_IMAGE_NAME(height)
ARRI_IMAGE_NAME(pitch) // bytes from a row to the next
ARRI_IMAGE_NAME(displayWidth)
ARRI_IMAGE_NAME(displayHeight)
ARRI_IMAGE_NAME(aspectRatio) // not always there
ARRI_IMAGE_NAME(colorFilterArrayLayout)
ARRI_IMAGE_NAME(flip)
ARRI_IMAGE_NAME(flop)
ARRI_IMAGE_NAME(exposureIndex)
ARRI_IMAGE_NAME(colorTemperature) // kelvin
ARRI_IMAGE_NAME(tint)             // positive is greener
ARRI_IMAGE_NAME(colorPrimaries)
ARRI_IMAGE_NAME(whitePoint)
ARRI_IMAGE_NAME(transferCurve)
} // namespace Properties

} // namespace Structural

namespace BitPackingType {
ARRI_IMAGE_TEXT(unpacked_LSB_16bit, "unpacked LSB 16bit")
}

namespace PictureEssenceCoding {
ARRI_IMAGE_TEXT(arriraw_uncompressed_12bit, "ARRIRAW Uncompressed Picture Coding 12bit")
ARRI_IMAGE_TEXT(arriraw_uncompressed_12bit_reverse,
                "ARRIRAW Uncompressed Picture Coding 12bit Reverse")
ARRI_IMAGE_TEXT(arriraw_uncompressed_13bit, "ARRIRAW Uncompressed Picture Coding 13bit")
} // namespace PictureEssenceCoding

namespace ColorFilterArrayLayout {
ARRI_IMAGE_TEXT(none, "none")
ARRI_IMAGE_TEXT(rggb, "RGGB")
} // namespace ColorFilterArrayLayout

namespace NoiseReductionMode {
ARRI_IMAGE_TEXT(off, "off")
}

// Bits of flip and flop.
namespace FlipFlopMode {
constexpr uint8_t isMirrored() {
    return 1;
} // as the sensor saw it
constexpr uint8_t mustBeMirrored() {
    return 2;
}
} // namespace FlipFlopMode

} // namespace ArriImageSdk::Metadata
