/*
 * Converts pixels between cameras' colour spaces in three steps: codes to linear light, a matrix
 * from gamut to gamut, and light to codes. The curves and matrices are computed in double when a
 * ColorConversion is made; the curves are then sampled into tables, so that Convert gets by with
 * lookups and a few SSE operations for each pixel. A linear side leaves its table empty, and
 * Convert skips that step. The tables and their lookups share constants and layout, so a change to
 * one needs the same change in the other. Convert writes nothing but the pixels, which lets
 * threads share a conversion.
 */
#include "RawCamera/CameraColor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <emmintrin.h>
#include <span>

namespace RawCamera {
namespace {

// --- Matrices ----------------------------------------------------------------------------------

struct Chromaticity {
    double x, y;
};

// Only the directions of the three colours count; how bright each is follows from the white, in
// ToXYZ.
struct Primaries {
    Chromaticity red, green, blue, white;
};

using Vector = std::array<double, 3>;

constexpr Chromaticity kD65{0.3127, 0.3290};
constexpr Primaries kACES{{0.7347, 0.2653}, {0, 1}, {0.0001, -0.077}, {0.32168, 0.33767}};

// How the eye's cones answer to X Y Z, by two models.
constexpr Matrix kBradford{0.8951, 0.2664, -0.1614, -0.7502, 1.7135,
                           0.0367, 0.0389, -0.0685, 1.0296};
constexpr Matrix kCAT02{0.7328, 0.4296, -0.1624, -0.7036, 1.6975, 0.0061, 0.0030, 0.0136, 0.9834};

struct PublishedGamut {
    Primaries primaries;
    const Matrix& adaptation; // to the white of ACES
};

const PublishedGamut& Published(Gamut gamut) {
    // The rows stand in the order of Gamut, whose value is the index: VGamut is 7 and takes the
    // eighth row. A new gamut needs its row at the same place.
    static const PublishedGamut kGamuts[] = {
        {{{0.640, 0.330}, {0.300, 0.600}, {0.150, 0.060}, kD65}, kBradford},
        {{{0.708, 0.292}, {0.170, 0.797}, {0.131, 0.046}, kD65}, kBradford},
        {{{0.680, 0.320}, {0.265, 0.690}, {0.150, 0.060}, kD65}, kBradford},
        {{{0.6840, 0.3130}, {0.2210, 0.8480}, {0.0861, -0.1020}, kD65}, kCAT02},
        {{{0.740, 0.270}, {0.170, 1.140}, {0.080, -0.100}, kD65}, kCAT02},
        {{{0.730, 0.280}, {0.140, 0.855}, {0.100, -0.050}, kD65}, kCAT02},
        {{{0.766, 0.275}, {0.225, 0.800}, {0.089, -0.087}, kD65}, kCAT02},
        {{{0.730, 0.280}, {0.165, 0.840}, {0.100, -0.030}, kD65}, kBradford},
        {{{0.710, 0.310}, {0.210, 0.880}, {0.090, -0.080}, kD65}, kBradford},
    };
    return kGamuts[size_t(gamut)];
}

Matrix operator*(const Matrix& a, const Matrix& b) {
    // The braces set all to zero, which the sums below start from.
    Matrix product{};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            for (int i = 0; i < 3; ++i)
                product[3 * row + column] += a[3 * row + i] * b[3 * i + column];
    return product;
}

Vector operator*(const Matrix& m, const Vector& v) {
    return {m[0] * v[0] + m[1] * v[1] + m[2] * v[2], m[3] * v[0] + m[4] * v[1] + m[5] * v[2],
            m[6] * v[0] + m[7] * v[1] + m[8] * v[2]};
}

Matrix Diagonal(const Vector& v) {
    return {v[0], 0, 0, 0, v[1], 0, 0, 0, v[2]};
}

Matrix Inverse(const Matrix& m) {
    // Swapped pairs of indices turn the sign, so the cofactors need no minus: minor(2, 1, 8, 7) is
    // m[2] * m[7] - m[1] * m[8].
    const auto minor = [&](int a, int b, int c, int d) { return m[a] * m[d] - m[b] * m[c]; };
    const Matrix adjugate{minor(4, 5, 7, 8), minor(2, 1, 8, 7), minor(1, 2, 4, 5),
                          minor(5, 3, 8, 6), minor(0, 2, 6, 8), minor(2, 0, 5, 3),
                          minor(3, 4, 6, 7), minor(1, 0, 7, 6), minor(0, 1, 3, 4)};
    // Expands along the first row, with cofactors already at hand. It must not be zero: three
    // primaries on one line have no inverse.
    const double determinant = m[0] * adjugate[0] + m[1] * adjugate[3] + m[2] * adjugate[6];
    Matrix inverse = adjugate;
    for (double& value : inverse)
        value /= determinant;
    return inverse;
}

// Scaled to a brightness Y of 1, so y must not be 0. D65 becomes about 0.9505, 1, 1.0891.
Vector ToXYZ(const Chromaticity& color) {
    return {color.x / color.y, 1, (1 - color.x - color.y) / color.y};
}

Matrix ToXYZ(const Primaries& primaries) {
    const Vector red{primaries.red.x, primaries.red.y, 1 - primaries.red.x - primaries.red.y};
    const Vector green{primaries.green.x, primaries.green.y,
                       1 - primaries.green.x - primaries.green.y};
    const Vector blue{primaries.blue.x, primaries.blue.y, 1 - primaries.blue.x - primaries.blue.y};
    const Matrix colors{red[0],  green[0], blue[0],  red[1], green[1],
                        blue[1], red[2],   green[2], blue[2]};
    // The columns of `colors` are right but for their brightness. Solving for the white finds the
    // factor for each, so that R = G = B = 1 gives exactly the white.
    return colors * Diagonal(Inverse(colors) * ToXYZ(primaries.white));
}

// ACES is where the makers' publications meet.
Matrix ToACES(Gamut gamut) {
    const auto& [primaries, cones] = Published(gamut);
    const Vector from = cones * ToXYZ(primaries.white), to = cones * ToXYZ(kACES.white);
    // Read from the right: to the cones' answers, each scaled so that this gamut's white becomes
    // that of ACES, and back. This is why white stays white between gamuts with different whites.
    const Matrix adaptation =
        Inverse(cones) * Diagonal({to[0] / from[0], to[1] / from[1], to[2] / from[2]}) * cones;
    return Inverse(ToXYZ(kACES)) * adaptation * ToXYZ(primaries);
}

// --- Curves ------------------------------------------------------------------------------------

// code = scale * log10(slope * light + offset) + base, and a line below `cut`.
struct LogCurve {
    double slope, offset, scale, base;
    double cut, lineSlope, lineBase; // of the light

    // Light 0.18 in S-Log3 makes the logarithm's argument (0.18 + 0.01) / 0.19 = 1, so the code is
    // the base, 420 / 1023.
    double Code(double light) const {
        return light < cut ? lineSlope * light + lineBase
                           : scale * std::log10(slope * light + offset) + base;
    }
    double Light(double code) const {
        // The line's code at `cut` divides the codes as `cut` divides the light. For LogC that is
        // 5.367655 * 0.010591 + 0.092809, about 0.1497.
        return code < lineSlope * cut + lineBase
                   ? (code - lineBase) / lineSlope
                   : (std::pow(10, (code - base) / scale) - offset) / slope;
    }
};

constexpr LogCurve kLogC{5.555556, 0.052272, 0.247190, 0.385537, 0.010591, 5.367655, 0.092809};
constexpr LogCurve kSLog3{1 / 0.19,    0.01 / 0.19, 261.5 / 1023,
                          420 / 1023., 0.01125,     (171.2102946929 - 95) / 0.01125 / 1023,
                          95 / 1023.};

constexpr LogCurve kVLog{1, 0.00873, 0.241514, 0.598206, 0.01, 5.6, 0.125};
constexpr LogCurve kDLog{0.9892, 0.0108, 0.256663, 0.584555, 0.0078, 6.025, 0.0929};

// Canon's code values belong to 0.9 times the light.
constexpr double kCanonLight = 0.9;

// Mirrored about light 0, whose code is kBase: light below zero lies as far under it as the same
// light above zero lies over it.
double CanonLog2Code(double light) {
    constexpr double kScale = 0.24136077, kBase = 0.092864125, kSlope = 87.099375;
    return kBase + std::copysign(kScale * std::log10(1 + kSlope * std::abs(light)), light);
}

double CanonLog2Light(double code) {
    constexpr double kScale = 0.24136077, kBase = 0.092864125, kSlope = 87.099375;
    return std::copysign((std::pow(10, std::abs(code - kBase) / kScale) - 1) / kSlope,
                         code - kBase);
}

// Two logarithms, mirrored, with a line between them.
constexpr double kCanonLog3Scale = 0.36726845, kCanonLog3Slope = 14.98325;

double CanonLog3Code(double light) {
    if (light < -0.014)
        return 0.12783901 - kCanonLog3Scale * std::log10(1 - kCanonLog3Slope * light);
    if (light <= 0.014)
        return 0.12512219 + 1.9754798 * light;
    return 0.12240537 + kCanonLog3Scale * std::log10(1 + kCanonLog3Slope * light);
}

double CanonLog3Light(double code) {
    // Both limits are the codes of light -0.014 and 0.014 on the line: 0.12512219 -+ 1.9754798 *
    // 0.014. They must change with those of CanonLog3Code.
    if (code < 0.097465473)
        return -(std::pow(10, (0.12783901 - code) / kCanonLog3Scale) - 1) / kCanonLog3Slope;
    if (code <= 0.15277891)
        return (code - 0.12512219) / 1.9754798;
    return (std::pow(10, (code - 0.12240537) / kCanonLog3Scale) - 1) / kCanonLog3Slope;
}

// BT.709 with the digits of BT.2020, so that the parts meet.
constexpr double kRec709Slope = 1.09929682680944, kRec709Cut = 0.018053968510807;

// Works on the size and puts the sign back, as a power of 0.45 has no real value below zero.
double Rec709Code(double light) {
    const double size = std::abs(light);
    return size < kRec709Cut
               ? 4.5 * light
               : std::copysign(kRec709Slope * std::pow(size, 0.45) - (kRec709Slope - 1), light);
}

double Rec709Light(double code) {
    const double size = std::abs(code);
    return size < 4.5 * kRec709Cut
               ? code / 4.5
               : std::copysign(std::pow((size + kRec709Slope - 1) / kRec709Slope, 1 / 0.45), code);
}

constexpr double kPQWhite = 100; // cd/m²
constexpr double kPQ1 = 0.8359375, kPQ2 = 18.8515625, kPQ3 = 18.6875;
constexpr double kPQOuter = 78.84375, kPQInner = 0.1593017578125;

// Light 100 is 10000 cd/m², the top: `power` is 1, and 19.6875 / 19.6875 gives code 1. Light below
// zero counts as 0, since its power would be no number.
double PQCode(double light) {
    const double power = std::pow(std::max(light, 0.) * kPQWhite / 10000, kPQInner);
    return std::pow((kPQ1 + kPQ2 * power) / (1 + kPQ3 * power), kPQOuter);
}

double PQLight(double code) {
    const double power = std::pow(std::max(code, 0.), 1 / kPQOuter);
    // The smallest codes fall under kPQ1 and are held at light 0. Code 1 gives 0.1640625 /
    // 0.1640625 and so light 100.
    return 10000 / kPQWhite *
           std::pow(std::max(power - kPQ1, 0.) / (kPQ2 - kPQ3 * power), 1 / kPQInner);
}

constexpr double kHLGScale = 0.17883277, kHLGOffset = 0.28466892, kHLGBase = 0.55991073;

double HLGCode(double scene) {
    // The parts meet at a scene light of 1/12, where sqrt(3 / 12) is 0.5, the limit in HLGLight.
    const double size = std::abs(scene);
    const double code = size <= 1. / 12 ? std::sqrt(3 * size)
                                        : kHLGScale * std::log(12 * size - kHLGOffset) + kHLGBase;
    return std::copysign(code, scene);
}

double HLGLight(double code) {
    const double size = std::abs(code);
    const double scene =
        size <= 0.5 ? size * size / 3 : (std::exp((size - kHLGBase) / kHLGScale) + kHLGOffset) / 12;
    return std::copysign(scene, code);
}

// HLGLight(0.75). ToLinear divides by it, so that code 0.75 is light 1 and code 1 about 3.77.
constexpr double kHLGWhite = 0.2649625598; // 75 % signal

double NLogCode(double light) {
    // std::cbrt also takes negative numbers, so light under -0.0075 gets a code below 0, which the
    // cube in NLogLight turns back.
    return light < 0.328 ? 650 * std::cbrt(light + 0.0075) / 1023
                         : (150 * std::log(light) + 619) / 1023;
}

double NLogLight(double code) {
    return code < 452. / 1023 ? std::pow(code * 1023 / 650, 3) - 0.0075
                              : std::exp((code * 1023 - 619) / 150);
}

// --- Tables ------------------------------------------------------------------------------------

using Step = ColorConversion::Step;

constexpr int32_t kCodeSteps = 4095; // sensors' own codes need no interpolation

// Light has steps of 1/128 of its size, so that the curves are as fine in the shadows as in the
// lights. kDarkest is added first, or the steps would never end.
constexpr float kDarkest = 1.f / (1 << 20), kBrightest = 128;
// A float's fraction has 23 bits. The 7 above these choose one of 128 steps in each doubling.
constexpr int kStepBits = 16; // of a float's fraction, for the place between two steps

void SetSlopes(std::span<Step> steps) {
    // The last step keeps its slope of 0, as it has no next value.
    for (size_t i = 0; i + 1 < steps.size(); ++i)
        steps[i].slope = steps[i + 1].value - steps[i].value;
}

std::vector<Step> LightOfCodes(Curve curve) {
    std::vector<Step> steps;
    for (int32_t code = 0; code <= kCodeSteps; ++code)
        steps.push_back({float(ToLinear(curve, double(code) / kCodeSteps)), 0});
    SetSlopes(steps);
    return steps;
}

// First for light from 0 up, then for light from 0 down: gamuts have colours outside of others.
std::vector<Step> CodesOfLight(Curve curve) {
    const uint32_t first = std::bit_cast<uint32_t>(kDarkest);
    const uint32_t last = std::bit_cast<uint32_t>(kBrightest + kDarkest);
    // From 2^-20 to 128 light doubles 27 times, which makes 27 * 128 = 3456 steps. One entry more
    // holds the end itself, and another lets that end have a slope.
    const size_t count = ((last - first) >> kStepBits) + 2;
    std::vector<Step> steps(2 * count);
    for (size_t i = 0; i < count; ++i) {
        // Bits of positive floats, read as integers, rise with the value, so adding to them walks
        // through the steps. Taking kDarkest off undoes what LookUpCode adds: entry 0 is light 0,
        // entry 128 is 2^-20.
        const double light = std::bit_cast<float>(first + uint32_t(i << kStepBits)) - kDarkest;
        steps[i].value = float(FromLinear(curve, light));
        steps[count + i].value = float(FromLinear(curve, -light));
    }
    // Each half by itself, or the slope at the end of the first would lead from the brightest
    // light to the second half's entry for 0.
    SetSlopes({steps.data(), count});
    SetSlopes({steps.data() + count, count});
    return steps;
}

// --- Pixels: R G B and a lane that nobody reads ------------------------------------------------

__m128 LoadTwo(const void* floats) {
    return _mm_castsi128_ps(_mm_loadl_epi64(static_cast<const __m128i*>(floats)));
}

__m128 LoadPixel(const float* rgb) {
    // Reads three floats and no fourth, which for the last pixel would lie behind the array.
    return _mm_movelh_ps(LoadTwo(rgb), _mm_load_ss(rgb + 2));
}

void StorePixel(__m128 pixel, float* rgb) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(rgb), _mm_castps_si128(pixel));
    // Blue moves down to the lowest lane, the one that is stored. A fourth float would overwrite
    // the next pixel's red before it is read.
    _mm_store_ss(rgb + 2, _mm_movehl_ps(pixel, pixel));
}

__m128 Interpolate(const Step* steps, __m128i places, __m128 fractions) {
    const auto load = [steps](int place) { return LoadTwo(steps + place); };
    // Takes the low 16 bits of each place, enough for both tables: the larger has 6916 entries.
    // The result holds red's value, green's value, red's slope, green's slope.
    const __m128 redGreen =
        _mm_unpacklo_ps(load(_mm_extract_epi16(places, 0)), load(_mm_extract_epi16(places, 2)));
    const __m128 blue = load(_mm_extract_epi16(places, 4));
    const __m128 values = _mm_movelh_ps(redGreen, blue);
    const __m128 slopes = _mm_shuffle_ps(redGreen, blue, _MM_SHUFFLE(1, 1, 3, 2));
    return _mm_add_ps(values, _mm_mul_ps(slopes, fractions));
}

// The minimum of something that is no number and a limit is the limit.
__m128 LookUpLight(const std::vector<Step>& steps, __m128 codes) {
    const __m128 limited = _mm_max_ps(_mm_min_ps(codes, _mm_set1_ps(1)), _mm_setzero_ps());
    // Code 0.5 gives 2047.5: place 2047 and half of its slope. Code 1 gives place 4095, the last,
    // with nothing left over, so no entry behind it is needed.
    const __m128 exact = _mm_mul_ps(limited, _mm_set1_ps(kCodeSteps));
    const __m128i places = _mm_cvttps_epi32(exact);
    return Interpolate(steps.data(), places, _mm_sub_ps(exact, _mm_cvtepi32_ps(places)));
}

__m128 LookUpCode(const std::vector<Step>& steps, __m128 light) {
    const __m128 sign = _mm_set1_ps(-0.f);
    // Clears the sign bit for the size. Larger light, and what is no number, gets the code of
    // kBrightest, which keeps the place inside its half.
    const __m128 size = _mm_min_ps(_mm_andnot_ps(sign, light), _mm_set1_ps(kBrightest));
    // Counts how many floats the sum lies above kDarkest. Light 1 is 20 doublings up: place 20 *
    // 128 = 2560, with 8 of 65536 left for the fraction.
    const __m128i bits = _mm_sub_epi32(_mm_castps_si128(_mm_add_ps(size, _mm_set1_ps(kDarkest))),
                                       _mm_castps_si128(_mm_set1_ps(kDarkest)));
    // The shift fills a lane with its sign bit: all ones select the offset of the second half,
    // zeros drop it. Minus zero goes there too and finds an entry for light 0.
    const __m128i isNegative = _mm_srai_epi32(_mm_castps_si128(light), 31);
    const __m128i places =
        _mm_add_epi32(_mm_srli_epi32(bits, kStepBits),
                      _mm_and_si128(isNegative, _mm_set1_epi32(int32_t(steps.size() / 2))));
    // Within a step the exponent stays the same, so these low bits grow evenly with the light and
    // serve as the fraction.
    const __m128i between = _mm_and_si128(bits, _mm_set1_epi32((1 << kStepBits) - 1));
    const __m128 fractions =
        _mm_mul_ps(_mm_cvtepi32_ps(between), _mm_set1_ps(1.f / (1 << kStepBits)));
    return Interpolate(steps.data(), places, fractions);
}

} // namespace

double ToLinear(Curve curve, double code) {
    switch (curve) {
    case Curve::Linear:
        break;
    case Curve::Rec709:
        return Rec709Light(code);
    case Curve::ArriLogC:
        return kLogC.Light(code);
    case Curve::CanonLog2:
        return kCanonLight * CanonLog2Light(code);
    case Curve::CanonLog3:
        return kCanonLight * CanonLog3Light(code);
    case Curve::SonySLog3:
        return kSLog3.Light(code);
    case Curve::PQ:
        return PQLight(code);
    case Curve::HLG:
        return HLGLight(code) / kHLGWhite;
    case Curve::VLog:
        return kVLog.Light(code);
    case Curve::DLog:
        return kDLog.Light(code);
    case Curve::NLog:
        return NLogLight(code);
    }
    return code;
}

// Undoes ToLinear: where that multiplies by kCanonLight or divides by kHLGWhite after the curve,
// this does the opposite before it. Both must change together.
double FromLinear(Curve curve, double light) {
    switch (curve) {
    case Curve::Linear:
        break;
    case Curve::Rec709:
        return Rec709Code(light);
    case Curve::ArriLogC:
        return kLogC.Code(light);
    case Curve::CanonLog2:
        return CanonLog2Code(light / kCanonLight);
    case Curve::CanonLog3:
        return CanonLog3Code(light / kCanonLight);
    case Curve::SonySLog3:
        return kSLog3.Code(light);
    case Curve::PQ:
        return PQCode(light);
    case Curve::HLG:
        return HLGCode(light * kHLGWhite);
    case Curve::VLog:
        return kVLog.Code(light);
    case Curve::DLog:
        return kDLog.Code(light);
    case Curve::NLog:
        return NLogCode(light);
    }
    return light;
}

Matrix GamutMatrix(Gamut from, Gamut to) {
    // Exactly the identity; an inverse times its matrix would leave rounding errors.
    if (from == to)
        return Diagonal({1, 1, 1});
    // Read from the right: from the first gamut to ACES, then from ACES to the second.
    return Inverse(ToACES(to)) * ToACES(from);
}

ColorConversion::ColorConversion(const ColorSpace& from, const ColorSpace& to) {
    // An empty table tells Convert to leave the values alone. Equal curves on both sides still get
    // both tables, as the matrix needs linear light.
    if (from.curve != Curve::Linear)
        mLightOfCodes = LightOfCodes(from.curve);
    if (to.curve != Curve::Linear)
        mCodesOfLight = CodesOfLight(to.curve);
    const Matrix matrix = GamutMatrix(from.gamut, to.gamut);
    std::copy(matrix.begin(), matrix.end(), mMatrix.begin());
}

void ColorConversion::Convert(float* rgb, size_t pixelCount) const {
    // A column of the matrix, which is stored by rows. With columns, one multiplication applies a
    // colour to all three results at once.
    const auto column = [&](int i) {
        return _mm_setr_ps(mMatrix[i], mMatrix[3 + i], mMatrix[6 + i], 0);
    };
    const __m128 red = column(0), green = column(1), blue = column(2);
    const bool fromCodes = !mLightOfCodes.empty(), toCodes = !mCodesOfLight.empty();
    // Each pixel is read whole before it is written, so working in place is fine. A count of 0
    // does nothing.
    for (float* const end = rgb + 3 * pixelCount; rgb != end; rgb += 3) {
        __m128 pixel = LoadPixel(rgb);
        if (fromCodes)
            pixel = LookUpLight(mLightOfCodes, pixel);
        // The shuffles copy red, green and blue in turn to all lanes; their products with the
        // columns add up to matrix times pixel.
        pixel = _mm_add_ps(_mm_add_ps(_mm_mul_ps(red, _mm_shuffle_ps(pixel, pixel, 0x00)),
                                      _mm_mul_ps(green, _mm_shuffle_ps(pixel, pixel, 0x55))),
                           _mm_mul_ps(blue, _mm_shuffle_ps(pixel, pixel, 0xaa)));
        if (toCodes)
            pixel = LookUpCode(mCodesOfLight, pixel);
        StorePixel(pixel, rgb);
    }
}

} // namespace RawCamera
