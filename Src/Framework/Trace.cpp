#include "Framework/Trace.h"

namespace Wendrix {

std::ostream& EndLineCRLF(std::ostream& stream) {
    return stream << "\r\n" << std::flush;
}

} // namespace Wendrix
