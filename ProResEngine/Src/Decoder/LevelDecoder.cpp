/*
 * Fills the table that leads from a coefficient's index to its sample, and holds the level decoder
 * for processors without AVX2.
 */
#include "Decoder/LevelDecoder.h"

#include "Decoder/LevelTables.h"
#include "Syntax/Codebooks.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Decoder/LevelDecoding.h"

namespace ProResDecoder {

// Set pads the table by kMaxStep places for each unchecked step, so a longer step could read past
// its end.
static_assert([] {
    uint32_t longest = 0;
    for (const PairTable& table : kPairTables)
        for (const PairEntry& entry : table)
            longest = std::max<uint32_t>(longest, entry.step);
    return longest;
}() == CoefficientPlaces::kMaxStep);

constinit const LevelDecoder kLevelDecoderSSE2 = {DecodeSlices};

void CoefficientPlaces::Set(const uint8_t* scan, uint32_t scanLength, uint32_t blocks,
                            uint32_t blockDistance) {
    blockCount = blocks;
    count = blocks * scanLength;
    isReduced = scanLength < kBlockSamples;
    uint16_t* offset = offsets;
    // With 4 blocks, indices 0 to 3 are scan[0] of each block, and index 4 is scan[1] of the
    // first.
    for (uint32_t i = 0; i < scanLength; ++i)
        for (uint32_t block = 0; block < blocks; ++block)
            *offset++ = uint16_t(block * blockDistance + scan[i]);
    std::fill_n(offset, kMaxStep * kStepsUnchecked, uint16_t(kNowhere));
}

} // namespace ProResDecoder
