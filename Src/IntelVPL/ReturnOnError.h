#pragma once

#include "Framework/Trace.h"

#include <vpl/mfxvideo.h>

namespace Wendrix {

// Gives a status on, and traces one that is a failure with the place where it was seen.
inline mfxStatus ReturnOnError(mfxStatus status, const char* file = __builtin_FILE(),
                               int line = __builtin_LINE()) {
    if (status < MFX_ERR_NONE)
        WENDRIX_TRACE(6, "IntelVPL",
                      "Return on error: error code " << int32_t(status) << ",\t" << file << ":"
                                                     << line);
    return status;
}

} // namespace Wendrix
