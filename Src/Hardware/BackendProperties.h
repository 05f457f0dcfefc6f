#pragma once

#include <Morlund/Backend.h>
#include <quoncore/classref.h>

namespace Wendrix {

// The user's preferences.
quoncore::classref::InterfaceRef<Morlund::IProperties>
GetBackendProperties(quoncore::classref::InterfaceRef<Morlund::IBackend> backend);

} // namespace Wendrix
