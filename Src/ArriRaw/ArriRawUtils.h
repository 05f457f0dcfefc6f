// Between the host's names and layouts and the SDK's.
#pragma once

#include "Framework/PixelRows.h"

#include <ArriImageSDK/Metadata.h>
#include <quoncore/guid.h>

#include <cstdint>

namespace Wendrix::ArriRawUtils {

// Where the SDK works for a renderer; the processors for those that it doesn't know.
const ArriImageSdk::Types::UUID& PlatformIdFromGpuGuid(const quoncore::utility::Guid& renderer);

// Rows of floats without gaps, the top one first, into four floats a pixel, of which the last is 0.
void CopyGrayFloatToRgbaFlipped(const float* source, int width, int height,
                                const Framework::PixelRows& target);
void CopyRgbFloatToBgraFlipped(const float* source, int width, int height,
                               const Framework::PixelRows& target);

// Width over height of the picture as it is shown, when this size is cut out of it; 0 is its own.
// Throws ArriImageSdk::Result for metadata that no descriptor knows.
ArriImageSdk::Types::Rational ReadDisplayAspect(const ArriImageSdk::Metadata::IMetaElement& picture,
                                                uint32_t width, uint32_t height);

} // namespace Wendrix::ArriRawUtils
