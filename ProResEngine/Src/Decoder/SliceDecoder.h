// Decodes slices and stores their pixels.
#pragma once

#include "Decoder/LevelDecoder.h"
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/Macroblock.h"

#include <cstdint>
#include <limits>
#include <span>

namespace ProResDecoder {

// The sizes of slices have 16 bits.
inline constexpr int32_t kMaxSliceBytes = std::numeric_limits<uint16_t>::max();

// What slices of one context share, and the memory that they work in.
struct alignas(64) SliceState {
    uint16_t lumaMatrix[64]; // scaled by the quantiser
    uint16_t chromaMatrix[64];
    uint32_t quantiser = 0; // 0: not scaled yet

    // By the slice's width: 1, 2, 4 and 8 macroblocks.
    const uint8_t* scan = nullptr;
    uint32_t scanLength = 0;
    int32_t blocksPerMacroblock = 0;
    CoefficientPlaces lumaPlaces[ProResCodec::kLog2MaxSliceWidth + 1];
    CoefficientPlaces chromaPlaces[ProResCodec::kLog2MaxSliceWidth + 1];

    struct Slice {
        alignas(64) int16_t coefficients[2 * ProResCodec::kMaxSliceCoefficients];
        uint8_t data[kMaxSliceBytes + 4 * kPartPadding]; // its parts
    };
    Slice slices[kSlicesTogether];
    alignas(64) int16_t samples[ProResCodec::kMaxBlocksPerMacroblock * ProResCodec::kBlockSamples];
    // Of a macroblock that the picture's right edge cuts: 16 rows of the largest pixels.
    alignas(64) uint8_t edge[16 * 16 * 16];
};

struct SliceHeader {
    uint32_t headerBytes;
    uint32_t quantiser; // the scale itself
    uint32_t lumaBytes;
    uint32_t cbBytes;
    uint32_t crBytes;
    uint32_t alphaBytes;
};

// False when the slice is invalid.
bool ParseSliceHeader(const SliceJob& job, SliceHeader& header);

struct DecodedSlices {
    bool isIntact;
    bool isOpaque;
};

// Any number of one macroblock row, all placed. Those with a damaged header aren't stored.
DecodedSlices DecodeSlices(SliceState& state, std::span<SliceJob> jobs);

} // namespace ProResDecoder
