#include "Wendrix/CVPixelBuffer.h"

#include <Pelmora/Pelmora.h>

namespace Wendrix {

using quonmediatypes::FourCharacterCode;
using quonmediatypes::PixelFormat;

namespace {
constexpr KrPixelFormat kPrivateFormat = FourCharacterCode("@cv8");
}

PixelFormat GetCVPixelBufferPrivateFormat() {
    if (!Pelmora::IsGPUAccelerationAvailable())
        return {};
    return {kPrivateFormat, quonmediatypes::LookupPropertiesForName(kPrivateFormat)};
}

bool IsCVPixelBufferPrivateFormat(PixelFormat format) {
    return IsCVPixelBufferPrivateFormat(Pelmora::MorlundToSDKPixelFormat(format));
}

bool IsCVPixelBufferPrivateFormat(KrPixelFormat format) {
    return Pelmora::IsGPUAccelerationAvailable() && format == kPrivateFormat;
}

} // namespace Wendrix
