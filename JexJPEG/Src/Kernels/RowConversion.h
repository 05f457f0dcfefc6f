// Output row conversion: centred eighths (v stands for the sample 128 + v / 8) into 8-bit planes.
#pragma once

#include <JexJPEG/Records.h>

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// A rectangle of samples and where it goes.
struct RowConversion {
    const int16_t* components[4] = {}; // the first sample of the first row
    ptrdiff_t step = 0;                // samples from a row to the next
    int32_t count = 0;                 // pixels in a row; below 1 writes nothing
    int64_t rows = 0;                  // below 1 writes nothing
    uint32_t firstColumn = 0;          // in the planes
    int64_t firstRow = 0;
    const JexJPEGPlaneLayout* planes = nullptr;
    // How many columns (1 or 2) and rows a sample of components 1 and 2 serves. With 2 columns they
    // have half the step.
    uint8_t chromaColumns = 1;
    uint8_t chromaRows = 1;
    uint8_t componentCount = 0;  // read by the native converters only
    bool fillFirstPlane = false; // plane 0 receives the fill byte, the colours follow in 1 to 3
    uint8_t fillByte = 255;

    static bool IsChroma(int component) { return component == 1 || component == 2; }
    const int16_t* Row(int component, int64_t row) const {
        return components[component] +
               (IsChroma(component) ? row / chromaRows * (step / chromaColumns) : row * step);
    }
    // Without so many pixels, an even number, at the start of each row.
    RowConversion From(int32_t pixels) const;
};

using RowConverter = void (*)(const RowConversion& rows);

// One instruction set's converters, by what is coded and what is written.
struct RowConverterTable {
    RowConverter native; // the components as they are
    RowConverter firstComponent;
    RowConverter greyToRGB;
    RowConverter yCbCrToRGB;
    RowConverter cmykToRGB;
    RowConverter ycckToRGB;
    RowConverter ycckToCMYK;
    // Full range, as JPEG files have it.
    RowConverter greyToYCbCr;
    RowConverter rgbToYCbCr;
    RowConverter cmykToYCbCr;
    RowConverter ycckToYCbCr;
};
extern const RowConverterTable kRowConvertersScalar;
// Sixteen pixels at a time, the rest of a row as the scalar ones do. Where these round 16-bit
// numbers (yCbCrToRGB, ycckToCMYK) a sample may differ by one; all others are equal.
extern const RowConverterTable kRowConvertersSSE2;
extern const RowConverterTable kRowConvertersAVX2;   // equal to those for SSE2
extern const RowConverterTable kRowConvertersAVX512; // these too; for Processor::HasFastAVX512()

// What red, green and blue add to one component of Y'CbCr, 15 fraction bits. The weights of luma
// have the sum 1, those of chroma 0, so that grey stays neutral.
struct ColorWeights {
    int16_t red, green, blue;
    int32_t offset; // with a half for rounding
};
inline constexpr ColorWeights kYCbCrWeights[3] = {
    {9798, 19235, 3735, 1 << 14},
    {-5529, -10855, 16384, (128 << 15) + (1 << 14)},
    {16384, -13720, -2664, (128 << 15) + (1 << 14)},
};

} // namespace JexJPEG::Impl
