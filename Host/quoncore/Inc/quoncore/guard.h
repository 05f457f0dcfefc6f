// Keeps exceptions of foreign code out of callers that expect a result.
#pragma once

#include "quoncore/Export.h"

#include <string_view>

namespace quoncore::utility::exceptions {

// Logs the exception that is being handled.
QUON_API void ReportGuardedException(const char* file, int line, std::string_view name);

// False when an exception ended the function. C++ exceptions only: a crash stays a crash, because
// locks would stay held and destructors would be skipped.
template<typename Function>
bool RunGuarded(Function&& function, const char* file, int line, std::string_view name) {
    try {
        function();
        return true;
    } catch (...) {
        ReportGuardedException(file, line, name);
        return false;
    }
}

} // namespace quoncore::utility::exceptions
