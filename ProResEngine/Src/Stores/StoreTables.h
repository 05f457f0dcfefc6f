// The pixel stores by family. Each family lists its members; the selection searches the lists.
#pragma once

#include "ProResEngine/ProResDecoder.h"
#include <Processor/InstructionSet.h>

#include <cstdint>
#include <span>

namespace ProResDecoder {

struct StoreMember {
    uint32_t storeFormat;
    uint32_t chromaFormat;
    uint8_t hReduction;
    uint8_t vReduction;
    bool alpha;               // reads the alpha plane
    bool streaming;           // alignedStore writes past the caches; `store` never does
    PixelStore* store;        // for any output
    PixelStore* alignedStore; // may be the same
};

// Packed422Stores: "2vuy" with blocks 8 and 4 wide, "v216", "w216". YCbCrAStores: "v408", "r408"
// and "y408" with blocks 8 and 4 wide, "y416". FloatStores: "r4fl". SmallBlockStores: "2vuy",
// "r408" and "y408" with smaller blocks.
extern const std::span<const StoreMember> kPacked422Stores;
extern const std::span<const StoreMember> kYCbCrAStores;
extern const std::span<const StoreMember> kFloatStores;
extern const std::span<const StoreMember> kSmallBlockStores;

// 4:4:4 pictures to RGB. Whatever the instruction set, the members stand for the same layouts.
std::span<const StoreMember> SelectRgbStores(Processor::InstructionSet instructionSet);

// Converts the rows of a row buffer ("v216") into the output. Writes `width` pixels a row, no more.
using RowConverter = void(const uint8_t* src, int32_t srcStride, const uint8_t* alpha,
                          int32_t alphaStride, uint8_t* dst, int32_t dstStride, int32_t width,
                          int32_t rows, uint32_t matrix, const uint8_t* table);

struct RowConverterMember {
    uint32_t pixelFormat;
    bool alpha; // reads the alpha plane
    RowConverter* convert;
};

// AVX2 also allows the forms for AVX-512, where the processor runs them at full speed.
std::span<const RowConverterMember>
SelectRgbRowConverters(Processor::InstructionSet instructionSet);

// Packs "w216" rows. Writes nothing where the output's rows are too short or go upwards.
void PackW216RowsToV210(const uint8_t* src, int32_t srcStride, uint8_t* dst, int32_t dstStride,
                        int32_t width, int32_t rows, Processor::InstructionSet instructionSet);

} // namespace ProResDecoder
