#pragma once

#include <quoncore/debug.h>

#include <ostream>

namespace Wendrix {

// Writes "\r\n" and flushes.
std::ostream& EndLineCRLF(std::ostream& stream);

// A trace line of the library. Its parts are evaluated only when the trace is on.
#define WENDRIX_TRACE(level, category, parts)                                                      \
    QUON_TRACE(level, category, parts << ::Wendrix::EndLineCRLF)

} // namespace Wendrix
