#pragma once

#include "Quantization/QuantSettings.h"

namespace JexJPEG::Impl {

// The built-in tables. Quality 0 is the coarsest and 12 the finest, which has no dead zone; up to 6
// the chroma components are sampled 2 x 2.
QuantSettings BuildQualitySettings(uint32_t quality, uint32_t componentCount, uint32_t width,
                                   uint32_t height, bool deadZone);

} // namespace JexJPEG::Impl
