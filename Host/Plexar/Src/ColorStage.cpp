#include "ColorStage.h"

#include "Plexar/Color.h"

#include "LightRows.h"
#include "PixelMatrix.h"
#include "Vectors.h"

namespace Plexar {

namespace {

using quonmediatypes::AlphaType;
using quonmediatypes::PixelFormat;

template<typename Change>
void ForEachPixel(float* row, int width, const Change& change) {
    for (float* end = row + 4 * width; row < end; row += 4)
        _mm_storeu_ps(row, change(_mm_loadu_ps(row)));
}

__m128 SpreadAlpha(__m128 pixel) {
    return _mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(3, 3, 3, 3));
}

const PQColorSpace& GetPQ() {
    static const PQColorSpace pq(true, false);
    return pq;
}

const Rec2020ColorSpace& GetRec2020() {
    static const Rec2020ColorSpace rec2020;
    return rec2020;
}

} // namespace

ColorStage::Space ColorStage::SpaceOf(const PixelFormat& format) {
    using enum quonmediatypes::YCbCrMatrix;
    if (!format.IsYCbCr() || format.Matrix() == BT601 || format.Matrix() == BT709)
        return Space::Rec709;
    return format.Matrix() == Rec2020PQ ? Space::PQ : Space::Rec2020;
}

ColorStage::ColorStage(const PixelFormat& from, const PixelFormat& to)
    : mFrom(SpaceOf(from)), mTo(SpaceOf(to)) {
    if (from.HasAlpha() && to.HasAlpha() && from.Alpha() != to.Alpha())
        mAlpha = to.Alpha() == AlphaType::Premultiplied ? Alpha::Multiply : Alpha::Divide;
    if (from.IsLinearLight() != to.IsLinearLight())
        mLight = from.IsLinearLight() ? Light::Encode : Light::Decode;
    if (ChangesLight() || ChangesSpace()) {
        const PixelFormat rgb = quonmediatypes::kPixelFormat_BGra;
        mFirst = GetColorMatrix(from, rgb);
        mSecond = GetColorMatrix(rgb, to);
    } else {
        mFirst = GetColorMatrix(from, to);
    }
}

void ColorStage::ApplyMatrix(const ColorMatrix& matrix, float* row, int width) const {
    if (matrix.IsIdentity())
        return;
    const PixelMatrix pixels(matrix);
    const __m128 alpha = _mm_castsi128_ps(_mm_set_epi32(-1, 0, 0, 0));
    ForEachPixel(row, width, [&](__m128 pixel) {
        return _mm_add_ps(pixels.Apply(pixel), _mm_and_ps(pixel, alpha));
    });
}

void ColorStage::ChangeLight(const float* from, int width, bool keepsAlpha, float* to) const {
    const LightRows& rows = GetLightRows();
    (mLight == Light::Encode ? rows.encodeRec709 : rows.decodeRec709)(from, width, keepsAlpha, to);
}

// Rec. 709's white is 100 cd/m2 in PQ.
void ColorStage::ToRec709(Space space, float* row, int width) {
    if (space == Space::PQ)
        GetPQ().ConvertPixelsToRec709(row, row, width, false, CSMatrix::Scale(0.01f));
    else if (space == Space::Rec2020)
        GetRec2020().ConvertPixelsToRec709(row, row, width, false, {});
}

void ColorStage::FromRec709(Space space, float* row, int width) {
    if (space == Space::PQ)
        GetPQ().ConvertPixelsFromRec709(row, row, width, false, CSMatrix::Scale(100));
    else if (space == Space::Rec2020)
        GetRec2020().ConvertPixelsFromRec709(row, row, width, false, {});
}

void ColorStage::Apply(float* row, int width) const {
    const __m128 alphaLane = _mm_castsi128_ps(_mm_set_epi32(-1, 0, 0, 0));
    if (mAlpha == Alpha::Divide)
        ForEachPixel(row, width, [&](__m128 pixel) {
            const __m128 alpha = SpreadAlpha(pixel);
            const __m128 visible = _mm_cmpgt_ps(alpha, _mm_setzero_ps());
            return Select(alphaLane, pixel, _mm_and_ps(visible, _mm_div_ps(pixel, alpha)));
        });
    ApplyMatrix(mFirst, row, width);
    if (ChangesSpace())
        ToRec709(mFrom, row, width);
    if (ChangesLight())
        ChangeLight(row, width, true, row);
    if (ChangesSpace())
        FromRec709(mTo, row, width);
    ApplyMatrix(mSecond, row, width);
    if (mAlpha == Alpha::Multiply)
        ForEachPixel(row, width, [&](__m128 pixel) {
            return Select(alphaLane, pixel, _mm_mul_ps(pixel, SpreadAlpha(pixel)));
        });
}

} // namespace Plexar
