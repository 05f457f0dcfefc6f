#pragma once

#include "Wendrix/ConsoleOutput.h"

namespace Wendrix {

// Formats as wprintf does. The text reaches the console in UTF-8 and never as wide characters: the
// first of those would silence the host's own output.
void SamplePrintW(const wchar_t* format, ...);

} // namespace Wendrix
