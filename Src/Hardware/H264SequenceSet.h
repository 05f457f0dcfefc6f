// What the library reads of an H.264 sequence parameter set.
#pragma once

#include "HEVCHeaders/BitstreamReader.h"

namespace Wendrix::Hardware {

struct H264SequenceSet {
    uint32_t number = 0;
    uint32_t frameNumberBits = 0;
    bool hasColorPlanes = false; // each a slice of its own
    bool mayHaveFields = false;
};

// From behind the unit's header up to the bit that tells of usability information. Throws as the
// reader does.
H264SequenceSet ReadH264SequenceSet(MfxHwH265Encode::BitstreamReader& bits);

} // namespace Wendrix::Hardware
