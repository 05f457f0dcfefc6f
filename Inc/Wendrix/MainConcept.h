// What importers need of the software decoders for H.264, HEVC and MPEG-2 besides the factory.
#pragma once

#include "Wendrix/CompressorBase.h"
#include "Wendrix/Export.h"

namespace Wendrix {

// The codec parameters of the decoders for intra streams. Decompressors that are begun with the
// same number, one after the other, share an opened decoder; 0 is the number of clips without one.
WENDRIX_API CodecParameters MakeMainConceptIntraCodecParams(int value);

} // namespace Wendrix
