#include "Entropy/NonZeroCoefficients.h"

#include "Syntax/Zigzag.h"

#include <array>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

// By block row and the set of its columns: the same set as zigzag indexes.
constexpr auto kRowSets = [] {
    std::array<std::array<uint64_t, 256>, 8> sets{};
    for (uint32_t k = 0; k < 64; ++k) {
        const uint32_t row = kZigzagToNatural[k] / 8;
        const uint32_t column = kZigzagToNatural[k] % 8;
        for (uint32_t columns = 0; columns < 256; ++columns)
            sets[row][columns] |= uint64_t{columns >> column & 1} << k;
    }
    return sets;
}();

// The zigzag indexes where find(row) isn't 0.
template<class Find>
uint64_t FindInRows(const int16_t* block, Find find) {
    const __m128i* rows = reinterpret_cast<const __m128i*>(block);
    uint64_t found = 0;
    for (int row = 0; row < 8; row += 2) {
        // Saturation keeps what isn't 0 from becoming 0.
        const __m128i pair = _mm_packs_epi16(find(_mm_loadu_si128(rows + row)),
                                             find(_mm_loadu_si128(rows + row + 1)));
        const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(pair, _mm_setzero_si128()));
        found |= kRowSets[row][~zeros & 0xFF] | kRowSets[row + 1][~zeros >> 8 & 0xFF];
    }
    return found;
}

} // namespace

uint64_t FindNonZeroScalar(const int16_t* block, uint32_t step) {
    uint64_t found = 0;
    for (uint32_t k = 0; k < 64; ++k)
        found |= uint64_t{block[kZigzagToNatural[k] * step] != 0} << k;
    return found;
}

uint64_t FindNonZeroSSE2(const int16_t* block) {
    return FindInRows(block, [](__m128i row) { return row; });
}

uint64_t FindMagnitudesSSE2(const int16_t* block, int16_t smallest) {
    const __m128i above = _mm_set1_epi16(int16_t(smallest - 1));
    const __m128i below = _mm_set1_epi16(int16_t(1 - smallest));
    return FindInRows(block, [=](__m128i row) {
        return _mm_or_si128(_mm_cmpgt_epi16(row, above), _mm_cmplt_epi16(row, below));
    });
}

} // namespace JexJPEG::Impl
