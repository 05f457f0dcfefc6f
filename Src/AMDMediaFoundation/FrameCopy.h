#pragma once

#include "AMDMediaFoundation/PendingFrames.h"
#include "Framework/FramePlanes.h"

#include <AMF/Data.h>

#include <optional>

namespace Wendrix::AMDMediaFoundation {

// Empty when the frame has another format than the request says, or is smaller.
std::optional<Framework::FramePlanes> FindFramePlanes(const FrameRequest& request);

// The visible part. The surface lies in host memory and has as many planes.
void CopySurface(amf::AMFSurface& surface, const Framework::FramePlanes& frame);

} // namespace Wendrix::AMDMediaFoundation
