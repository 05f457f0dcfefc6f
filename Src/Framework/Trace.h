#pragma once

#include <quoncore/debug.h>

#include <ostream>
#include <sstream>
#include <string_view>

namespace Wendrix {

// Writes "\r\n" and flushes.
std::ostream& EndLineCRLF(std::ostream& stream);

// A trace line of the library. Its parts are evaluated only when the trace is on.
#define WENDRIX_TRACE(level, category, parts)                                                      \
    QUON_TRACE(level, category, parts << ::Wendrix::EndLineCRLF)

namespace Framework {

// For categories that differ from call to call. Asks anew each time: what WENDRIX_TRACE remembers
// is one category's answer. The parts are written as text only when the trace is on.
template<typename... Parts>
void TraceIn(std::string_view category, int level, const Parts&... parts) {
    if (!quoncore::debug::TraceEnabled(category, level, true))
        return;
    std::ostringstream text;
    (text << ... << parts) << EndLineCRLF;
    quoncore::debug::Trace(level, category, text.str());
}

} // namespace Framework

} // namespace Wendrix
