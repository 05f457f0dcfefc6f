// What a host calls around its use of the library. Codecs register through the host's initialisers.
#pragma once

#include "Wendrix/Export.h"

namespace Wendrix {

// Does nothing where GPU acceleration is not available.
WENDRIX_API void Initialize();
WENDRIX_API void Terminate();

} // namespace Wendrix
