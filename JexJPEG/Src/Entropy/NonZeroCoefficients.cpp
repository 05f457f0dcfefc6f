#include "Entropy/NonZeroCoefficients.h"

#include "Parsing/Zigzag.h"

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

} // namespace

uint64_t FindNonZeroScalar(const int16_t* block, uint32_t step) {
    uint64_t found = 0;
    for (uint32_t k = 0; k < 64; ++k)
        found |= uint64_t{block[kZigzagToNatural[k] * step] != 0} << k;
    return found;
}

uint64_t FindNonZeroSSE2(const int16_t* block) {
    const __m128i* rows = reinterpret_cast<const __m128i*>(block);
    uint64_t found = 0;
    for (int row = 0; row < 8; row += 2) {
        // Saturation keeps what isn't 0 from becoming 0.
        const __m128i pair =
            _mm_packs_epi16(_mm_loadu_si128(rows + row), _mm_loadu_si128(rows + row + 1));
        const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(pair, _mm_setzero_si128()));
        found |= kRowSets[row][~zeros & 0xFF] | kRowSets[row + 1][~zeros >> 8 & 0xFF];
    }
    return found;
}

} // namespace JexJPEG::Impl
