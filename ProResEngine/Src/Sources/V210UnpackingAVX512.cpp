// The form for processors with AVX-512: four groups at a time, as the AVX2 form takes one.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Sources/V210Unpacking.h"

namespace {

constexpr int32_t kGroups = 4;

struct alignas(64) Samples {
    uint8_t bytes[12 * kGroups][2];
    uint16_t shifts[12 * kGroups];
};
constexpr Samples kSamples = [] {
    Samples samples{};
    for (int i = 0; i < 12 * kGroups; ++i) {
        const int first = i / 3 * 4 + i % 3;
        samples.bytes[i][0] = uint8_t(first);
        samples.bytes[i][1] = uint8_t(first + 1);
        samples.shifts[i] = uint16_t(6 - 2 * (i % 3));
    }
    return samples;
}();

} // namespace

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

void ProResEncoder::UnpackV210GroupsAVX512(const uint8_t* src, uint8_t* dst, int32_t groups) {
    const __m512i firstBytes = _mm512_loadu_si512(kSamples.bytes);
    const __m512i firstShifts = _mm512_loadu_si512(kSamples.shifts);
    const __m512i lastBytes = _mm512_zextsi256_si512(
        _mm256_loadu_si256(reinterpret_cast<const __m256i*>(kSamples.bytes + 32)));
    const __m256i lastShifts =
        _mm256_loadu_si256(reinterpret_cast<const __m256i*>(kSamples.shifts + 32));
    const __m512i tenBits = _mm512_set1_epi16(int16_t(0xFFC0));
    for (; groups >= kGroups; groups -= kGroups, src += 16 * kGroups, dst += 24 * kGroups) {
        const __m512i words = _mm512_loadu_si512(src);
        const __m512i first =
            _mm512_sllv_epi16(_mm512_permutexvar_epi8(firstBytes, words), firstShifts);
        const __m256i last = _mm256_sllv_epi16(
            _mm512_castsi512_si256(_mm512_permutexvar_epi8(lastBytes, words)), lastShifts);
        _mm512_storeu_si512(dst, _mm512_and_si512(first, tenBits));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(dst + 64),
                            _mm256_and_si256(last, _mm512_castsi512_si256(tenBits)));
    }
    UnpackV210GroupsAVX2(src, dst, groups);
}

#include <Processor/EndAVX2.h>
