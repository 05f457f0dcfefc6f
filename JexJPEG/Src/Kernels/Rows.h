// Output row conversion: centred eighths (v stands for the sample 128 + v / 8) into 8-bit planes.
#pragma once

#include <JexJPEG/Records.h>

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// A rectangle of samples and where it goes. Chroma is already at the luma's resolution.
struct RowConversion {
    const int16_t* components[4] = {}; // the first sample of the first row
    ptrdiff_t step = 0;                // samples from a row to the next, in every component
    int32_t count = 0;                 // pixels in a row; below 1 writes nothing
    int64_t rows = 0;                  // below 1 writes nothing
    uint32_t firstColumn = 0;          // in the planes
    int64_t firstRow = 0;
    const JexJPEGPlaneLayout* planes = nullptr;
    uint8_t componentCount = 0;  // read by the native converters only
    bool fillFirstPlane = false; // plane 0 receives the fill byte, the colours follow in 1 to 3
    uint8_t fillByte = 255;
};

using RowConverter = void (*)(const RowConversion& rows);

void ConvertRowsNative(const RowConversion& rows); // the components as they are
void ConvertRowsFirstComponent(const RowConversion& rows);
void ConvertRowsCopy3(const RowConversion& rows);
void ConvertRowsGreyToRGB(const RowConversion& rows);
void ConvertRowsYCbCrToRGB(const RowConversion& rows);
void ConvertRowsCMYKToRGB(const RowConversion& rows);
void ConvertRowsCMYKToFillRGB(const RowConversion& rows);
void ConvertRowsCMYKToCMYK(const RowConversion& rows);
void ConvertRowsYCCKToRGB(const RowConversion& rows);
void ConvertRowsYCCKToFillRGB(const RowConversion& rows);
void ConvertRowsYCCKToCMYK(const RowConversion& rows);

// Sixteen pixels at a time. The colour conversions may differ from the scalar ones by one; those
// for AVX2 equal the others. "Planar" ones need a column step of 1.
void ConvertRowsNativeVector(const RowConversion& rows);
void ConvertRowsGreyToRGBVectorPlanar(const RowConversion& rows);
void ConvertRowsYCbCrToRGBVector(const RowConversion& rows);
void ConvertRowsYCbCrToRGBVectorPlanar(const RowConversion& rows);
void ConvertRowsYCbCrToRGBVectorAVX2(const RowConversion& rows);
void ConvertRowsYCbCrToRGBVectorPlanarAVX2(const RowConversion& rows);
void ConvertRowsYCCKToCMYKVector(const RowConversion& rows);
void ConvertRowsYCCKToCMYKVectorPlanar(const RowConversion& rows);

} // namespace JexJPEG::Impl
