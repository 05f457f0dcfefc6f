// A macroblock is 16 x 16 luma samples with their chroma, held as 8 x 8 blocks of 64 samples:
// four luma blocks (top left, top right, bottom left, bottom right), then Cb and Cr alternating
// (4:2:2: top, bottom; 4:4:4: top left, bottom left, top right, bottom right).
// A sample is the 12-bit video-range code value less 2048.
#pragma once

#include <cstdint>

namespace ProResCodec {

enum ChromaFormat : uint32_t { kChroma422 = 2, kChroma444 = 3 };

inline constexpr uint32_t kMacroblockSize = 16;
inline constexpr uint32_t kBlockSamples = 64;
inline constexpr uint32_t kLumaBlocks = 4;
inline constexpr uint32_t kMaxBlocksPerMacroblock = 12;
inline constexpr uint32_t kLog2MaxSliceWidth = 3; // macroblocks
inline constexpr uint32_t kMaxSliceCoefficients = (kMaxBlocksPerMacroblock * kBlockSamples)
                                                  << kLog2MaxSliceWidth;

constexpr uint32_t BlocksPerMacroblock(uint32_t chromaFormat) {
    return chromaFormat == kChroma422 ? 8 : 12;
}

} // namespace ProResCodec
