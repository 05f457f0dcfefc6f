// The input is a stream with start codes.
#include "HEVCHeaders/EmulationPrevention.h"
#include "HEVCHeaders/HeaderPacker.h"
#include "HEVCHeaders/HeaderReader.h"

#include <Require.h>

#include <vector>

using namespace Wendrix::MfxHwH265Encode;

namespace {

using Unit = std::vector<uint8_t>;

template<class Pack>
Unit PackUnit(const Pack& pack) {
    static Unit plain(1 << 17); // more than the largest set has
    BitstreamWriter writer(plain.data(), uint32_t(plain.size()));
    pack(writer);
    Require(!writer.overflow && writer.bitOffset == 0, "A set didn't fit");

    uint8_t few[40];
    BitstreamWriter small(few, sizeof(few));
    pack(small);

    const auto size = uint32_t(writer.current - writer.start);
    uint32_t written = 2 * size;
    Unit unit(written);
    Require(InsertEmulationPrevention(unit.data(), plain.data(), &written, size) == Status::Success,
            "No room for emulation prevention");
    unit.resize(written);
    return unit;
}

// What was read can be written, and is then read again as the same.
template<class Record>
bool ReadAndPack(const uint8_t* data, size_t size, Record& record,
                 Status (*read)(BitstreamReader&, Record&),
                 void (*pack)(BitstreamWriter&, const Record&)) {
    BitstreamReader reader(data, uint32_t(size));
    if (read(reader, record) != Status::Success)
        return false;
    const Unit unit = PackUnit([&](BitstreamWriter& writer) { pack(writer, record); });
    Record again;
    BitstreamReader second(unit.data(), uint32_t(unit.size()));
    Require(read(second, again) == Status::Success, "A packed set can't be read");
    Require(PackUnit([&](BitstreamWriter& writer) { pack(writer, again); }) == unit,
            "A packed set reads as another");
    return true;
}

void PackSlices(const SPSRecord& sps, const PPSRecord& pps) {
    // A slice's set can be predicted from one that leaves room for its own picture.
    const uint32_t sets = sps.num_short_term_ref_pic_sets;
    const ShortTermRPSRecord& last = sps.short_term_ref_pic_sets[sets > 0 ? sets - 1 : 0];
    const bool isPredicted = sets > 0 && last.num_negative_pics + last.num_positive_pics < 16;
    for (const uint8_t type : {kSliceB, kSliceP, kSliceI})
        PackUnit([&](BitstreamWriter& writer) {
            HeaderPacker::PackSSH(
                writer, {.nal_unit_type = 1, .nuh_temporal_id_plus1 = 1}, sps, pps,
                {.slice_segment_address = 1,
                 .slice_type = type,
                 .slice_temporal_mvp_enabled_flag = 1,
                 .shortTermRefPicSet = {.inter_ref_pic_set_prediction_flag = isPredicted}},
                nullptr, false, nullptr);
        });
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static SPSRecord sps;
    static PPSRecord pps;
    const bool hasSequence =
        ReadAndPack(data, size, sps, HeaderReader::ReadSPS, HeaderPacker::PackSPS);
    const bool hasPicture =
        ReadAndPack(data, size, pps, HeaderReader::ReadPPS, HeaderPacker::PackPPS);
    if (hasSequence && hasPicture)
        PackSlices(sps, pps);

    BitstreamReader reader(data, uint32_t(size));
    NALUnitHeaderWord header;
    while (HeaderReader::ReadNALUHeader(reader, header) == Status::Success)
        Require(reader.current > data + 3, "A header without a start code");
    return 0;
}
