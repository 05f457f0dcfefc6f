#include "Encoder/SliceCoder.h"

#include "Syntax/Macroblock.h"

#include <algorithm>
#include <bit>
#include <utility>

using namespace ProResCodec;

uint32_t ProResEncoder::CountCoefficientBits(ProResPlaneStatistics& statistics,
                                             const PlaneLevels& plane) {
    const LevelCoder& coder = GetLevelCoder();
    coder.codeDc(plane, statistics, nullptr);
    NonzeroLevels levels;
    coder.gather(plane, levels);
    coder.measure(levels, levels.count, statistics);
    return statistics.dcBits + statistics.acBits;
}

void ProResEncoder::CodeCoefficientsBudgeted(ProResPlaneStatistics& statistics,
                                             const PlaneLevels& plane, ProResBitWriter& writer) {
    const LevelCoder& coder = GetLevelCoder();
    coder.codeDc(plane, statistics, &writer);
    NonzeroLevels levels;
    coder.gather(plane, levels);
    const uint64_t room = writer.Room();
    uint32_t count = levels.count;
    if (count * ProResBitWriter::kMaxCodeBits > room) { // else they fit, whatever they are
        ProResPlaneStatistics measured;
        coder.measure(levels, count, measured);
        if (measured.acBits > room)
            count = CountFittingLevels(levels, room);
    }
    coder.write(levels, 0, count, writer);
}

namespace {

// No coefficient takes more than 34 bits, and a run less than the zeros it stands for would: this
// holds any slice.
constexpr size_t kMaxSliceBytes = kMaxSliceCoefficients * 34 / 8 + 64;

// Returns the levels of the plane and goes on to the next one.
ProResEncoder::PlaneLevels TakePlane(const ProResSliceRecord& slice, uint32_t plane,
                                     const int16_t*& levels) {
    const uint32_t blocks = BlockCount(slice, plane);
    return {std::exchange(levels, levels + blocks * kBlockSamples), blocks};
}

void SetSizes(ProResSliceRecord& slice, uint32_t quantiser,
              const size_t (&planeBytes)[kPlaneCount]) {
    slice.quantiser = quantiser;
    slice.codedBytes = slice.headerBytes;
    slice.minBytes = 0;
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        slice.planeBytes[plane] = uint32_t(planeBytes[plane]);
        slice.codedBytes += slice.planeBytes[plane];
        slice.minBytes += int32_t((slice.statistics[plane].dcBits + 7) / 8);
    }
}

} // namespace

void ProResEncoder::MeasureSlice(ProResSliceRecord& slice, const int16_t* levels,
                                 uint32_t quantiser) {
    size_t planeBytes[kPlaneCount];
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        const PlaneLevels planeLevels = TakePlane(slice, plane, levels);
        planeBytes[plane] = (CountCoefficientBits(slice.statistics[plane], planeLevels) + 7) / 8;
    }
    SetSizes(slice, quantiser, planeBytes);
}

void ProResEncoder::CodeSliceBudgeted(ProResSliceRecord& slice, const int16_t* levels,
                                      uint32_t quantiser, const int32_t* budgets) {
    // The slice and its alpha together have to fit a 16-bit size.
    const int32_t room = 65541 - int32_t(slice.alphaBytes) - int32_t(slice.headerBytes);
    const int32_t defaults[kPlaneCount] = {room / 2 - 6, room / 4, room / 4};
    if (!budgets)
        budgets = defaults;

    uint8_t coded[kMaxSliceBytes];
    size_t planeBytes[kPlaneCount];
    size_t position = 0;
    int64_t unused = 0;
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        const int64_t budget = budgets[plane] + unused;
        ProResBitWriter writer(coded + position, budget);
        CodeCoefficientsBudgeted(slice.statistics[plane], TakePlane(slice, plane, levels), writer);
        planeBytes[plane] = writer.Close();
        position += planeBytes[plane];
        unused = budget - int64_t(planeBytes[plane]);
    }
    SetSizes(slice, quantiser, planeBytes);

    // Sizes differ little from frame to frame: some room spares most reallocations.
    if (slice.codedData.Capacity() < slice.codedBytes)
        slice.codedData.Reserve(std::bit_ceil(slice.codedBytes));
    uint8_t* header = slice.codedData.Data();
    header[0] = uint8_t(slice.headerBytes << 3);
    header[1] = uint8_t(quantiser);
    for (uint32_t plane = 0; plane < (slice.headerBytes - 2) / 2; ++plane) {
        header[2 + 2 * plane] = uint8_t(planeBytes[plane] >> 8);
        header[3 + 2 * plane] = uint8_t(planeBytes[plane]);
    }
    std::memcpy(header + slice.headerBytes, coded, position);
}
