#include "Encoder/SliceCoder.h"

#include "Encoder/CodeTables.h"
#include "Syntax/Macroblock.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

using namespace ProResCodec;

namespace {

// No coefficient takes more than 34 bits, and a run less than the zeros it stands for would: this
// holds any slice.
constexpr size_t kMaxSliceBytes = kMaxSliceCoefficients * 34 / 8 + 64;

int32_t SignedLevel(int16_t level) {
    const int32_t magnitude = uint16_t(level) >> 1;
    return level & 1 ? -magnitude : magnitude;
}

// Calls put(codeword) for the DC level of each block.
template<typename Put>
void CodeDc(ProResPlaneStatistics& statistics, const ProResEncoder::PlaneBlocks& blocks,
            const Put& put) {
    const auto mapSign = [](int32_t value) {
        return value < 0 ? uint32_t(-2 * value - 1) : uint32_t(2 * value);
    };
    int32_t previous = SignedLevel(blocks.first[0]);
    int32_t difference = int32_t(kInitialDcDifference);
    uint32_t nonzero = previous != 0;
    put(LookUpCodeword(kFirstDcBook, mapSign(previous)));
    for (uint32_t block = 1; block < blocks.count; ++block) {
        const int32_t value = SignedLevel(blocks.first[block * blocks.stride]);
        const CodebookIndex book = kDcBooks[std::min(std::abs(difference), 3)];
        const bool turned = difference < 0;
        difference = value - previous;
        previous = value;
        nonzero += difference != 0;
        put(LookUpCodeword(book, mapSign(turned ? -difference : difference)));
    }
    statistics.nonzeroDc = nonzero;
}

} // namespace

uint32_t ProResEncoder::CountCoefficientBits(ProResPlaneStatistics& statistics,
                                             const PlaneBlocks& blocks, const uint8_t* scan) {
    uint32_t dcBits = 0;
    CodeDc(statistics, blocks, [&](Codeword code) { dcBits += code.length; });
    statistics.dcBits = dcBits;

    const LevelCoder& coder = GetLevelCoder();
    NonzeroLevels levels;
    coder.gather(blocks, scan, levels);
    coder.measure(levels, levels.count, statistics);
    return dcBits + statistics.acBits;
}

void ProResEncoder::CodeCoefficientsBudgeted(ProResPlaneStatistics& statistics,
                                             const PlaneBlocks& blocks, const uint8_t* scan,
                                             ProResBitWriter& writer) {
    const uint64_t start = writer.BitCount();
    CodeDc(statistics, blocks, [&](Codeword code) { writer.PutWhole(code.bits, code.length); });
    statistics.dcBits = uint32_t(writer.BitCount() - start);

    const LevelCoder& coder = GetLevelCoder();
    NonzeroLevels levels;
    coder.gather(blocks, scan, levels);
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

ProResEncoder::PlaneBlocks GetPlane(const ProResSliceRecord& slice, const int16_t* levels,
                                    uint32_t plane) {
    if (plane == kPlaneY)
        return {levels, kBlockSamples, kLumaBlocks << slice.log2Width};
    const int16_t* chroma = levels + ((kLumaBlocks * kBlockSamples) << slice.log2Width);
    return {chroma + (plane - kPlaneCb) * kBlockSamples, 2 * kBlockSamples,
            2u << slice.log2ChromaWidth};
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
        const PlaneBlocks blocks = GetPlane(slice, levels, plane);
        planeBytes[plane] =
            (CountCoefficientBits(slice.statistics[plane], blocks, slice.scan) + 7) / 8;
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
        CodeCoefficientsBudgeted(slice.statistics[plane], GetPlane(slice, levels, plane),
                                 slice.scan, writer);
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
