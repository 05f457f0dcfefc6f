#include "Kernels/RowConversion.h"

#include <algorithm>
#include <array>

namespace JexJPEG::Impl {

namespace {

using Samples = std::array<int32_t, 4>; // of one pixel, by plane

struct Position {
    int64_t row;
    int32_t column;
};

// Calls convert(position) for each pixel, and writes the first "planeCount" of the samples that it
// answers.
template<class Convert>
void ConvertPixels(const RowConversion& rows, int planeCount, Convert convert) {
    const int64_t columnStep = rows.planes->columnStep;
    uint8_t* const* const planes = rows.planes->planes;
    for (int64_t row = 0; row < rows.rows; ++row) {
        int64_t target =
            (rows.firstRow + row) * rows.planes->rowStep + rows.firstColumn * columnStep;
        for (int32_t column = 0; column < rows.count; ++column, target += columnStep) {
            const Samples samples = convert(Position{row, column});
            if (rows.fillFirstPlane)
                planes[0][target] = rows.fillByte;
            for (int plane = 0; plane < planeCount; ++plane)
                planes[rows.fillFirstPlane + plane][target] = uint8_t(samples[size_t(plane)]);
        }
    }
}

int32_t Sample(int16_t value) {
    return std::clamp(128 + ((value + 3) >> 3), 0, 255);
}

int16_t Component(const RowConversion& rows, int component, Position at) {
    const int32_t columns = rows.IsChroma(component) ? rows.chromaColumns : 1;
    return rows.Row(component, at.row)[at.column / columns];
}

int32_t SampleOf(const RowConversion& rows, int component, Position at) {
    return Sample(Component(rows, component, at));
}

// Colours with 19 fraction bits, before rounding.
struct WideColor {
    int32_t red, green, blue;
};

// 16 fraction bits for a value in eighths. Chroma within half a sample of neutral counts as none.
int32_t ChromaProduct(int32_t factor, int16_t chroma) {
    return chroma >= -4 && chroma <= 4 ? 0 : factor * chroma;
}

WideColor ConvertYCbCr(const RowConversion& rows, Position at) {
    const int16_t cb = Component(rows, 1, at), cr = Component(rows, 2, at);
    const int32_t luma = (Component(rows, 0, at) + 1024) * 65536;
    return {luma + ChromaProduct(91881, cr),                                  // 1.402
            luma - ChromaProduct(46802, cr) - ChromaProduct(22554, cb) - 768, // 0.71414, 0.34414
            luma + ChromaProduct(116130, cb)};                                // 1.772
}

// An exact half goes down.
int32_t Round(int32_t wide) {
    return std::clamp((wide + 262143) >> 19, 0, 255);
}

// The colours of four-component images stop one step short of both ends.
int32_t RoundInk(int32_t wide) {
    constexpr int32_t kStep = 1 << 19;
    if (wide < kStep)
        return 0;
    return wide > 254 * kStep ? 255 : (wide + 262143) >> 19;
}

Samples RGBFromCMYK(const RowConversion& rows, Position at) {
    const int32_t black = SampleOf(rows, 3, at);
    const auto color = [&](int i) { return SampleOf(rows, i, at) * black / 255; };
    return {color(0), color(1), color(2)};
}

Samples RGBFromYCCK(const RowConversion& rows, Position at) {
    const int32_t black = SampleOf(rows, 3, at);
    const WideColor inks = ConvertYCbCr(rows, at);
    const auto color = [black](int32_t ink) { return (255 - RoundInk(ink)) * black / 255; };
    return {color(inks.red), color(inks.green), color(inks.blue)};
}

Samples YCbCrFromRGB(const Samples& rgb) {
    const auto component = [&rgb](const ColorWeights& weights) {
        const int32_t sum = weights.red * rgb[0] + weights.green * rgb[1] + weights.blue * rgb[2];
        return std::min((sum + weights.offset) >> 15, 255);
    };
    return {component(kYCbCrWeights[0]), component(kYCbCrWeights[1]), component(kYCbCrWeights[2])};
}

void CopyComponents(const RowConversion& rows, int count) {
    ConvertPixels(rows, count, [&](Position at) {
        Samples samples = {};
        for (int i = 0; i < count; ++i)
            samples[size_t(i)] = SampleOf(rows, i, at);
        return samples;
    });
}

void ConvertRowsNative(const RowConversion& rows) {
    CopyComponents(rows, rows.componentCount);
}

void ConvertRowsFirstComponent(const RowConversion& rows) {
    CopyComponents(rows, 1);
}

void ConvertRowsGreyToRGB(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) {
        const int32_t grey = SampleOf(rows, 0, at);
        return Samples{grey, grey, grey};
    });
}

void ConvertRowsYCbCrToRGB(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) {
        const WideColor color = ConvertYCbCr(rows, at);
        return Samples{Round(color.red), Round(color.green), Round(color.blue)};
    });
}

void ConvertRowsCMYKToRGB(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) { return RGBFromCMYK(rows, at); });
}

void ConvertRowsYCCKToRGB(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) { return RGBFromYCCK(rows, at); });
}

void ConvertRowsYCCKToCMYK(const RowConversion& rows) {
    ConvertPixels(rows, 4, [&](Position at) {
        const WideColor color = ConvertYCbCr(rows, at);
        return Samples{255 - Round(color.red), 255 - Round(color.green), 255 - Round(color.blue),
                       SampleOf(rows, 3, at)};
    });
}

void ConvertRowsGreyToYCbCr(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) { return Samples{SampleOf(rows, 0, at), 128, 128}; });
}

void ConvertRowsRGBToYCbCr(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) {
        return YCbCrFromRGB({SampleOf(rows, 0, at), SampleOf(rows, 1, at), SampleOf(rows, 2, at)});
    });
}

void ConvertRowsCMYKToYCbCr(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) { return YCbCrFromRGB(RGBFromCMYK(rows, at)); });
}

void ConvertRowsYCCKToYCbCr(const RowConversion& rows) {
    ConvertPixels(rows, 3, [&](Position at) { return YCbCrFromRGB(RGBFromYCCK(rows, at)); });
}

} // namespace

RowConversion RowConversion::From(int32_t pixels) const {
    RowConversion rest = *this;
    for (int i = 0; i < 4; ++i)
        if (components[i])
            rest.components[i] += IsChroma(i) ? pixels / chromaColumns : pixels;
    rest.firstColumn += uint32_t(pixels);
    rest.count -= pixels;
    return rest;
}

const RowConverterTable kRowConvertersScalar = {
    .native = ConvertRowsNative,
    .firstComponent = ConvertRowsFirstComponent,
    .greyToRGB = ConvertRowsGreyToRGB,
    .yCbCrToRGB = ConvertRowsYCbCrToRGB,
    .cmykToRGB = ConvertRowsCMYKToRGB,
    .ycckToRGB = ConvertRowsYCCKToRGB,
    .ycckToCMYK = ConvertRowsYCCKToCMYK,
    .greyToYCbCr = ConvertRowsGreyToYCbCr,
    .rgbToYCbCr = ConvertRowsRGBToYCbCr,
    .cmykToYCbCr = ConvertRowsCMYKToYCbCr,
    .ycckToYCbCr = ConvertRowsYCCKToYCbCr,
};

} // namespace JexJPEG::Impl
