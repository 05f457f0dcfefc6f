#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <variant>

namespace Wendrix::Framework {

// Where the reports of one codec go: a tag of the host's log, which is a trace category too.
struct ReportChannel {
    std::string_view name;
    int level;
    bool hasStack = false; // in the log
};

// What a driver or runtime answered, or the check that failed. The value's name is the codec's own,
// and support searches for it: "CUDAError ", "AMFError".
struct NamedValue {
    std::string_view name;
    std::variant<bool, int64_t, uint64_t> value;
};

// Tells of one failed call or check, once: a record in the host's log, and the trace line
// "<text>, <name>: <value>". For codecs whose reports support reads; all others use Fail.
void ReportFailure(const ReportChannel& channel, std::string_view text,
                   std::initializer_list<NamedValue> values, const char* file = __builtin_FILE(),
                   int line = __builtin_LINE(), const char* function = __builtin_FUNCTION());

} // namespace Wendrix::Framework
