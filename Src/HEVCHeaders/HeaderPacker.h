// Writes headers from their records, as complete units with a start code, or as the parts that the
// functions name.
//
// Units lack emulation prevention: see EmulationPrevention.h. Left out are scaling lists, weighted
// prediction, entry points, VCL buffer parameters, layer sets and all extensions; a record whose
// flags ask for them gives a broken unit.
#pragma once

#include "HEVCHeaders/BitstreamWriter.h"
#include "HEVCHeaders/Records.h"

namespace Wendrix::MfxHwH265Encode {

class HeaderPacker {
public:
    static void PackNALUHeader(BitstreamWriter& writer, const NALUnitHeaderWord& header);
    static void PackAUD(BitstreamWriter& writer, uint8_t pic_type);
    static void PackVPS(BitstreamWriter& writer, const VPSRecord& vps);
    static void PackSPS(BitstreamWriter& writer, const SPSRecord& sps);
    static void PackPPS(BitstreamWriter& writer, const PPSRecord& pps);

    // `partial` leaves out what stands before the reserved flags, and the last alignment. The
    // positions are those of slice_qp_delta and slice_sao_luma_flag, in bits from where the writer
    // began; null when nobody asks, and untouched when the element isn't written.
    static void PackSSH(BitstreamWriter& writer, const NALUnitHeaderWord& header,
                        const SPSRecord& sps, const PPSRecord& pps, const SliceHeaderRecord& slice,
                        uint32_t* qpDeltaBitOffset, bool partial, uint32_t* saoBitOffset);

    static void PackProfileTierLevel(BitstreamWriter& writer, const LayerBlock& block,
                                     uint16_t maxNumSubLayersMinus1);
    static void PackSubLayerOrdering(BitstreamWriter& writer, const LayerBlock& block,
                                     uint16_t maxSubLayersMinus1);
    static void PackShortTermRefPicSet(BitstreamWriter& writer, const ShortTermRPSRecord* sets,
                                       int32_t num_short_term_ref_pic_sets, int32_t stRpsIdx);
    static void PackVUIParameters(BitstreamWriter& writer, const VUIRecord& vui,
                                  uint16_t sps_max_sub_layers_minus1);
    static void PackHRDParameters(BitstreamWriter& writer, const HRDRecord& hrd,
                                  bool commonInfPresentFlag, uint16_t maxNumSubLayersMinus1);

    // Payloads of SEI messages, without type and size. The sequence says how long their fields are.
    static void PackBufferingPeriodSEI(BitstreamWriter& writer, const VUIRecord& vui,
                                       const BufferingPeriodRecord& bp);
    static void PackPicTimingSEI(BitstreamWriter& writer, const VUIRecord& vui,
                                 const PicTimingRecord& pt);

    // An object has what encoders want at hand.
    HeaderPacker();
    HeaderPacker(const HeaderPacker&) = delete; // the writer points into it
    HeaderPacker& operator=(const HeaderPacker&) = delete;

    uint8_t accessUnitDelimiters[3][8]; // complete ones of 7 bytes, by pic_type
    uint8_t workBuffer[3200];
    BitstreamWriter workWriter;
};

} // namespace Wendrix::MfxHwH265Encode
