// Which of the host's applications this process is.
#pragma once

#include "quoncore/Export.h"

#include <cstdint>

namespace Selkor {

// The application sets it before it uses other libraries; 0 until then. Any thread may ask.
QUON_API int32_t GetApplicationType();
QUON_API void SetApplicationType(int32_t type);

} // namespace Selkor
