/*
 * Works on 8-bit pictures made of a luma plane and a plane of interleaved U, V pairs: copies them
 * as they are, or splits the pairs into two planes, at full or at half size. The exported
 * functions check sizes, addresses and row bytes before they write, then go row by row. The row
 * helpers take 16 samples a step and finish the rest one by one; both loops have to give the same
 * bytes, so the scalar code rounds as the vector instructions do.
 */
#include "Plexar/BiPlanar.h"

#include "Plexar/Copy.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int32_t kSamplesAStep = 16;

// Unaligned, as a row may start at any address.
__m128i Load(const uint8_t* bytes) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
}

void Store(uint8_t* bytes, __m128i samples) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(bytes), samples);
}

// Rounds up like _mm_avg_epu8, so that the end of a row matches its vector part: 10 and 13 give
// 12.
uint8_t AverageOf(uint8_t first, uint8_t second) {
    return uint8_t((first + second + 1) / 2);
}

// The lower bytes of 16-bit words.
__m128i TakeLowerBytes(__m128i first, __m128i second) {
    // The pack saturates signed words: without the mask 0x0312 would become 255 and 0x8012 would
    // become 0, not 0x12.
    const __m128i lower = _mm_set1_epi16(0xFF);
    return _mm_packus_epi16(_mm_and_si128(first, lower), _mm_and_si128(second, lower));
}

void SplitPairs(const uint8_t* pairs, uint8_t* u, uint8_t* v, int32_t count) {
    int32_t i = 0;
    for (; i + kSamplesAStep <= count; i += kSamplesAStep) {
        // 32 bytes hold 16 pairs, with U in the lower byte of each word and V in the upper one.
        const __m128i first = Load(pairs + 2 * i), second = Load(pairs + 2 * i + kSamplesAStep);
        Store(u + i, TakeLowerBytes(first, second));
        Store(v + i, _mm_packus_epi16(_mm_srli_epi16(first, 8), _mm_srli_epi16(second, 8)));
    }
    for (; i < count; ++i) {
        u[i] = pairs[2 * i];
        v[i] = pairs[2 * i + 1];
    }
}

// Each sample from two side by side.
void HalveLuma(const uint8_t* samples, uint8_t* halved, int32_t count) {
    // The shift lays the second sample of a word over the first, so the lower byte becomes their
    // mean. The upper byte is only half the second sample, and TakeLowerBytes drops it.
    const auto average = [](__m128i pairs) {
        return _mm_avg_epu8(pairs, _mm_srli_epi16(pairs, 8));
    };
    int32_t i = 0;
    for (; i + kSamplesAStep <= count; i += kSamplesAStep)
        Store(halved + i, TakeLowerBytes(average(Load(samples + 2 * i)),
                                         average(Load(samples + 2 * i + kSamplesAStep))));
    for (; i < count; ++i)
        halved[i] = AverageOf(samples[2 * i], samples[2 * i + 1]);
}

// Each pair from two; the last one may stand alone.
void HalveAndSplitPairs(const uint8_t* pairs, uint8_t* u, uint8_t* v, int32_t count,
                        int32_t sourceCount) {
    // Two source pairs are a 32-bit word, and their average a 16-bit one.
    const auto average = [](const uint8_t* from) {
        const auto halve = [](__m128i words) {
            const __m128i pair = _mm_avg_epu8(words, _mm_srli_epi32(words, 16));
            // The signed pack keeps the 16 bits only when they are sign-extended: 0xFF80 passes as
            // -128, while 65408 would be cut to 0x7FFF.
            return _mm_srai_epi32(_mm_slli_epi32(pair, 16), 16); // as packing wants it
        };
        return _mm_packs_epi32(halve(Load(from)), halve(Load(from + kSamplesAStep)));
    };
    int32_t i = 0;
    // A step reads 32 source pairs. With 31 of them for 16 targets the second condition leaves the
    // work to the loop below, which copes with the lone pair.
    for (; i + kSamplesAStep <= count && 2 * (i + kSamplesAStep) <= sourceCount;
         i += kSamplesAStep) {
        const __m128i first = average(pairs + 4 * i), second = average(pairs + 4 * i + 32);
        Store(u + i, TakeLowerBytes(first, second));
        Store(v + i, _mm_packus_epi16(_mm_srli_epi16(first, 8), _mm_srli_epi16(second, 8)));
    }
    for (; i < count; ++i) {
        // Of 5 source pairs the third target takes the last one twice, and the mean of a sample
        // with itself is that sample.
        const int32_t next = std::min(2 * i + 1, sourceCount - 1);
        u[i] = AverageOf(pairs[4 * i], pairs[2 * next]);
        v[i] = AverageOf(pairs[4 * i + 1], pairs[2 * next + 1]);
    }
}

bool HoldsRow(const void* plane, int32_t rowBytes, int64_t used) {
    // A negative step counts by its size, so pictures may run upwards. Widening first keeps the
    // absolute value of the lowest int32_t defined.
    return plane && std::abs(int64_t(rowBytes)) >= used;
}

} // namespace

int32_t Plexar_CopyBiPlanar_8u(const uint8_t* const from[2], const int32_t fromRowBytes[2],
                               uint8_t* const to[2], const int32_t toRowBytes[2],
                               int32_t bytesPerRow, int32_t height) {
    // A chroma row holds whole pairs: 5 luma bytes go with 6 chroma bytes.
    const int64_t chromaBytes = int64_t(bytesPerRow) + bytesPerRow % 2;
    if (bytesPerRow < 1 || height < 1 || !HoldsRow(from[0], fromRowBytes[0], bytesPerRow) ||
        !HoldsRow(to[0], toRowBytes[0], bytesPerRow) ||
        !HoldsRow(from[1], fromRowBytes[1], chromaBytes) ||
        !HoldsRow(to[1], toRowBytes[1], chromaBytes))
        return kPlexar_Failed;
    // The checks above rule out what makes a plane copy fail, so only the second result is passed
    // on.
    Plexar_CopyPlane(from[0], fromRowBytes[0], to[0], toRowBytes[0], bytesPerRow, height);
    return Plexar_CopyPlane(from[1], fromRowBytes[1], to[1], toRowBytes[1], int32_t(chromaBytes),
                            height / 2 + height % 2);
}

template<int kHalf>
int32_t Plexar_ConvertNV12toYV12_SSE4(const uint8_t* luma, int32_t lumaRowBytes,
                                      const uint8_t* chroma, int32_t chromaRowBytes,
                                      uint8_t* const planes[3], const int32_t rowBytes[3],
                                      int32_t width, int32_t height) {
    static_assert(kHalf == 0 || kHalf == 1);
    constexpr int32_t kScale = 1 + kHalf;
    const int32_t pairs = width / 2 + width % 2;
    // At half size the source has twice the width, so its chroma row has as many pairs as the
    // target has pixels: a target 5 wide makes its 3 pairs from 5.
    const int32_t sourcePairs = kHalf ? width : pairs;
    if (width < 1 || height < 1 || !HoldsRow(luma, lumaRowBytes, int64_t(kScale) * width) ||
        !HoldsRow(chroma, chromaRowBytes, 2 * int64_t(sourcePairs)) ||
        !HoldsRow(planes[0], rowBytes[0], width) || !HoldsRow(planes[1], rowBytes[1], pairs) ||
        !HoldsRow(planes[2], rowBytes[2], pairs))
        return kPlexar_Failed;

    for (ptrdiff_t y = 0; y < height; ++y) {
        // Half size averages along the row only and skips every second row: target row 3 comes
        // from source row 6.
        const uint8_t* const source = luma + y * kScale * lumaRowBytes;
        uint8_t* const target = planes[0] + y * rowBytes[0];
        if constexpr (kHalf)
            HalveLuma(source, target, width);
        else
            std::copy_n(source, width, target);
    }
    // Rounds up without forming height + 1, which could overflow: 5 rows have 3 of chroma.
    for (ptrdiff_t y = 0; y < height / 2 + height % 2; ++y) {
        const uint8_t* const source = chroma + y * kScale * chromaRowBytes;
        uint8_t* const u = planes[1] + y * rowBytes[1];
        uint8_t* const v = planes[2] + y * rowBytes[2];
        if constexpr (kHalf)
            HalveAndSplitPairs(source, u, v, pairs, sourcePairs);
        else
            SplitPairs(source, u, v, pairs);
    }
    return kPlexar_Success;
}

// The body of the template is in this file, so other files can link to these two instantiations
// alone.
template QUON_API int32_t Plexar_ConvertNV12toYV12_SSE4<0>(const uint8_t*, int32_t, const uint8_t*,
                                                           int32_t, uint8_t* const[3],
                                                           const int32_t[3], int32_t, int32_t);
template QUON_API int32_t Plexar_ConvertNV12toYV12_SSE4<1>(const uint8_t*, int32_t, const uint8_t*,
                                                           int32_t, uint8_t* const[3],
                                                           const int32_t[3], int32_t, int32_t);
