// Floating-point numbers of 16 bits, as GPUs store them.
#pragma once

#include "quoncore/Export.h"

#include <cstddef>
#include <cstdint>

namespace Dravik {

QUON_API void ConvertHalfToFloat(const uint16_t* from, float* to, size_t count); // exact
// To the nearest, ties to even. Beyond 65504 they become infinite.
QUON_API void ConvertFloatToHalf(const float* from, uint16_t* to, size_t count);

} // namespace Dravik
