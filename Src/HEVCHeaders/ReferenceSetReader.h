#pragma once

#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/Records.h"

namespace Wendrix::MfxHwH265Encode {

// Reads set `index` of a sequence, which may be predicted from the one before. Throws as the reader
// does, and InvalidSyntax when there are more pictures than a record holds.
void ReadShortTermRefPicSet(BitstreamReader& reader, ShortTermRPSRecord* sets, uint32_t index);

} // namespace Wendrix::MfxHwH265Encode
