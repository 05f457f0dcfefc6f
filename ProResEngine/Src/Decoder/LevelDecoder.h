// Entropy decoding of coefficients. Three parts of slices are always decoded side by side, so that
// one goes on while another waits for its tables. Parts differ in length: with some slices at a
// time a finished one makes room for the next.
#pragma once

#include "Syntax/Macroblock.h"
#include <Processor/InstructionSet.h>

#include <cstdint>

namespace ProResDecoder {

// Readers load whole words, and must find zeros behind a part.
inline constexpr uint32_t kPartPadding = 32;

// Coefficients of a part are coded by scan position, and for each of them block by block: index k
// stands for block k % blockCount and scan position k / blockCount.
struct CoefficientPlaces {
    // A code from the tables steps so far at most. Places behind the last one lead to kNowhere,
    // which spares a check for each coefficient.
    static constexpr uint32_t kMaxStep = 124;
    static constexpr uint32_t kStepsUnchecked = 4;
    static constexpr uint32_t kMaxCount =
        ProResCodec::kBlockSamples * (ProResCodec::kLumaBlocks << ProResCodec::kLog2MaxSliceWidth);

    uint32_t blockCount = 0;
    uint32_t count = 0; // blockCount * scan length
    bool isReduced = false;
    uint16_t offsets[kMaxCount + kMaxStep * kStepsUnchecked]; // in samples, from the first block

    // `blockDistance` is the number of samples from a block of the part to its next one.
    void Set(const uint8_t* scan, uint32_t scanLength, uint32_t blocks, uint32_t blockDistance);
};

// In samples, from the first block of any part.
inline constexpr uint32_t kNowhere = ProResCodec::kMaxSliceCoefficients;

struct SlicePart {
    const uint8_t* data; // kPartPadding zeros behind it
    uint32_t size;
    int16_t* coefficients; // all 0; up to kNowhere they can be written
    const CoefficientPlaces* places;
};

struct SliceParts {
    SlicePart parts[3]; // Y', Cb, Cr
    // An answer: false when one of them is damaged, by an impossible code or one that the data cut.
    // What came before it has been decoded.
    bool isIntact;
};

inline constexpr uint32_t kSlicesTogether = 4;

struct LevelDecoder {
    // 1 to kSlicesTogether slices.
    void (*decode)(SliceParts* slices, uint32_t count);
};

extern const LevelDecoder kLevelDecoderSSE2;
extern const LevelDecoder kLevelDecoderAVX2;

inline const LevelDecoder& SelectLevelDecoder(Processor::InstructionSet instructionSet) {
    return instructionSet == Processor::InstructionSet::AVX2 ? kLevelDecoderAVX2
                                                             : kLevelDecoderSSE2;
}

} // namespace ProResDecoder
