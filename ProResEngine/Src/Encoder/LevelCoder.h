// The levels of a plane: coding DC, gathering the nonzero AC levels, measuring and writing their
// codes. Wider processors use forms of their own; the results are the same.
#pragma once

#include "Encoder/BitWriter.h"
#include "Encoder/SliceRecord.h"
#include "Syntax/Codebooks.h"
#include "Syntax/Macroblock.h"

#include <cstdint>

namespace ProResEncoder {

// All levels of one plane in coding order, as BlockKernels::quantise leaves them.
struct PlaneLevels {
    const int16_t* levels;
    uint32_t blocks; // a power of two from 2 to 32
};

// The AC levels other than 0, in coding order.
struct NonzeroLevels {
    static constexpr uint32_t kMaxCount =
        64 * (ProResCodec::kLumaBlocks << ProResCodec::kLog2MaxSliceWidth);
    // Before the first level stand two that give it its previous run and magnitude, and vectors may
    // reach behind the last.
    static constexpr uint32_t kFirst = 32;

    uint32_t count = 0;
    alignas(64) uint16_t values[kFirst + kMaxCount + 32];    // 2 * magnitude + sign
    alignas(64) uint16_t positions[kFirst + kMaxCount + 32]; // block count * scan position + block

    void Start(uint32_t blocks) {
        values[kFirst - 1] = 2 * ProResCodec::kInitialMagnitude;
        positions[kFirst - 1] = uint16_t(blocks - 1);
        positions[kFirst - 2] = uint16_t(blocks - 2 - ProResCodec::kInitialRun);
    }
};

// A level above the limit k - 1 stays nonzero when the quantiser grows by 3^k: (3^k - 1) / 2.
inline constexpr int16_t kSurvivalLimits[7] = {1, 4, 13, 40, 121, 364, 1093};

struct LevelCoder {
    // Sets the DC part of the statistics, and writes the codes where there is a writer, whether
    // they fit or not.
    void (*codeDc)(const PlaneLevels& plane, ProResPlaneStatistics& statistics,
                   ProResBitWriter* writer);
    void (*gather)(const PlaneLevels& plane, NonzeroLevels& levels);
    // Sets the AC part of the statistics to that of the first `count` levels.
    void (*measure)(const NonzeroLevels& levels, uint32_t count, ProResPlaneStatistics& statistics);
    // Writes the levels from `begin` up to `end`, whether they fit or not.
    void (*write)(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                  ProResBitWriter& writer);
};

extern const LevelCoder kLevelCoderSSE2;
extern const LevelCoder kLevelCoderAVX2;
extern const LevelCoder kLevelCoderAVX512; // for Processor::HasFastAVX512()

// The one for this processor, asked once.
const LevelCoder& GetLevelCoder();

// The code of a plane's first DC level.
ProResCodec::Codeword GetFirstDcCode(int32_t value);

// How many of the levels fit into so many bits.
uint32_t CountFittingLevels(const NonzeroLevels& levels, uint64_t bits);

} // namespace ProResEncoder
