#include "Dravik/HalfFloat.h"

#include "HalfFloatVectors.h"

#include <algorithm>

namespace Dravik {

namespace {

// Four numbers at a time; the last ones go through a buffer.
template<typename From, typename To, typename Convert>
void ConvertNumbers(const From* from, To* to, size_t count, Convert&& convert) {
    size_t i = 0;
    for (; i + 4 <= count; i += 4)
        convert(from + i, to + i);
    From last[4] = {};
    To converted[4];
    std::copy(from + i, from + count, last);
    convert(last, converted);
    std::copy_n(converted, count - i, to + i);
}

} // namespace

void ConvertHalfToFloat(const uint16_t* from, float* to, size_t count) {
    ConvertNumbers(from, to, count, [](const uint16_t* four, float* converted) {
        const __m128i halves = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(four));
        _mm_storeu_ps(converted, HalfToFloat(_mm_unpacklo_epi16(halves, _mm_setzero_si128())));
    });
}

void ConvertFloatToHalf(const float* from, uint16_t* to, size_t count) {
    ConvertNumbers(from, to, count, [](const float* four, uint16_t* converted) {
        StoreHalves(converted, FloatToHalf(_mm_loadu_ps(four)));
    });
}

} // namespace Dravik
