// How a frame is cut: into one picture or two fields, a picture into macroblock rows, a row into
// slices.
#pragma once

#include "Syntax/Macroblock.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace ProResCodec {

constexpr uint32_t MacroblocksAcross(uint32_t pixels) {
    return (pixels + kMacroblockSize - 1) / kMacroblockSize;
}

// A row has slices of the largest width, then one for each set bit of the rest.
constexpr uint32_t SlicesPerRow(uint32_t macroblocks, uint32_t log2SliceWidth) {
    const uint32_t rest = macroblocks & ((1u << log2SliceWidth) - 1);
    return (macroblocks >> log2SliceWidth) + uint32_t(std::popcount(rest));
}

// Of the slice that starts with `macroblocksLeft` still to come.
constexpr uint32_t SliceWidth(uint32_t macroblocksLeft, uint32_t log2SliceWidth) {
    return std::min(1u << log2SliceWidth, std::bit_floor(macroblocksLeft));
}

// An interlaced frame holds two pictures; interlace mode 2 has the bottom field first.
constexpr uint32_t PictureCount(uint32_t interlaceMode) {
    return interlaceMode == 0 ? 1 : 2;
}

constexpr bool IsBottomField(uint32_t interlaceMode, uint32_t picture) {
    return interlaceMode != 0 && (interlaceMode == 2) != (picture == 1);
}

// The top field of an odd height has the larger half.
constexpr uint32_t FieldHeight(uint32_t frameHeight, bool isBottom) {
    return (frameHeight + !isBottom) / 2;
}

} // namespace ProResCodec
