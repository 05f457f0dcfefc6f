#include "quoncore/debug.h"
#include "quoncore/neverdestroyed.h"
#include "sink.h"

#include <fstream>
#include <iostream>

namespace quoncore::debug {

namespace {

using Reports = Sink<const char*, int, const char*, const char*, std::string_view>;

Reports& AssertReports() {
    static NeverDestroyed<Reports> reports;
    return *reports;
}

} // namespace

bool DoSimpleAssert(const char* file, int line, const char* function, const char* expression,
                    std::string_view message) {
    if (!AssertReports().Call(file, line, function, expression, message)) {
        std::ostringstream text;
        text << file << ':' << line << ": " << function << ": " << expression << ": " << message
             << '\n';
        std::cerr << text.str();
    }
    return IsDebuggerAttached();
}

bool IsDebuggerAttached() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("TracerPid:"))
            return line.find_first_of("123456789") != std::string::npos;
    return false;
}

void SetAssertSink(AssertSink sink) {
    AssertReports().Set(std::move(sink));
}

} // namespace quoncore::debug
