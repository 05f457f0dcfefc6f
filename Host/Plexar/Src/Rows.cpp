/*
 * Describes how sample layouts are stored, so that row readers and writers can share one common
 * form. GetLevels combines a layout's depth with the format's range into a scale, bias and limits
 * for each channel, while FindRowLayout finds the functions for the layout. RawLevels replaces
 * GetLevels where codes should pass unscaled.
 */
#include "Rows.h"

#include <limits>

namespace Plexar {

namespace {

using quonmediatypes::PixelFormat;
using quonmediatypes::SampleLayout;

// White of RGB and alpha, and how many steps an 8-bit step is in video range.
struct Depth {
    float white;
    float step;
};

Depth GetDepth(SampleLayout layout) {
    using enum SampleLayout;
    switch (layout) {
    case RGB10:
    case YUYV10:
    case V210:
    case P010:
        return {1023, 4};
    case BGRA15:
    case ARGB15:
        return {32768, 128};
    case BGRA16:
    case VUYA16:
    case AYUV16:
    case P216:
        return {65535, 256};
    // Other layouts count as 8-bit; GetLevels handles float layouts before it asks for a depth.
    default:
        return {255, 1};
    }
}

bool IsFloat(SampleLayout layout) {
    using enum SampleLayout;
    return layout == BGRA32F || layout == VUYA32F || layout == UYVY32F;
}

} // namespace

const RowLayout* FindPackedRowLayout(SampleLayout layout);
const RowLayout* FindPlanarRowLayout(SampleLayout layout);

const RowLayout* FindRowLayout(SampleLayout layout) {
    const RowLayout* packed = FindPackedRowLayout(layout);
    return packed ? packed : FindPlanarRowLayout(layout);
}

bool HasCommonForm(const PixelFormat& format) {
    const SampleLayout layout = GetSampleLayout(format);
    // UYVY32F is left out although it holds floats, because its pixels share chroma and so lack
    // four floats each.
    return layout == SampleLayout::BGRA32F || layout == SampleLayout::VUYA32F;
}

Levels GetLevels(const PixelFormat& format) {
    const SampleLayout layout = GetSampleLayout(format);
    if (IsFloat(layout)) {
        // Infinite limits let floats outside 0 to 1 pass.
        constexpr float kAny = std::numeric_limits<float>::infinity();
        return {{1, 1, 1, 1}, {}, {-kAny, -kAny, -kAny, -kAny}, {kAny, kAny, kAny, kAny}};
    }
    const auto [white, step] = GetDepth(layout);
    Levels levels{{white, white, white, white}, {}, {}, {white, white, white, white}};
    if (format.IsYCbCr()) {
        // In 10-bit video range, luma 0 to 1 becomes 64 to 940 and chroma -0.5 to 0.5 becomes 64
        // to 960. The limits stay at the full code range, so overshoots survive.
        const bool video = format.IsVideoRange();
        const float chroma = video ? 224 * step : white;
        levels.scale = {chroma, chroma, video ? 219 * step : white, white};
        levels.bias = {128 * step, 128 * step, video ? 16 * step : 0, 0};
    }
    if (layout == SampleLayout::V210) { // the lowest and highest four codes are sync words
        levels.low = {4, 4, 4, 0};
        levels.high = {1019, 1019, 1019, white};
    }
    return levels;
}

Levels RawLevels(float high) {
    return {{1, 1, 1, 1}, {}, {}, {high, high, high, high}};
}

} // namespace Plexar
