#pragma once

#include "quoncore/Export.h"
#include "quoncore/oscomponents.h"

#include <optional>

namespace WinServices {

using SystemVersion = quoncore::utility::OSComponentVersion;

// Of the platform that hosts and drivers are made for, not of the machine's kernel: 10.0.19045
// until a host or a test says otherwise. Empty: it can't be told.
QUON_API std::optional<SystemVersion> GetSystemVersion();
QUON_API void SetSystemVersion(std::optional<SystemVersion> version);

} // namespace WinServices
