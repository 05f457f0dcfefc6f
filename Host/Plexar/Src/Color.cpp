#include "Plexar/Color.h"

#include "CurveTable.h"
#include "FourLanes.h"
#include "PixelMatrix.h"
#include "quoncore/neverdestroyed.h"
#include "Rec709Curve.h"
#include "Transfer.h"

#include <cmath>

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

// From the light of one set of primaries to another's.
CSMatrix Between(const ColorPrimaries& from, const ColorPrimaries& to) {
    return Narrow(Invert(ToXYZ(to)) * ToXYZ(from));
}

// The second matrix acts on what the first one gives. Pixels have the order B G R.
PixelMatrix MakePixelMatrix(const CSMatrix& first, const CSMatrix& second) {
    const ColorMatrix both = Widen(second) * Widen(first);
    ColorMatrix reversed;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            reversed.rows[row][column] = both.rows[2 - row][2 - column];
    return PixelMatrix(reversed);
}

// The fourth sample stays as it is.
template<typename Change>
void ChangeColors(const float* from, float* to, int32_t count, const Change& change) {
    const __m128 color = _mm_castsi128_ps(_mm_set_epi32(0, -1, -1, -1));
    for (int32_t i = 0; i < count; ++i) {
        const __m128 pixel = _mm_loadu_ps(from + 4 * ptrdiff_t(i));
        _mm_storeu_ps(to + 4 * ptrdiff_t(i), Select(color, change(pixel), pixel));
    }
}

// For curves that are the same below 0, with another sign.
__m128 ApplyMirrored(const CurveTable& curve, __m128 values) {
    const __m128 sign = _mm_and_ps(values, _mm_set1_ps(-0.0f));
    return _mm_xor_ps(curve.Apply(_mm_xor_ps(values, sign)), sign);
}

// With the usual 1.099 and 0.018 the curve has a step where it leaves the straight line.
constexpr double kCurveScale = 1.09929682680944;
constexpr double kLineEnd = 0.018053968510807; // of the light

const CurveTable& Rec709Decoding() {
    static quoncore::NeverDestroyed<const CurveTable> table(-4, 4, [](double value) {
        return value < 4.5 * kLineEnd ? value / 4.5
                                      : std::pow((value + kCurveScale - 1) / kCurveScale, 1 / 0.45);
    });
    return *table;
}

const CurveTable& Rec709Encoding() {
    static quoncore::NeverDestroyed<const CurveTable> table(-6, 7, [](double light) {
        return light < kLineEnd ? light * 4.5
                                : kCurveScale * std::pow(light, 0.45) - (kCurveScale - 1);
    });
    return *table;
}

// The matrix acts on the light of samples with Rec. 709's curve.
void ChangeLight(const float* from, float* to, int32_t count, const PixelMatrix& matrix) {
    const CurveTable& decode = Rec709Decoding();
    const CurveTable& encode = Rec709Encoding();
    ChangeColors(from, to, count, [&](__m128 pixel) {
        return ApplyMirrored(encode, matrix.Apply(ApplyMirrored(decode, pixel)));
    });
}

constexpr float kBrightestPQ = 10000;

const CurveTable& PQEncoding() {
    static quoncore::NeverDestroyed<const CurveTable> table(-20, 14, [](double light) {
        const double power = std::pow(light / kBrightestPQ, 0.1593017578125);
        return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
    });
    return *table;
}

} // namespace

PQColorSpace::PQColorSpace(bool rec2020, bool unused)
    : PQColorSpace(rec2020 ? kRec2020 : kRec709, unused) {}

PQColorSpace::PQColorSpace(const ColorPrimaries& primaries, bool)
    : mToRec709(Between(primaries, kRec709)), mFromRec709(Between(kRec709, primaries)) {}

void PQColorSpace::ConvertPixelsToRec709(const float* from, float* to, int32_t count, bool,
                                         const CSMatrix& matrix) const {
    const PixelMatrix whole = MakePixelMatrix(matrix, mToRec709);
    ChangeColors(from, to, count, [&](__m128 pixel) {
        return Rec709Curve<FourLanes>::Encode(whole.Apply(DecodePQ(pixel)));
    });
}

void PQColorSpace::ConvertPixelsFromRec709(const float* from, float* to, int32_t count, bool,
                                           const CSMatrix& matrix) const {
    const PixelMatrix whole = MakePixelMatrix(mFromRec709, matrix);
    const CurveTable& decode = Rec709Decoding();
    const CurveTable& encode = PQEncoding();
    ChangeColors(from, to, count, [&](__m128 pixel) {
        const __m128 light = whole.Apply(ApplyMirrored(decode, pixel));
        return encode.Apply(_mm_min_ps(light, _mm_set1_ps(kBrightestPQ)));
    });
}

Rec2020ColorSpace::Rec2020ColorSpace()
    : mToRec709(Between(kRec2020, kRec709)), mFromRec709(Between(kRec709, kRec2020)) {}

void Rec2020ColorSpace::ConvertPixelsFromRec709(const float* from, float* to, int32_t count,
                                                bool isInCandelas, const CSMatrix& matrix) const {
    const CSMatrix toWhite = CSMatrix::Scale(isInCandelas ? 0.01f : 1);
    ChangeLight(from, to, count,
                MakePixelMatrix(mFromRec709, Narrow(Widen(toWhite) * Widen(matrix))));
}

void Rec2020ColorSpace::ConvertPixelsToRec709(const float* from, float* to, int32_t count,
                                              bool isInCandelas, const CSMatrix& matrix) const {
    const CSMatrix fromWhite = CSMatrix::Scale(isInCandelas ? 100 : 1);
    ChangeLight(from, to, count,
                MakePixelMatrix(Narrow(Widen(matrix) * Widen(fromWhite)), mToRec709));
}

void Rec2020ColorSpace::ConvertPixelsFromRGBtoYUV(const float* from, float* to,
                                                  int32_t count) const {
    const PixelMatrix matrix(
        GetColorMatrix(quonmediatypes::kPixelFormat_BGra, quonmediatypes::kPixelFormat_P010));
    ChangeColors(from, to, count, [&](__m128 pixel) { return matrix.Apply(pixel); });
}

} // namespace Plexar
