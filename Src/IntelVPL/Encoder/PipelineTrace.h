#pragma once

#include "Framework/Trace.h"

#include <string_view>

namespace Wendrix {

// How far an encode has come.
inline void TracePipelineEncode(std::string_view message) {
    WENDRIX_TRACE(6, "VPLEncoder - Pipeline_encode", message);
}

} // namespace Wendrix
