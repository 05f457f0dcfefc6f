// Behaviour that the host switches per user, as beta features. Every call asks anew.
#pragma once

#include "Wendrix/Export.h"

namespace Wendrix {

WENDRIX_API bool EnableHEVCInSarnow();
WENDRIX_API bool EnableIFrameOnlyScrubbing();
WENDRIX_API bool IncreaseAMDDecoderInstanceLimit();
WENDRIX_API bool IsMXF420ImportEnabledForNvidia();
WENDRIX_API bool IsProResRawPluginSdkEnabled();
WENDRIX_API bool ShouldUseBiplanarForSWEncoding();

WENDRIX_API bool EnableMkv();                   // always
WENDRIX_API bool EnableHEVCInlineMuxingOnMac(); // never on this platform

} // namespace Wendrix
