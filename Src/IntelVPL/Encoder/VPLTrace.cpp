/*
 * Small helpers for trace output: level names, the level in force and file names without their
 * folders.
 */
#include "Wendrix/VPLTrace.h"

#include <array>

std::wostream& operator<<(std::wostream& stream, VplTraceLevel level) {
    constexpr std::array kNames{L"CRITICAL", L"ERROR", L"WARNING", L"INFO", L"DEBUG"};
    // A level outside the list prints nothing.
    return size_t(level) < kNames.size() ? stream << kNames[size_t(level)] : stream;
}

int vpl_trace_get_level() {
    return int(VplTraceLevel::Info);
}

// Without a separator npos + 1 wraps to 0, and the whole path comes back.
std::u16string NoFullPath(const std::u16string& path) {
    return path.substr(path.find_last_of(u"/\\") + 1);
}
