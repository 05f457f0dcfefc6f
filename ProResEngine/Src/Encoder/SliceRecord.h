// One slice of a picture: its coefficients, its coded data and what rate control knows of it.
#pragma once

#include "Common/AlignedBuffer.h"
#include "Syntax/Macroblock.h"
#include "Syntax/ScanTables.h"

#include <cstdint>

enum ProResPlane : uint32_t { kPlaneY, kPlaneCb, kPlaneCr, kPlaneCount };

// What the slice coder counts of a plane; the size at coarser quantisers is predicted from it.
struct ProResPlaneStatistics {
    uint32_t nonzeroDc;      // DC codes with a value other than 0
    uint32_t levelCounts[8]; // AC levels that stay nonzero when the quantiser grows by 3^k
    uint32_t dcBits;
    uint32_t acBits;
    uint32_t runBits; // part of acBits
};

struct ProResPlaneSizes {
    int32_t plane[kPlaneCount];
    int32_t total;
};

// A search for a coarser quantiser triples the scale until it passes the largest: at most so often.
inline constexpr uint32_t kSearchSteps = 6;

struct ProResSliceRecord {
    // Set with the picture's layout.
    uint32_t mbX = 0;             // its first macroblock column
    uint32_t log2Width = 0;       // in macroblocks
    uint32_t log2ChromaWidth = 0; // a chroma plane has 2 << log2ChromaWidth blocks
    uint32_t blocksPerMacroblock = 8;
    uint32_t headerBytes = 6; // 8 with alpha
    const uint8_t* scan = ProResCodec::kProgressiveScan;
    int16_t* keptCoefficients = nullptr; // where they stay when several passes need them

    int16_t* coefficients = nullptr; // Y', Cb, then Cr, each in coding order

    uint8_t* alphaData = nullptr;
    uint32_t alphaCapacity = 0;
    uint32_t alphaBytes = 0;

    AlignedBuffer<uint8_t> codedData; // slice header, then Y', Cb and Cr data
    uint32_t codedBytes = 0;
    uint32_t planeBytes[kPlaneCount] = {};
    ProResPlaneStatistics statistics[kPlaneCount] = {};

    uint32_t mode = 0;      // 4: find a quantiser within the budget
    bool writeBits = false; // false: measure only
    uint32_t quantiser = 1;
    uint32_t matrixIndex = 0;

    int32_t budget = 0;         // hard limit of the plane data, slice header excluded
    int32_t share = 0;          // what the slice's own search aims at
    int32_t minBytes = 0;       // its DC codes alone
    uint32_t smallFromStep = 0; // of the search: it keeps the quantiser of the step before
    ProResPlaneSizes results[kSearchSteps + 1] = {}; // at the scale times 3^k
};

// Of one plane.
inline uint32_t BlockCount(const ProResSliceRecord& slice, uint32_t plane) {
    return plane == kPlaneY ? ProResCodec::kLumaBlocks << slice.log2Width
                            : 2u << slice.log2ChromaWidth;
}

// Of all planes.
inline uint32_t CoefficientCount(const ProResSliceRecord& slice) {
    return (slice.blocksPerMacroblock * ProResCodec::kBlockSamples) << slice.log2Width;
}
