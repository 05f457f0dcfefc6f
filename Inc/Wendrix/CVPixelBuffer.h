// The private format of pixel buffers that stay in the graphics card's memory.
#pragma once

#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/PixelFormat.h>

namespace Wendrix {

// 'badf' without GPU acceleration.
WENDRIX_API quonmediatypes::PixelFormat GetCVPixelBufferPrivateFormat();

// Never without GPU acceleration.
WENDRIX_API bool IsCVPixelBufferPrivateFormat(quonmediatypes::PixelFormat format);
WENDRIX_API bool IsCVPixelBufferPrivateFormat(KrPixelFormat format);

} // namespace Wendrix
