/*
 * Converts whole pictures between integer layouts and changes float pictures in place. The integer
 * conversions only describe their two sides, each as a row layout with its levels, and return what
 * ConvertRows makes of them. The float ones share one loop, which refuses unusable arguments and
 * applies a small function to one vector of four floats after another. Nothing is kept between
 * calls, so they need no order.
 */
#include "BlockRows.h"
#include "EngineConversion.h"
#include "Plexar/Convert.h"
#include "Transfer.h"

using namespace Plexar;
using namespace quonmediatypes;

namespace {

constexpr float kTenBits = 1023;

// `width` is only checked here; the caller must derive `vectorsPerRow` from it, and each row must
// hold that many whole vectors of 16 bytes.
template<typename Change>
int32_t ChangeFloatsInPlace(void* pixels, int32_t rowBytes, int32_t width, int32_t height,
                            int32_t vectorsPerRow, const Change& change) {
    if (!pixels || rowBytes == 0 || width < 1 || height < 1)
        return kPlexar_Failed;
    // As `y` is a ptrdiff_t, the row offset doesn't overflow 32 bits on a 64-bit target, and
    // negative row bytes step backwards from `pixels`.
    for (ptrdiff_t y = 0; y < height; ++y) {
        auto* row = reinterpret_cast<float*>(static_cast<uint8_t*>(pixels) + y * rowBytes);
        for (int32_t i = 0; i < vectorsPerRow; ++i)
            _mm_storeu_ps(row + 4 * i, change(_mm_loadu_ps(row + 4 * i)));
    }
    return kPlexar_Success;
}

// Light of CIE XYZ to that of Rec. 709 primaries; each column for one of Z, Y and X, in the order B
// G R.
__m128 TurnToRec709(__m128 light) {
    // For Z = Y = X = 1, red becomes 3.2410 - 1.5372 - 0.4986 = 1.2052. The last entry of each
    // column is 0, so the fourth sample is lost and the caller must restore it.
    const __m128 z = _mm_setr_ps(1.0569715f, 0.0415551f, -0.4986108f, 0);
    const __m128 y = _mm_setr_ps(-0.2039770f, 1.8759676f, -1.5371832f, 0);
    const __m128 x = _mm_setr_ps(0.0556301f, -0.9692436f, 3.2409699f, 0);
    return _mm_add_ps(_mm_add_ps(_mm_mul_ps(Pick<0, 0, 0, 0>(light, light), z),
                                 _mm_mul_ps(Pick<1, 1, 1, 1>(light, light), y)),
                      _mm_mul_ps(Pick<2, 2, 2, 2>(light, light), x));
}

} // namespace

int32_t Plexar_Convert_j2k_RGB_444_10u_To_10_Bits_Within_BGR16u(const void* from,
                                                                int32_t fromRowBytes, void* to,
                                                                int32_t toRowBytes, int32_t width,
                                                                int32_t height) {
    return ConvertRows(from, fromRowBytes, RawHostFormat(kPixelFormat_RGB1, kTenBits), to,
                       toRowBytes, {EngineRows::kBGR16, RawLevels(kTenBits)}, width, height, false);
}

int32_t Plexar_Convert_j2k_V210_To_10_Bits_Within_UYVY16u(const void* from, int32_t fromRowBytes,
                                                          void* to, int32_t toRowBytes,
                                                          int32_t width, int32_t height) {
    return ConvertRows(from, fromRowBytes, RawHostFormat(kPixelFormat_v210, kTenBits), to,
                       toRowBytes, {EngineRows::kUYVY16, RawLevels(kTenBits)}, width, height,
                       false);
}

int32_t Plexar_Convert_j2k_BGR16u_To_RGB_444_10u(const void* from, int32_t fromRowBytes, void* to,
                                                 int32_t toRowBytes, int32_t width,
                                                 int32_t height) {
    // Here both sides take the levels of a pixel format, not raw ten-bit ones as in the two
    // conversions above.
    return ConvertRows(from, fromRowBytes, {EngineRows::kBGR16, GetLevels(kPixelFormat_BgrX)}, to,
                       toRowBytes, HostFormat(kPixelFormat_RGB1), width, height, false);
}

int32_t Plexar_ConvertW210toV210(const void* const planes[3], const int32_t rowBytes[3],
                                 int32_t width, int32_t height, void* to, int32_t toRowBytes,
                                 int32_t) {
    // Both arrays need three entries, since all are read before ConvertRows gets to run. The
    // unnamed last parameter has no effect.
    return ConvertRows({{planes[0], planes[1], planes[2]}, {rowBytes[0], rowBytes[1], rowBytes[2]}},
                       {EngineRows::kPlanes16, RawLevels(kTenBits)}, to, toRowBytes,
                       RawHostFormat(kPixelFormat_v210, kTenBits), width, height, false);
}

int32_t Plexar_Convert_j2k_UYVY_422_32f_Offset_In_Place(void* pixels, int32_t rowBytes,
                                                        int32_t width, int32_t height) {
    // For U Y V Y: chroma of 0.5 becomes 0 and luma stays. An odd width counts as whole pairs, so
    // 5 pixels change 3 vectors, or 48 bytes of the row.
    const __m128 offset = _mm_setr_ps(0.5f, 0, 0.5f, 0);
    return ChangeFloatsInPlace(pixels, rowBytes, width, height, (width + 1) / 2,
                               [&](__m128 pair) { return _mm_sub_ps(pair, offset); });
}

int32_t Plexar_Convert_j2k_ZYXx_32f_To_BGRX_32f_In_Place(void* pixels, int32_t rowBytes,
                                                         int32_t width, int32_t height) {
    const __m128 color = _mm_castsi128_ps(_mm_set_epi32(0, -1, -1, -1));
    return ChangeFloatsInPlace(pixels, rowBytes, width, height, width, [&](__m128 pixel) {
        // The matrix holds for linear light only, so the power of 2.6 has to come before it and
        // that of 1 / 2.2 after it.
        const __m128 light = TurnToRec709(Power(pixel, 2.6f));
        return Select(color, Power(light, 1 / 2.2f), pixel);
    });
}
