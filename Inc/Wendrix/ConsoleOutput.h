#pragma once

#include "Wendrix/Export.h"

#include <functional>
#include <string_view>

namespace Wendrix {

// Where Intel's codecs write texts for a person at the console: the standard output, until a host
// names another place. An empty function leads back there.
//
// Any thread may write, one text (UTF-8) at a time. When this returns, the former function isn't
// used any more; so a function must not call this itself.
WENDRIX_API void SetConsoleOutput(std::function<void(std::string_view text)> output);

} // namespace Wendrix
