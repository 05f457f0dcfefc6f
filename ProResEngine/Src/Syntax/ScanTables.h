// The order in which a block's coefficients are coded, and its reductions for smaller decodes.
#pragma once

#include <cstdint>

namespace ProResCodec {

struct ScanTable {
    const uint8_t* positions; // scan position -> raster index in the (reduced) block; null: none
    uint32_t length;
};

inline constexpr uint8_t kProgressiveScan[64] = {
    0,  1,  8,  9,  2,  3,  10, 11, 16, 17, 24, 25, 18, 19, 26, 27, 4,  5,  12, 20, 13, 6,
    7,  14, 21, 28, 29, 22, 15, 23, 30, 31, 32, 33, 40, 48, 41, 34, 35, 42, 49, 56, 57, 50,
    43, 36, 37, 44, 51, 58, 59, 52, 45, 38, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63,
};

inline constexpr uint8_t kInterlacedScan[64] = {
    0,  8,  1,  9,  16, 24, 17, 25, 2,  10, 3,  11, 18, 26, 19, 27, 32, 40, 33, 34, 41, 48,
    56, 49, 42, 35, 43, 50, 57, 58, 51, 59, 4,  12, 5,  6,  13, 20, 28, 21, 14, 7,  15, 22,
    29, 36, 44, 37, 30, 23, 31, 38, 45, 52, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63,
};

// A reduced scan is the start of the full one, renumbered for a narrower block.
template<int Length, int BlockWidth>
struct ReducedScan {
    uint8_t positions[Length] = {};
    constexpr explicit ReducedScan(const uint8_t (&full)[64]) {
        for (int i = 0; i < Length; ++i)
            positions[i] = uint8_t(full[i] / 8 * BlockWidth + full[i] % 8);
    }
};

inline constexpr ReducedScan<16, 4> kProgressiveScan4x4{kProgressiveScan};
inline constexpr ReducedScan<4, 2> kProgressiveScan2x2{kProgressiveScan};
inline constexpr ReducedScan<32, 4> kInterlacedScan4x8{kInterlacedScan};
inline constexpr ReducedScan<8, 2> kInterlacedScan2x4{kInterlacedScan};
inline constexpr ReducedScan<2, 1> kInterlacedScan1x2{kInterlacedScan};

// Reduction level 0 is the full 8 x 8 block, level 3 its smallest form.
constexpr ScanTable SelectScanTable(uint32_t interlaceMode, uint32_t level) {
    constexpr ScanTable progressive[4] = {{kProgressiveScan, 64},
                                          {kProgressiveScan4x4.positions, 16},
                                          {kProgressiveScan2x2.positions, 4},
                                          {kProgressiveScan, 1}};
    constexpr ScanTable interlaced[4] = {{kInterlacedScan, 64},
                                         {kInterlacedScan4x8.positions, 32},
                                         {kInterlacedScan2x4.positions, 8},
                                         {kInterlacedScan1x2.positions, 2}};
    if (level > 3 || interlaceMode > 2)
        return {nullptr, 0};
    return interlaceMode == 0 ? progressive[level] : interlaced[level];
}

} // namespace ProResCodec
