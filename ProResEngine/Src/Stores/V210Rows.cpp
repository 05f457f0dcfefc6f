// Packs rows of "w216", 10-bit samples at the top of 16-bit words, into "v210".
#include "Stores/V210Rows.h"

#include "Common/VectorPixels.h"
#include "Stores/StoreTables.h"
#include "Syntax/PixelFormats.h"

#include <cstddef>
#include <cstring>

namespace ProResDecoder {
namespace {

constexpr int32_t kGroupPixels = 6;
constexpr int32_t kV210GroupBytes = 16;
constexpr int32_t kW216PairBytes = 8;
constexpr int32_t kW216GroupBytes = kGroupPixels / 2 * kW216PairBytes;

// Twelve samples become four words of three, the first one lowest.
__m128i PackGroup(const uint8_t* src) {
    const auto loadFour = [&](int32_t first) {
        return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(src + first * 2));
    };
    const __m128i triples01 = _mm_unpacklo_epi16(loadFour(0), loadFour(3));
    // The group ends with sample 11.
    const __m128i triples23 = _mm_unpacklo_epi16(loadFour(6), _mm_srli_epi64(loadFour(8), 16));
    const __m128i firstAndSecond = _mm_unpacklo_epi32(triples01, triples23);
    const __m128i third = _mm_unpackhi_epi32(triples01, triples23);

    const __m128i zero = _mm_setzero_si128();
    const __m128i bits0 = _mm_srli_epi32(_mm_unpacklo_epi16(firstAndSecond, zero), 6);
    const __m128i bits10 = _mm_slli_epi32(_mm_unpackhi_epi16(firstAndSecond, zero), 4);
    const __m128i bits20 = _mm_slli_epi32(_mm_unpacklo_epi16(third, zero), 14);
    return _mm_or_si128(_mm_or_si128(bits0, bits10), bits20);
}

void PackRow(V210GroupKernel* packGroups, const uint8_t* src, uint8_t* dst, int32_t width) {
    const int32_t groups = width / kGroupPixels, rest = width % kGroupPixels;
    packGroups(src, dst, groups);
    if (rest > 0) {
        // Black follows the last pair. That is whole also where the picture ends within it, since
        // its left pixel needs both Cb and Cr.
        uint16_t group[] = {0x8000, 0x1000, 0x8000, 0x1000, 0x8000, 0x1000,
                            0x8000, 0x1000, 0x8000, 0x1000, 0x8000, 0x1000};
        std::memcpy(group, src + ptrdiff_t{groups} * kW216GroupBytes,
                    size_t(rest + 1) / 2 * kW216PairBytes);
        packGroups(reinterpret_cast<const uint8_t*>(group),
                   dst + ptrdiff_t{groups} * kV210GroupBytes, 1);
    }
}

} // namespace

void PackV210GroupsSSE2(const uint8_t* src, uint8_t* dst, int32_t groups) {
    for (; groups > 0; --groups, src += kW216GroupBytes, dst += kV210GroupBytes)
        Store16Bytes(dst, PackGroup(src));
}

void PackW216RowsToV210(const uint8_t* src, int32_t srcStride, uint8_t* dst, int32_t dstStride,
                        int32_t width, int32_t rows, Processor::InstructionSet instructionSet) {
    using namespace ProResPixelFormat;
    V210GroupKernel* const packGroups =
        instructionSet == Processor::InstructionSet::AVX2 ? PackV210GroupsAVX2 : PackV210GroupsSSE2;
    if (dstStride < MinRowBytes(kV210, uint32_t(width)))
        return;
    for (int32_t row = 0; row < rows; ++row)
        PackRow(packGroups, src + ptrdiff_t{row} * srcStride, dst + ptrdiff_t{row} * dstStride,
                width);
}

} // namespace ProResDecoder
