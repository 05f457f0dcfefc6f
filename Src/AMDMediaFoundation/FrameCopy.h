#pragma once

#include "AMDMediaFoundation/PendingFrames.h"
#include "Framework/FramePlanes.h"

#include <AMF/Data.h>

#include <optional>

namespace Wendrix::AMDMediaFoundation {

// Empty when the frame has another format than the request says, or is smaller.
std::optional<Framework::FramePlanes> FindFramePlanes(const FrameRequest& request);

// The visible part. The surface lies in host memory. False when the frame lacks one of its planes.
bool CopySurface(amf::AMFSurface& surface, const Framework::FramePlanes& frame);

} // namespace Wendrix::AMDMediaFoundation
