// What the media engine tells its libraries.
#pragma once

#include "KrSDK/KrSDK.h"
#include "quoncore/Export.h"
#include "quonmediatypes/ColorSpace.h"
#include "quonmediatypes/MediaTypes.h"
#include "quonmediatypes/PixelFormat.h"

#include <cstdint>
#include <optional>

namespace Pelmora {

// False until a GPU device is registered. Any thread may ask.
QUON_API bool IsGPUAccelerationAvailable();
QUON_API void SetGPUDevicesPresent(bool present);                  // for the device list
QUON_API void ForceGPUAcceleration(std::optional<bool> available); // for tests; empty ends it

// Between a format and its code alone; the way back looks the properties up.
QUON_API KrPixelFormat MorlundToSDKPixelFormat(const quonmediatypes::PixelFormat& format);
QUON_API quonmediatypes::PixelFormat SDKToMorlundPixelFormat(KrPixelFormat format);
QUON_API int32_t MorlundToSDKFieldType(quonmediatypes::FieldType type);

namespace ColorSpaces {
inline constexpr quonmediatypes::color::ColorSpace OR709{};
}

namespace ColorSpaceUtils {
// Whether the host manages the colours of ARRI RAW frames: false until it says so.
QUON_API bool IsArriRawColorManaged();
QUON_API void SetArriRawColorManaged(bool isManaged);
} // namespace ColorSpaceUtils

} // namespace Pelmora
