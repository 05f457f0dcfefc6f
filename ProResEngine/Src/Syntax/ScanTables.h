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

template<int BlockWidth, int Length>
inline constexpr ReducedScan<Length, BlockWidth> kProgressive{kProgressiveScan};
template<int BlockWidth, int Length>
inline constexpr ReducedScan<Length, BlockWidth> kInterlaced{kInterlacedScan};

// Blocks of (8 >> h) x (8 >> v) samples. In no other shape do the kept coefficients come first.
struct BlockShapeScan {
    bool isInterlaced;
    uint8_t h;
    uint8_t v;
    ScanTable scan;
};
inline constexpr BlockShapeScan kBlockShapeScans[] = {
    {false, 0, 0, {kProgressiveScan, 64}},
    {false, 0, 1, {kProgressive<8, 32>.positions, 32}},
    {false, 1, 1, {kProgressive<4, 16>.positions, 16}},
    {false, 1, 2, {kProgressive<4, 8>.positions, 8}},
    {false, 2, 2, {kProgressive<2, 4>.positions, 4}},
    {false, 2, 3, {kProgressive<2, 2>.positions, 2}},
    {false, 3, 3, {kProgressive<1, 1>.positions, 1}},
    {true, 0, 0, {kInterlacedScan, 64}},
    {true, 1, 0, {kInterlaced<4, 32>.positions, 32}},
    {true, 1, 1, {kInterlaced<4, 16>.positions, 16}},
    {true, 2, 1, {kInterlaced<2, 8>.positions, 8}},
    {true, 2, 2, {kInterlaced<2, 4>.positions, 4}},
    {true, 3, 2, {kInterlaced<1, 2>.positions, 2}},
    {true, 3, 3, {kInterlaced<1, 1>.positions, 1}},
};

constexpr ScanTable SelectBlockShapeScan(uint32_t interlaceMode, uint32_t h, uint32_t v) {
    if (interlaceMode <= 2)
        for (const BlockShapeScan& entry : kBlockShapeScans)
            if (entry.isInterlaced == (interlaceMode != 0) && entry.h == h && entry.v == v)
                return entry.scan;
    return {nullptr, 0};
}

// One field already has half the frame's rows.
constexpr uint32_t VerticalReduction(uint32_t interlaceMode, uint32_t level) {
    return interlaceMode != 0 && level > 0 ? level - 1 : level;
}

// Reduction level 0 is the full 8 x 8 block, level 3 its smallest form.
constexpr ScanTable SelectScanTable(uint32_t interlaceMode, uint32_t level) {
    return SelectBlockShapeScan(interlaceMode, level, VerticalReduction(interlaceMode, level));
}

} // namespace ProResCodec
