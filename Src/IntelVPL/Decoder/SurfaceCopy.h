#pragma once

#include "IntelVPL/HostPicture.h"

namespace Wendrix::IntelVPL {

// From memory that the processor sees. Between 8 and 10 bits samples are converted. False when the
// chroma is another one than the frame's.
//
// Pictures of half the size have every other row, and of that the average of two samples side by
// side, as they have on the road through OpenCL.
bool CopySurface(const mfxFrameInfo& surface, const mfxFrameData& memory,
                 const HostPicture& picture);

} // namespace Wendrix::IntelVPL
