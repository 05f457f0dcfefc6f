/*
 * Builds a byte stream from packed units. Add lets a callback pack into a scratch buffer, checks
 * that the result fits and ends on a byte boundary, and appends it with emulation prevention; the
 * other methods go through it.
 */
#include "UnitStream.h"

#include "HEVCHeaders/EmulationPrevention.h"

using namespace Wendrix::MfxHwH265Encode;

void UnitStream::Add(const std::function<void(BitstreamWriter&)>& pack) {
    Bytes unit(1 << 16);
    BitstreamWriter writer(unit.data(), uint32_t(unit.size()));
    pack(writer);
    ASSERT_FALSE(writer.overflow);
    ASSERT_EQ(writer.bitOffset, 0);

    const uint32_t size = uint32_t(writer.current - writer.start);
    // Room for one extra byte after every two, the worst case: 4 bytes get 7. The call replaces
    // this with the length really used.
    uint32_t written = size * 3 / 2 + 1;
    const size_t before = mBytes.size();
    mBytes.resize(before + written);
    ASSERT_EQ(InsertEmulationPrevention(&mBytes[before], unit.data(), &written, size),
              Status::Success);
    mBytes.resize(before + written);
}

void UnitStream::AddParameterSets(const VPSRecord& vps, const SPSRecord& sps,
                                  const PPSRecord& pps) {
    Add([&](BitstreamWriter& writer) { HeaderPacker::PackVPS(writer, vps); });
    Add([&](BitstreamWriter& writer) { HeaderPacker::PackSPS(writer, sps); });
    Add([&](BitstreamWriter& writer) { HeaderPacker::PackPPS(writer, pps); });
}

void UnitStream::AddSlice(uint8_t nal_unit_type, const SPSRecord& sps, const PPSRecord& pps,
                          const SliceHeaderRecord& slice) {
    Add([&](BitstreamWriter& writer) {
        HeaderPacker::PackSSH(writer, {.nal_unit_type = nal_unit_type, .nuh_temporal_id_plus1 = 1},
                              sps, pps, slice, nullptr, false, nullptr);
        // Two bytes of slice data, the last of them a stop bit and seven zeros.
        writer.PutBits(16, 0xAA80);
    });
}
