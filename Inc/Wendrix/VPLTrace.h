// Small services of Intel's encoder that hosts use too.
#pragma once

#include "Wendrix/Export.h"

#include <cstdint>
#include <ostream>
#include <string>

enum class VplTraceLevel : uint32_t { Critical, Error, Warning, Info, Debug };

// The name in capitals; nothing for a value that has none.
WENDRIX_API std::wostream& operator<<(std::wostream& stream, VplTraceLevel level);

// A VplTraceLevel: the process's, which is always Info.
WENDRIX_API int vpl_trace_get_level();

// What stands behind the last slash or backslash; the whole path where there is none.
WENDRIX_API std::u16string NoFullPath(const std::u16string& path);
