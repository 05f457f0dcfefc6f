// The names of colour spaces in metadata, and what they are.
#pragma once

#include "ArriImageSDK/Metadata.h"

#include <RawCamera/CameraColor.h>

#include <span>

namespace ArriImageSdk {

struct NamedColorSpace {
    std::string_view primaries, whitePoint, transferCurve;
    RawCamera::ColorSpace space;
};

// The first one is the camera's own.
std::span<const NamedColorSpace> ListColorSpaces();

// Null for names that aren't in the list.
const NamedColorSpace* FindColorSpace(const Metadata::IMetaElement& colorSpace);

void DescribeColorSpace(const NamedColorSpace& named, Metadata::IMetaElement& colorSpace);

} // namespace ArriImageSdk
