#include "quoncore/guard.h"

#include "quoncore/logging.h"

namespace quoncore::utility::exceptions {

void ReportGuardedException(const char* file, int line, std::string_view name) {
    logging::LogCurrentException(name, file, line);
}

} // namespace quoncore::utility::exceptions
