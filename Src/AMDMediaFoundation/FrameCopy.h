#pragma once

#include "AMDMediaFoundation/PendingFrames.h"

#include <AMF/Data.h>

#include <array>
#include <optional>

namespace Wendrix::AMDMediaFoundation {

// Where the planes of a host frame begin: Y and UV, or Y, U and V.
struct FramePlanes {
    std::array<uint8_t*, 3> planes{};
    std::array<int32_t, 3> rowBytes{};
};

// Empty when the frame has another format than the request says, or is smaller.
std::optional<FramePlanes> FindFramePlanes(const FrameRequest& request);

// The visible part. The surface lies in host memory and has as many planes.
void CopySurface(amf::AMFSurface& surface, const FramePlanes& frame);

} // namespace Wendrix::AMDMediaFoundation
