// A stream of packed units, as other programs read it.
#pragma once

#include "CodecTest.h"
#include "HEVCHeaders/HeaderPacker.h"

#include <functional>

class UnitStream {
public:
    void Add(const std::function<void(Wendrix::MfxHwH265Encode::BitstreamWriter&)>& pack);

    void AddParameterSets(const Wendrix::MfxHwH265Encode::VPSRecord& vps,
                          const Wendrix::MfxHwH265Encode::SPSRecord& sps,
                          const Wendrix::MfxHwH265Encode::PPSRecord& pps);
    // A header with a byte of data, for those who read headers alone
    void AddSlice(uint8_t nal_unit_type, const Wendrix::MfxHwH265Encode::SPSRecord& sps,
                  const Wendrix::MfxHwH265Encode::PPSRecord& pps,
                  const Wendrix::MfxHwH265Encode::SliceHeaderRecord& slice);

    const Bytes& Contents() const { return mBytes; }

private:
    Bytes mBytes;
};
