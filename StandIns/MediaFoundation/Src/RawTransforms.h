#pragma once

#include "MediaFoundation/Machine.h"

namespace MediaFoundation {

// Frames of Camera.h into sensor data, of the whole size or smaller.
COM::Ref<IMFTransform> MakeRawDecoder();

// Sensor data into pictures.
COM::Ref<IMFTransform> MakeRawDebayer();

} // namespace MediaFoundation
