// The AC levels of a plane: gathering the nonzero ones in coding order, measuring and writing their
// codes. A processor with AVX2 uses its own forms; the results are the same.
#pragma once

#include "Encoder/BitWriter.h"
#include "Encoder/SliceRecord.h"
#include "Syntax/Codebooks.h"
#include "Syntax/Macroblock.h"

#include <cstdint>

namespace ProResEncoder {

// The blocks of one plane.
struct PlaneBlocks {
    const int16_t* first;
    uint32_t stride; // from a block to the next: 64 for luma, 128 for chroma
    uint32_t count;  // a power of two from 2 to 32
};

// In coding order: all blocks of a scan position, then the next position.
struct NonzeroLevels {
    static constexpr uint32_t kMaxCount =
        64 * (ProResCodec::kLumaBlocks << ProResCodec::kLog2MaxSliceWidth);
    // Before the first level stand two that give it its previous run and magnitude, and vectors may
    // reach behind the last.
    static constexpr uint32_t kFirst = 16;

    uint32_t count = 0;
    alignas(32) uint16_t values[kFirst + kMaxCount + 16];    // 2 * magnitude + sign
    alignas(32) uint16_t positions[kFirst + kMaxCount + 16]; // block count * scan position + block

    void Start(uint32_t blocks) {
        values[kFirst - 1] = 2 * ProResCodec::kInitialMagnitude;
        positions[kFirst - 1] = uint16_t(blocks - 1);
        positions[kFirst - 2] = uint16_t(blocks - 2 - ProResCodec::kInitialRun);
    }
};

// A level above the limit k - 1 stays nonzero when the quantiser grows by 3^k: (3^k - 1) / 2.
inline constexpr int16_t kSurvivalLimits[7] = {1, 4, 13, 40, 121, 364, 1093};

struct LevelCoder {
    void (*gather)(const PlaneBlocks& blocks, const uint8_t* scan, NonzeroLevels& levels);
    // Sets the AC part of the statistics to that of the first `count` levels.
    void (*measure)(const NonzeroLevels& levels, uint32_t count, ProResPlaneStatistics& statistics);
    // Writes the levels from `begin` up to `end`, whether they fit or not.
    void (*write)(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                  ProResBitWriter& writer);
};

extern const LevelCoder kLevelCoderSSE2;
extern const LevelCoder kLevelCoderAVX2;

// The one for this processor, asked once.
const LevelCoder& GetLevelCoder();

// How many of the levels fit into so many bits.
uint32_t CountFittingLevels(const NonzeroLevels& levels, uint64_t bits);

// Shared by the forms: all 64 * blocks.count levels in coding order, with 0 for the DC levels.
void OrderLevels(const PlaneBlocks& blocks, const uint8_t* scan, uint16_t* ordered);

} // namespace ProResEncoder
