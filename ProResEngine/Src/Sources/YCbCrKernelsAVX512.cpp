// The kernel of "v216" for processors with AVX-512: two rows at a time.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Sources/YCbCrKernels.h"

#include "Syntax/Macroblock.h"

#include <cstddef>

namespace {

// Where the samples of two rows lie, 32 a row: those of one block's upper row, its lower one, then
// the other block's.
struct alignas(64) TwoBlocks {
    uint16_t samples[32];
};
constexpr TwoBlocks FindSamples(int firstOfLeft, int firstOfRight, int distance) {
    TwoBlocks blocks{};
    for (int i = 0; i < 32; ++i)
        blocks.samples[i] =
            uint16_t((i < 16 ? firstOfLeft : firstOfRight) + i / 8 % 2 * 32 + i % 8 * distance);
    return blocks;
}
constexpr TwoBlocks kLuma = FindSamples(1, 17, 2), kChroma = FindSamples(0, 2, 4);

} // namespace

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

namespace {

// 16-bit code values, rounded half up to 12 bits.
__m512i LoadRow(const uint8_t* src) {
    const __m512i samples = _mm512_adds_epu16(_mm512_loadu_si512(src), _mm512_set1_epi16(8));
    return _mm512_sub_epi16(_mm512_srli_epi16(samples, 4), _mm512_set1_epi16(2048));
}

void StoreTwoBlocks(int16_t* blocks, __m512i samples) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(blocks), _mm512_castsi512_si256(samples));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(blocks + ProResCodec::kBlockSamples),
                        _mm512_extracti64x4_epi64(samples, 1));
}

} // namespace

void ProResEncoder::ConvertV216Block422AVX512(const uint8_t* src, int32_t rowBytes, int16_t* blocks,
                                              uint32_t) {
    using ProResCodec::kBlockSamples;
    const __m512i luma = _mm512_load_si512(kLuma.samples);
    const __m512i chroma = _mm512_load_si512(kChroma.samples);
    for (int32_t half = 0; half < 2; ++half, blocks += 2 * kBlockSamples)
        for (int32_t row = 0; row < 8; row += 2, src += 2 * ptrdiff_t(rowBytes)) {
            const __m512i upper = LoadRow(src), lower = LoadRow(src + rowBytes);
            StoreTwoBlocks(blocks + 8 * row, _mm512_permutex2var_epi16(upper, luma, lower));
            StoreTwoBlocks(blocks + 4 * kBlockSamples + 8 * row,
                           _mm512_permutex2var_epi16(upper, chroma, lower));
        }
}

#include <Processor/EndAVX2.h>
