// Reads headers into their records. Answers are Success, Unsupported and Invalid; after a failure
// the record holds what was read before.
//
// Each call searches the next start code from where the last one stopped, and leaves the reader
// behind the last element that it read.
//
// Two elements may have values that are valid, but too large for their fields, and lose their
// highest bits there: init_qp_minus26 below -32, which needs more than 8 bits a sample, and bit
// depths of 16.
#pragma once

#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/Records.h"
#include "HEVCHeaders/Status.h"

namespace Wendrix::MfxHwH265Encode {

class HeaderReader {
public:
    static Status ReadNALUHeader(BitstreamReader& reader, NALUnitHeaderWord& header);

    // The next set of the kind; other units are passed over. Unsupported are scaling lists, VCL
    // buffer parameters and extensions.
    static Status ReadPPS(BitstreamReader& reader, PPSRecord& pps);
    static Status ReadSPS(BitstreamReader& reader, SPSRecord& sps);
};

} // namespace Wendrix::MfxHwH265Encode
