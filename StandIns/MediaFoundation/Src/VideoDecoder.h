#pragma once

#include "MediaFoundation/Machine.h"

namespace MediaFoundation {

// H.264 and HEVC into textures, each picture right after its sample. `subtype` is the codec's.
COM::Ref<IMFTransform> MakeVideoDecoder(const GUID& subtype);

// Any size and depth into any other.
COM::Ref<IMFTransform> MakeVideoProcessor();

} // namespace MediaFoundation
