#include "Kernels/Rows.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// Calls pixel(s, t) for each pixel: s is its index in the components, t its place in the planes.
template<class Pixel>
void ForEachPixel(const RowConversion& rows, Pixel pixel) {
    const int64_t columnStep = rows.planes->columnStep;
    for (int64_t row = 0; row < rows.rows; ++row) {
        const ptrdiff_t source = row * rows.step;
        int64_t target =
            (rows.firstRow + row) * rows.planes->rowStep + rows.firstColumn * columnStep;
        for (int32_t i = 0; i < rows.count; ++i, target += columnStep)
            pixel(source + i, target);
    }
}

int32_t Sample(int16_t value) {
    return std::clamp(128 + ((value + 3) >> 3), 0, 255);
}

// Colours with 19 fraction bits, before rounding.
struct WideColor {
    int32_t red, green, blue;
};

// 16 fraction bits for a value in eighths. Chroma within half a sample of neutral counts as none.
int32_t ChromaProduct(int32_t factor, int16_t chroma) {
    return chroma >= -4 && chroma <= 4 ? 0 : factor * chroma;
}

WideColor Convert(int16_t y, int16_t cb, int16_t cr) {
    const int32_t luma = (y + 1024) * 65536;
    return {luma + ChromaProduct(91881, cr),                                  // 1.402
            luma - ChromaProduct(46802, cr) - ChromaProduct(22554, cb) - 768, // 0.71414, 0.34414
            luma + ChromaProduct(116130, cb)};                                // 1.772
}

// An exact half goes down.
uint8_t Round(int32_t wide) {
    return static_cast<uint8_t>(std::clamp((wide + 262143) >> 19, 0, 255));
}

// The colours of four-component images stop one step short of both ends.
int32_t RoundInk(int32_t wide) {
    constexpr int32_t kStep = 1 << 19;
    if (wide < kStep)
        return 0;
    return wide > 254 * kStep ? 255 : (wide + 262143) >> 19;
}

void ConvertCMYK(const RowConversion& rows, int firstColor) {
    const auto& c = rows.components;
    uint8_t* const* planes = rows.planes->planes;
    ForEachPixel(rows, [&](ptrdiff_t s, int64_t t) {
        const int32_t black = Sample(c[3][s]);
        if (firstColor == 1)
            planes[0][t] = rows.fillByte;
        for (int i = 0; i < 3; ++i)
            planes[firstColor + i][t] = static_cast<uint8_t>(Sample(c[i][s]) * black / 255);
    });
}

void ConvertYCCK(const RowConversion& rows, int firstColor) {
    const auto& c = rows.components;
    uint8_t* const* planes = rows.planes->planes;
    ForEachPixel(rows, [&](ptrdiff_t s, int64_t t) {
        const int32_t black = Sample(c[3][s]);
        const WideColor color = Convert(c[0][s], c[1][s], c[2][s]);
        const auto ink = [black](int32_t wide) {
            return static_cast<uint8_t>((255 - RoundInk(wide)) * black / 255);
        };
        if (firstColor == 1)
            planes[0][t] = rows.fillByte;
        planes[firstColor][t] = ink(color.red);
        planes[firstColor + 1][t] = ink(color.green);
        planes[firstColor + 2][t] = ink(color.blue);
    });
}

void CopyComponents(const RowConversion& rows, int count) {
    uint8_t* const* planes = rows.planes->planes + rows.fillFirstPlane;
    ForEachPixel(rows, [&](ptrdiff_t s, int64_t t) {
        if (rows.fillFirstPlane)
            rows.planes->planes[0][t] = rows.fillByte;
        for (int i = 0; i < count; ++i)
            planes[i][t] = static_cast<uint8_t>(Sample(rows.components[i][s]));
    });
}

} // namespace

void ConvertRowsNative(const RowConversion& rows) {
    CopyComponents(rows, rows.componentCount);
}

void ConvertRowsFirstComponent(const RowConversion& rows) {
    CopyComponents(rows, 1);
}

void ConvertRowsCopy3(const RowConversion& rows) {
    CopyComponents(rows, 3);
}

void ConvertRowsCMYKToCMYK(const RowConversion& rows) {
    CopyComponents(rows, 4);
}

void ConvertRowsGreyToRGB(const RowConversion& rows) {
    RowConversion grey = rows;
    grey.components[1] = grey.components[2] = grey.components[0];
    CopyComponents(grey, 3);
}

void ConvertRowsYCbCrToRGB(const RowConversion& rows) {
    const auto& c = rows.components;
    uint8_t* const* planes = rows.planes->planes + rows.fillFirstPlane;
    ForEachPixel(rows, [&](ptrdiff_t s, int64_t t) {
        const WideColor color = Convert(c[0][s], c[1][s], c[2][s]);
        if (rows.fillFirstPlane)
            rows.planes->planes[0][t] = rows.fillByte;
        planes[0][t] = Round(color.red);
        planes[1][t] = Round(color.green);
        planes[2][t] = Round(color.blue);
    });
}

void ConvertRowsCMYKToRGB(const RowConversion& rows) {
    ConvertCMYK(rows, 0);
}

void ConvertRowsCMYKToFillRGB(const RowConversion& rows) {
    ConvertCMYK(rows, 1);
}

void ConvertRowsYCCKToRGB(const RowConversion& rows) {
    ConvertYCCK(rows, 0);
}

void ConvertRowsYCCKToFillRGB(const RowConversion& rows) {
    ConvertYCCK(rows, 1);
}

void ConvertRowsYCCKToCMYK(const RowConversion& rows) {
    const auto& c = rows.components;
    uint8_t* const* planes = rows.planes->planes;
    ForEachPixel(rows, [&](ptrdiff_t s, int64_t t) {
        const WideColor color = Convert(c[0][s], c[1][s], c[2][s]);
        planes[0][t] = static_cast<uint8_t>(255 - Round(color.red));
        planes[1][t] = static_cast<uint8_t>(255 - Round(color.green));
        planes[2][t] = static_cast<uint8_t>(255 - Round(color.blue));
        planes[3][t] = static_cast<uint8_t>(Sample(c[3][s]));
    });
}

} // namespace JexJPEG::Impl
