#include "Plexar/Color.h"

#include "ColorMatrix.h"
#include "Transfer.h"

namespace Plexar {

namespace {

constexpr ColorPrimaries kRec709{0.640f, 0.330f, 0.300f, 0.600f, 0.150f, 0.060f};
constexpr ColorPrimaries kRec2020{0.708f, 0.292f, 0.170f, 0.797f, 0.131f, 0.046f};
constexpr double kWhiteX = 0.3127;
constexpr double kWhiteY = 0.3290;

ColorMatrix Invert(const ColorMatrix& matrix) {
    const auto& m = matrix.rows;
    const auto minor = [&](int row, int column) {
        const int r0 = (row + 1) % 3, r1 = (row + 2) % 3;
        const int c0 = (column + 1) % 3, c1 = (column + 2) % 3;
        return m[r0][c0] * m[r1][c1] - m[r0][c1] * m[r1][c0];
    };
    const double determinant =
        m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
    ColorMatrix inverse;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            inverse.rows[row][column] = minor(column, row) / determinant;
    return inverse;
}

// The light of R, G, B to CIE XYZ; white is D65.
ColorMatrix ToXYZ(const ColorPrimaries& primaries) {
    ColorMatrix colors;
    for (int i = 0; i < 3; ++i) {
        const double x = primaries[2 * i], y = primaries[2 * i + 1];
        colors.rows[0][i] = x / y;
        colors.rows[1][i] = 1;
        colors.rows[2][i] = (1 - x - y) / y;
    }
    const ColorMatrix inverse = Invert(colors);
    const double white[3] = {kWhiteX / kWhiteY, 1, (1 - kWhiteX - kWhiteY) / kWhiteY};
    for (int i = 0; i < 3; ++i) {
        double weight = 0;
        for (int j = 0; j < 3; ++j)
            weight += inverse.rows[i][j] * white[j];
        for (int row = 0; row < 3; ++row)
            colors.rows[row][i] *= weight;
    }
    return colors;
}

ColorMatrix Widen(const CSMatrix& matrix) {
    ColorMatrix result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            result.rows[row][column] = matrix.rows[row][column];
    return result;
}

CSMatrix Narrow(const ColorMatrix& matrix) {
    CSMatrix result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            result.rows[row][column] = float(matrix.rows[row][column]);
    return result;
}

} // namespace

PQColorSpace::PQColorSpace(bool rec2020, bool unused)
    : PQColorSpace(rec2020 ? kRec2020 : kRec709, unused) {}

PQColorSpace::PQColorSpace(const ColorPrimaries& primaries, bool)
    : mToRec709(Narrow(Invert(ToXYZ(kRec709)) * ToXYZ(primaries))) {}

void PQColorSpace::ConvertPixelsToRec709(const float* from, float* to, int32_t count, bool,
                                         const CSMatrix& matrix) const {
    const CSMatrix whole = Narrow(Widen(mToRec709) * Widen(matrix));
    const auto& m = whole.rows;
    // Columns for B, G and R, each in the order B G R.
    const __m128 blue = _mm_setr_ps(m[2][2], m[1][2], m[0][2], 0);
    const __m128 green = _mm_setr_ps(m[2][1], m[1][1], m[0][1], 0);
    const __m128 red = _mm_setr_ps(m[2][0], m[1][0], m[0][0], 0);
    const __m128 color = _mm_castsi128_ps(_mm_set_epi32(0, -1, -1, -1));
    for (int32_t i = 0; i < count; ++i) {
        const __m128 pixel = _mm_loadu_ps(from + 4 * ptrdiff_t(i));
        const __m128 light = DecodePQ(pixel);
        const __m128 b = _mm_mul_ps(_mm_shuffle_ps(light, light, _MM_SHUFFLE(0, 0, 0, 0)), blue);
        const __m128 g = _mm_mul_ps(_mm_shuffle_ps(light, light, _MM_SHUFFLE(1, 1, 1, 1)), green);
        const __m128 r = _mm_mul_ps(_mm_shuffle_ps(light, light, _MM_SHUFFLE(2, 2, 2, 2)), red);
        const __m128 result = EncodeRec709(_mm_add_ps(_mm_add_ps(b, g), r));
        _mm_storeu_ps(to + 4 * ptrdiff_t(i), Select(color, result, pixel));
    }
}

} // namespace Plexar
