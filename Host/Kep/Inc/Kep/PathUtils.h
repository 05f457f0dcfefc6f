// The parts of a path. Joined in the order of these functions they give the path without its
// extension.
#pragma once

#include "quoncore/Export.h"

#include <string>
#include <string_view>

namespace Kep::PathUtils {

QUON_API std::u16string GetDrivePart(std::u16string_view path);     // empty: paths here have none
QUON_API std::u16string GetDirectoryPart(std::u16string_view path); // with the last separator
QUON_API std::u16string GetFilePart(std::u16string_view path);

} // namespace Kep::PathUtils
