/*
 * Brings the rows of one macroblock row into the layout that the fetch expects, either converted
 * into a strip or handed back untouched. PreparedPixelFormat and PrepareRows both ask
 * FindPreparation, so the layout that the first one names is the one in which the second leaves
 * the rows. Nothing is converted for chroma other than 4:2:2 or for a layout that the table lacks.
 */
#include "Sources/RowPreparation.h"

#include "Sources/ChromaFilters.h"
#include "Sources/RgbKernels.h"
#include "Sources/V210Unpacking.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

namespace ProResEncoder {
namespace {

using namespace ProResPixelFormat;

struct Preparation {
    uint32_t pixelFormat;
    // Equal to `pixelFormat` where only the chroma is filtered.
    uint32_t preparedFormat;
    RowConverter* convert;
};

// For 4:2:2 pictures. All others are fetched as they are.
constexpr Preparation kPreparations[] = {
    {kV210, kV216, UnpackV210Rows},        {kArgb8, kV216, ConvertArgb8BandToV216},
    {kR10k, kV216, ConvertR10kBandToV216}, {kR210, kV216, ConvertR210BandToV216},
    {kB64a, kV216, ConvertB64aBandToV216}, {kB64v, kV216, ConvertB64vBandToV216},
    {kY408, kY408, FilterChroma8},         {kR408, kR408, FilterChroma8},
    {kV408, kV408, FilterChromaV408},      {kY416, kY416, FilterChroma16},
    {kR4fl, kR4fl, FilterChromaFloat},
};

// Null means that the rows are fetched as they are.
const Preparation* FindPreparation(uint32_t pixelFormat, uint32_t chromaFormat) {
    if (chromaFormat != ProResCodec::kChroma422)
        return nullptr;
    for (const Preparation& preparation : kPreparations)
        if (preparation.pixelFormat == pixelFormat)
            return &preparation;
    return nullptr;
}

} // namespace

uint32_t PreparedPixelFormat(uint32_t pixelFormat, uint32_t chromaFormat) {
    const Preparation* preparation = FindPreparation(pixelFormat, chromaFormat);
    return preparation ? preparation->preparedFormat : pixelFormat;
}

ProResSourceFrame PrepareRows(const ProResSourceFrame& rows, uint32_t chromaFormat,
                              uint32_t matrixCoefficients, AlignedBuffer<uint8_t>& strip) {
    const Preparation* preparation = FindPreparation(rows.pixelFormat, chromaFormat);
    if (!preparation)
        return rows;
    // Whole vectors, which also leave room for the pair that an odd width ends with.
    const size_t rowBytes =
        (size_t(rows.width) * Find(preparation->preparedFormat)->bytesPerPixel + 15) / 16 * 16;
    // At 4 bytes per pixel a width of 5 gives rows of 32 bytes, enough for its three pairs of 8.
    // There is room for a full macroblock's rows, so the height must not exceed that.
    strip.Reserve(rowBytes * ProResCodec::kMacroblockSize);
    preparation->convert(rows.pixels, rows.rowBytes, strip.Data(), int32_t(rowBytes),
                         int32_t(rows.width), int32_t(rows.height), matrixCoefficients);
    // The answer points into `strip`, so it holds only until the strip is next filled or freed.
    return {strip.Data(), int32_t(rowBytes), preparation->preparedFormat, rows.width, rows.height};
}

} // namespace ProResEncoder
