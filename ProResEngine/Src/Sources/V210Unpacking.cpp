/*
 * Widens packed 10-bit 4:2:2 samples to 16-bit words, keeping their order. UnpackV210Rows picks a
 * group kernel for the processor once, on its first call, and passes it to UnpackRow for each row.
 * UnpackRow writes whole groups of six pixels straight to the output and takes a partial last
 * group through a buffer.
 */
#include "Sources/V210Unpacking.h"

#include "Common/VectorPixels.h"
#include "Syntax/PixelFormats.h"
#include <Processor/InstructionSet.h>

#include <cstdlib>
#include <cstring>

namespace ProResEncoder {
namespace {

constexpr int32_t kGroupPixels = 6;
constexpr int32_t kV210GroupBytes = 16;
constexpr int32_t kV216GroupBytes = 24;

struct SixPixels {
    __m128i first;  // eight samples
    __m128i second; // four
};

// Each word holds three samples, the first one lowest; they become the upper 10 bits of 16.
SixPixels UnpackV210Group(const uint8_t* src) {
    const __m128i words = Load16Bytes(src);
    const __m128i sample0 = _mm_and_si128(_mm_slli_epi32(words, 6), _mm_set1_epi32(0xFFC0));
    const __m128i sample1 = _mm_slli_epi32(_mm_srli_epi32(words, 10), 22);
    const __m128i sample2 = _mm_and_si128(_mm_srli_epi32(words, 14), _mm_set1_epi32(0xFFC0));
    const __m128i samples01 = _mm_or_si128(sample0, sample1);
    // Three samples and an empty one for every word; the shifts close the gaps.
    const auto joinWords = [](__m128i triples) {
        // Moves the upper triple down by one word, so that its first sample fills the empty fourth
        // one: a b c 0 d e f 0 becomes a b c d e f 0 0.
        const __m128i upper = _mm_unpackhi_epi64(_mm_setzero_si128(), triples);
        return _mm_or_si128(_mm_move_epi64(triples), _mm_srli_si128(upper, 2));
    };
    const __m128i lower = joinWords(_mm_unpacklo_epi32(samples01, sample2));
    const __m128i upper = joinWords(_mm_unpackhi_epi32(samples01, sample2));
    return {_mm_or_si128(lower, _mm_slli_si128(upper, 12)), _mm_srli_si128(upper, 4)};
}

void UnpackRow(V210GroupKernel* unpackGroups, const uint8_t* src, uint8_t* dst, int32_t width) {
    const int32_t groups = width / kGroupPixels, rest = width % kGroupPixels;
    unpackGroups(src, dst, groups);
    if (rest > 0) {
        // The kernel writes 24 bytes even for a partial group, which could pass the end of the
        // row. With a width of 8, two pixels are left over, and only (2 + 1) / 2 * 8 = 8 bytes are
        // copied.
        uint8_t group[kV216GroupBytes];
        unpackGroups(src + groups * kV210GroupBytes, group, 1);
        std::memcpy(dst + groups * kV216GroupBytes, group, size_t(rest + 1) / 2 * 8);
    }
}

} // namespace

void UnpackV210GroupsSSE2(const uint8_t* src, uint8_t* dst, int32_t groups) {
    for (; groups > 0; --groups, src += kV210GroupBytes, dst += kV216GroupBytes) {
        const SixPixels pixels = UnpackV210Group(src);
        Store16Bytes(dst, pixels.first);
        Store8Bytes(dst + 16, pixels.second);
    }
}

void UnpackV210Rows(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                    int32_t width, int32_t rows, uint32_t) {
    static V210GroupKernel* const unpackGroups =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::SSE2
            ? UnpackV210GroupsSSE2
        : Processor::HasFastAVX512() ? UnpackV210GroupsAVX512
                                     : UnpackV210GroupsAVX2;
    // Row bytes may be negative, so the length counts without its sign; 64 bits keep the negation
    // of INT32_MIN from overflowing.
    if (std::abs(int64_t(srcRowBytes)) <
        ProResPixelFormat::MinRowBytes(ProResPixelFormat::kV210, uint32_t(width)))
        return;
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { UnpackRow(unpackGroups, from, to, width); });
}

} // namespace ProResEncoder
