// Makes stores, and their entries in the tables, of layouts. A layout is a type with its format and
// a function Write() that puts a SampleRow into the output.
#pragma once

#include "Common/VectorPixels.h"
#include "Stores/SampleRow.h"
#include "Stores/StoreTables.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <emmintrin.h>

namespace ProResDecoder {

template<typename Layout, uint32_t ChromaFormat, bool HasAlpha, int32_t Width = 8,
         int32_t Height = 8>
void StoreMacroblock(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
                     const uint8_t* alpha, uint32_t alphaStride, uint32_t /*matrix*/,
                     const uint8_t* /*table*/) {
    using Row = SampleRow<ChromaFormat, HasAlpha, Width, Height>;
    for (int32_t row = 0; row < rows; ++row)
        Layout::Write(dst + ptrdiff_t{row} * dstStride, Row(blocks, alpha, alphaStride, row));
}

template<typename Layout, uint32_t ChromaFormat, bool HasAlpha, uint8_t HReduction = 0,
         uint8_t VReduction = 0>
constexpr StoreMember MakeMember() {
    constexpr PixelStore* store =
        StoreMacroblock<Layout, ChromaFormat, HasAlpha, (8 >> HReduction), (8 >> VReduction)>;
    return {Layout::kFormat, ChromaFormat, HReduction, VReduction, HasAlpha, false, store, store};
}

// How vectors reach the output.
struct OrdinaryOutput {
    static void Store(uint8_t* dst, __m128i value) { Store16Bytes(dst, value); }
};

// Leaves the caches to what the decoder reads again; the output has to be aligned.
struct StreamingOutput {
    static void Store(uint8_t* dst, __m128i value) {
        _mm_stream_si128(reinterpret_cast<__m128i*>(dst), value);
    }
};

// Other output gets ordinary stores: streaming it four bytes at a time takes far longer.
template<template<typename Output> typename Layout, uint32_t ChromaFormat, bool HasAlpha>
constexpr StoreMember MakeStreamingMember() {
    StoreMember member = MakeMember<Layout<OrdinaryOutput>, ChromaFormat, HasAlpha>();
    member.streaming = true;
    member.alignedStore = StoreMacroblock<Layout<StreamingOutput>, ChromaFormat, HasAlpha>;
    return member;
}

// At every size whose blocks have at least two rows of two samples.
template<typename Layout, uint32_t ChromaFormat, bool HasAlpha>
constexpr std::array<StoreMember, 7> MakeMembersBySize() {
    return {
        MakeMember<Layout, ChromaFormat, HasAlpha, 0, 0>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 0, 1>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 1, 0>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 1, 1>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 1, 2>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 2, 1>(),
        MakeMember<Layout, ChromaFormat, HasAlpha, 2, 2>(),
    };
}

template<size_t... Sizes>
constexpr auto JoinMembers(const std::array<StoreMember, Sizes>&... lists) {
    std::array<StoreMember, (Sizes + ...)> members{};
    StoreMember* end = members.data();
    ((end = std::copy(lists.begin(), lists.end(), end)), ...);
    return members;
}

} // namespace ProResDecoder
