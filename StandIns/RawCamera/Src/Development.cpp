// Bilinear debayering. Beyond the edges rows and columns are mirrored, which keeps their colours.
#include "RawCamera/Mosaic.h"

#include <emmintrin.h>

namespace RawCamera {
namespace {

struct Neighbours {
    const uint16_t *above, *row, *below;
};

enum class RowKind { RedGreen, GreenBlue };

// One pixel, with the columns beside it.
void DevelopPixel(const Neighbours& rows, RowKind kind, int32_t x, int32_t left, int32_t right,
                  uint16_t* rgb) {
    const uint16_t sample = rows.row[x];
    const auto mean = [](uint32_t a, uint32_t b) { return uint16_t((a + b + 1) >> 1); };
    const uint16_t beside = mean(rows.row[left], rows.row[right]);
    const uint16_t aboveAndBelow = mean(rows.above[x], rows.below[x]);
    const int32_t own = kind == RowKind::RedGreen ? 0 : 2; // the colour that only such rows have
    if ((x & 1) != (kind == RowKind::GreenBlue)) {         // a green sample
        rgb[own] = beside;
        rgb[1] = sample;
        rgb[2 - own] = aboveAndBelow;
        return;
    }
    rgb[own] = sample;
    rgb[1] = uint16_t((rows.row[left] + rows.row[right] + rows.above[x] + rows.below[x] + 2) >> 2);
    rgb[2 - own] = uint16_t(
        (rows.above[left] + rows.above[right] + rows.below[left] + rows.below[right] + 2) >> 2);
}

__m128i Load(const uint16_t* samples) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(samples));
}

__m128i Select(__m128i mask, __m128i yes, __m128i no) {
    return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

// (a + b + c + d + 2) / 4: the mean of two means is one too large where both steps rounded up.
__m128i MeanOfFour(__m128i a, __m128i b, __m128i c, __m128i d) {
    const __m128i first = _mm_avg_epu16(a, b), second = _mm_avg_epu16(c, d);
    const __m128i rounded = _mm_or_si128(_mm_xor_si128(a, b), _mm_xor_si128(c, d));
    const __m128i excess =
        _mm_and_si128(_mm_and_si128(rounded, _mm_xor_si128(first, second)), _mm_set1_epi16(1));
    return _mm_sub_epi16(_mm_avg_epu16(first, second), excess);
}

// Writes two values behind the eighth pixel, which the next pixel overwrites.
void StoreEight(__m128i red, __m128i green, __m128i blue, uint16_t* rgb) {
    const auto storeTwo = [](__m128i pixels, uint16_t* to) {
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), pixels);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to + 3), _mm_unpackhi_epi64(pixels, pixels));
    };
    const __m128i zero = _mm_setzero_si128();
    const __m128i redGreen[] = {_mm_unpacklo_epi16(red, green), _mm_unpackhi_epi16(red, green)};
    const __m128i wideBlue[] = {_mm_unpacklo_epi16(blue, zero), _mm_unpackhi_epi16(blue, zero)};
    for (int half = 0; half < 2; ++half, rgb += 12) {
        storeTwo(_mm_unpacklo_epi32(redGreen[half], wideBlue[half]), rgb);
        storeTwo(_mm_unpackhi_epi32(redGreen[half], wideBlue[half]), rgb + 6);
    }
}

// Eight pixels at a time from column 1, an odd one; answers the first column that is left.
template<RowKind kind>
int32_t DevelopMiddle(const Neighbours& rows, int32_t width, uint16_t* rgb) {
    // Green samples stand in odd columns of red rows, the first lane here, and in even ones of
    // blue.
    const __m128i firstLanes = _mm_set1_epi32(0xffff);
    const __m128i greenLanes =
        kind == RowKind::RedGreen ? firstLanes : _mm_xor_si128(firstLanes, _mm_set1_epi32(-1));
    int32_t x = 1;
    for (; x + 8 < width; x += 8) { // one pixel stays, for the values that StoreEight adds
        const __m128i sample = Load(rows.row + x);
        const __m128i left = Load(rows.row + x - 1), right = Load(rows.row + x + 1);
        const __m128i above = Load(rows.above + x), below = Load(rows.below + x);
        const __m128i corners = MeanOfFour(Load(rows.above + x - 1), Load(rows.above + x + 1),
                                           Load(rows.below + x - 1), Load(rows.below + x + 1));
        const __m128i own = Select(greenLanes, _mm_avg_epu16(left, right), sample);
        const __m128i green = Select(greenLanes, sample, MeanOfFour(left, right, above, below));
        const __m128i other = Select(greenLanes, _mm_avg_epu16(above, below), corners);
        if constexpr (kind == RowKind::RedGreen)
            StoreEight(own, green, other, rgb + 3 * x);
        else
            StoreEight(other, green, own, rgb + 3 * x);
    }
    return x;
}

void DevelopRow(const Neighbours& rows, RowKind kind, int32_t width, uint16_t* rgb) {
    DevelopPixel(rows, kind, 0, 1, 1, rgb);
    int32_t x = kind == RowKind::RedGreen ? DevelopMiddle<RowKind::RedGreen>(rows, width, rgb)
                                          : DevelopMiddle<RowKind::GreenBlue>(rows, width, rgb);
    for (; x < width - 1; ++x)
        DevelopPixel(rows, kind, x, x - 1, x + 1, rgb + 3 * x);
    DevelopPixel(rows, kind, x, x - 1, x - 1, rgb + 3 * x);
}

} // namespace

void DevelopRows(const MosaicRows& mosaic, int32_t firstRow, int32_t rowCount, uint16_t* rgb,
                 ptrdiff_t step) {
    for (int32_t y = firstRow; y < firstRow + rowCount; ++y, rgb += step) {
        const uint16_t* row = mosaic.samples + mosaic.step * y;
        if (mosaic.filter == ColorFilter::None) {
            for (int32_t x = 0; x < mosaic.width; ++x)
                rgb[3 * x] = rgb[3 * x + 1] = rgb[3 * x + 2] = row[x];
            continue;
        }
        const uint16_t* above = y > 0 ? row - mosaic.step : row + mosaic.step;
        const uint16_t* below = y + 1 < mosaic.height ? row + mosaic.step : row - mosaic.step;
        DevelopRow({above, row, below}, y & 1 ? RowKind::GreenBlue : RowKind::RedGreen,
                   mosaic.width, rgb);
    }
}

} // namespace RawCamera
