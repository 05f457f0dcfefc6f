// Two groups at once, one in each half of the vectors.
#include "Stores/V210Rows.h"

#include "Common/VectorPixels.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace ProResDecoder {
namespace {

// 16 bytes of each group.
__m256i LoadTwo(const uint8_t* first, const uint8_t* second) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(Load16Bytes(first)), Load16Bytes(second),
                                   1);
}

__m256i PackTwoGroups(const uint8_t* first, const uint8_t* second) {
    // The first two samples of each word side by side, and the third alone: of the words 0 and 1
    // from the samples 0 to 7, of the words 2 and 3 from the samples 4 to 11.
    const __m256i lowPairs = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(0, 1, 2, 3, 6, 7, 8, 9, -1, -1, -1, -1, -1, -1, -1, -1));
    const __m256i highPairs = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 4, 5, 6, 7, 10, 11, 12, 13));
    const __m256i lowThirds = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(4, 5, -1, -1, 10, 11, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
    const __m256i highThirds = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 8, 9, -1, -1, 14, 15, -1, -1));

    const __m256i low = _mm256_srli_epi16(LoadTwo(first, second), 6);
    const __m256i high = _mm256_srli_epi16(LoadTwo(first + 8, second + 8), 6);
    const __m256i pairs =
        _mm256_or_si256(_mm256_shuffle_epi8(low, lowPairs), _mm256_shuffle_epi8(high, highPairs));
    const __m256i thirds =
        _mm256_or_si256(_mm256_shuffle_epi8(low, lowThirds), _mm256_shuffle_epi8(high, highThirds));
    const __m256i joined = _mm256_madd_epi16(pairs, _mm256_set1_epi32(1 << 26 | 1));
    return _mm256_or_si256(joined, _mm256_slli_epi32(thirds, 20));
}

} // namespace

void PackV210GroupsAVX2(const uint8_t* src, uint8_t* dst, int32_t groups) {
    for (; groups >= 2; groups -= 2, src += 48, dst += 32)
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(dst), PackTwoGroups(src, src + 24));
    if (groups > 0)
        Store16Bytes(dst, _mm256_castsi256_si128(PackTwoGroups(src, src)));
}

} // namespace ProResDecoder

#include <Processor/EndAVX2.h>
