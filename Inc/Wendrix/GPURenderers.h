// The host's renderers, as it names them to the RAW codecs. The null GUID means none.
#pragma once

#include <quoncore/guid.h>

namespace Wendrix {

inline constexpr quoncore::utility::Guid kRenderer_CUDA("7EE0AB59-822D-44cc-AC10-16279D041016"),
    kRenderer_OpenCL("BE93941A-7488-4117-8A46-7E3596950307"),
    kRenderer_Metal("6ED1497E-17AD-4A5B-846F-52BB81E20104"),
    kRenderer_Fourth("CD99CFC1-BF65-4CB7-AB70-A8F5EA50E8F4"), // Dravik::DeviceFramework::Fourth
    kRenderer_Software("F33089E2-1EDE-47C1-8A9E-B232BB1CC1A4");

} // namespace Wendrix
