// Structured messages to the host's log. Off unless the host sets a sink.
#pragma once

#include "quoncore/Export.h"

#include <chrono>
#include <cstdint>
#include <exception>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace quoncore::logging {

struct QUON_API LogMessage {
    // Time and thread are those of the construction.
    LogMessage(int level, std::string tag, std::string text, const char* file = __builtin_FILE(),
               int line = __builtin_LINE(), const char* function = __builtin_FUNCTION());

    void AddStack(); // up to 10 frames

    int level;
    std::string tag;
    std::string text;
    const char* file;
    int line;
    const char* function;
    std::chrono::system_clock::time_point time;
    uint64_t thread;
    std::vector<void*> stack;
    std::vector<std::pair<std::string, std::string>> values; // names, and values as JSON text
};

QUON_API bool LoggingIsEnabled();
QUON_API void Log(const LogMessage& message);
QUON_API void LogException(std::string_view name, const std::exception& exception,
                           const char* file = __builtin_FILE(), int line = __builtin_LINE());
// Inside a catch block: the exception that is being handled, whatever its type.
QUON_API void LogCurrentException(std::string_view name, const char* file = __builtin_FILE(),
                                  int line = __builtin_LINE());

// Calls are serialised. An empty sink turns logging off.
QUON_API void SetLogSink(std::function<void(const LogMessage&)> sink);

} // namespace quoncore::logging
