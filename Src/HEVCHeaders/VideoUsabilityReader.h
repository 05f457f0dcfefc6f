#pragma once

#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/Records.h"

namespace Wendrix::MfxHwH265Encode {

// Reads what a sequence says about display, timing and buffers. Throws as the reader does,
// InvalidSyntax for values that no record holds, and UnsupportedFeature (CheckedSyntax.h).
void ReadVUIParameters(BitstreamReader& reader, VUIRecord& vui, uint32_t sps_max_sub_layers_minus1);

} // namespace Wendrix::MfxHwH265Encode
