// The form for processors with AVX2, where one shuffle finds the bytes of eight samples.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Sources/V210Unpacking.h"

#include "Common/VectorPixels.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

// A sample's ten bits lie in two neighbouring bytes, from bit 0, 2 or 4 on. A product shifts them
// to the top of their word.
void ProResEncoder::UnpackV210GroupsAVX2(const uint8_t* src, uint8_t* dst, int32_t groups) {
    const __m128i firstBytes = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 4, 5, 5, 6, 6, 7, 8, 9, 9, 10);
    const __m128i firstShifts = _mm_setr_epi16(64, 16, 4, 64, 16, 4, 64, 16);
    const __m128i lastBytes =
        _mm_setr_epi8(10, 11, 12, 13, 13, 14, 14, 15, -1, -1, -1, -1, -1, -1, -1, -1);
    const __m128i lastShifts = _mm_setr_epi16(4, 64, 16, 4, 0, 0, 0, 0);
    const __m128i tenBits = _mm_set1_epi16(int16_t(0xFFC0));
    for (; groups > 0; --groups, src += 16, dst += 24) {
        const __m128i group = Load16Bytes(src);
        const __m128i first = _mm_mullo_epi16(_mm_shuffle_epi8(group, firstBytes), firstShifts);
        const __m128i last = _mm_mullo_epi16(_mm_shuffle_epi8(group, lastBytes), lastShifts);
        Store16Bytes(dst, _mm_and_si128(first, tenBits));
        Store8Bytes(dst + 16, _mm_and_si128(last, tenBits));
    }
}

#include <Processor/EndAVX2.h>
