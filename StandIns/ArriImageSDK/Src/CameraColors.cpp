/*
 * Keeps the one table that links three metadata names to a colour space, and goes through it both
 * ways: DescribeColorSpace writes an entry's names, and FindColorSpace finds the entry by them.
 */
#include "CameraColors.h"

namespace ArriImageSdk {

namespace Properties = Metadata::Structural::Properties;

std::span<const NamedColorSpace> ListColorSpaces() {
    using namespace RawCamera;
    // The order matters: callers take the first entry for the camera's own space. Static storage
    // lets them keep pointers to entries and compare addresses.
    static constexpr NamedColorSpace kSpaces[] = {
        {"ARRI Wide Gamut", "D65", "LogC", kArriLogC},
        {"Rec.2020", "D65", "PQ", {Gamut::Rec2020, Curve::PQ}},
        {"Rec.709", "D65", "Rec.709", kRec709},
    };
    return kSpaces;
}

// All three names must match one entry. A missing property reads as an empty string, which no
// entry has, so it leads to null.
const NamedColorSpace* FindColorSpace(const Metadata::IMetaElement& colorSpace) {
    const auto read = [&](std::string_view name) {
        return Metadata::readProperty<std::string>(colorSpace, name).value_or("");
    };
    for (const NamedColorSpace& named : ListColorSpaces())
        if (read(Properties::colorPrimaries()) == named.primaries &&
            read(Properties::whitePoint()) == named.whitePoint &&
            read(Properties::transferCurve()) == named.transferCurve)
            return &named;
    return nullptr;
}

void DescribeColorSpace(const NamedColorSpace& named, Metadata::IMetaElement& colorSpace) {
    colorSpace.setProperty(Properties::colorPrimaries(),
                           Metadata::makePropertyValue(named.primaries));
    colorSpace.setProperty(Properties::whitePoint(), Metadata::makePropertyValue(named.whitePoint));
    colorSpace.setProperty(Properties::transferCurve(),
                           Metadata::makePropertyValue(named.transferCurve));
}

} // namespace ArriImageSdk
