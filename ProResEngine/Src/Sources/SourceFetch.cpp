/*
 * Finds the kernel that turns a pixel layout into the blocks of one macroblock, and runs it.
 * SelectSourceFetch looks up the pair of layout and chroma format once, and FetchMacroblock then
 * uses the result for each macroblock. Kernels work on full macroblocks, so one that the picture's
 * edge cuts off is first copied and completed by repeating its last pixels and rows.
 */
#include "Sources/SourceFetch.h"

#include "Sources/RgbKernels.h"
#include "Sources/YCbCrKernels.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <cstddef>
#include <cstring>

namespace ProResEncoder {
namespace {

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;
using ProResCodec::kMacroblockSize;

struct FetchMember {
    uint32_t pixelFormat;
    uint32_t chromaFormat;
    BlockKernel* kernel;
};

// kR10k and kR210 have no 4:2:2 entry because row preparation turns them into kV216 for that.
constexpr FetchMember kFetchMembers[] = {
    {k2vuy, kChroma422, Convert2vuyBlock422},   {kYuvs, kChroma422, ConvertYuvsBlock422},
    {kV216, kChroma422, ConvertV216Block422},   {kV408, kChroma422, ConvertV408Block422},
    {kV408, kChroma444, ConvertV408Block444},   {kY408, kChroma422, ConvertY408Block422},
    {kY408, kChroma444, ConvertY408Block444},   {kR408, kChroma422, ConvertR408Block422},
    {kR408, kChroma444, ConvertR408Block444},   {kY416, kChroma422, ConvertY416Block422},
    {kY416, kChroma444, ConvertY416Block444},   {kR4fl, kChroma422, ConvertR4flBlock422},
    {kR4fl, kChroma444, ConvertR4flBlock444},   {kArgb8, kChroma422, ConvertArgb8Block422},
    {kArgb8, kChroma444, ConvertArgb8Block444}, {kB64a, kChroma422, ConvertB64aBlock422},
    {kB64a, kChroma444, ConvertB64aBlock444},   {kB64v, kChroma422, ConvertB64vBlock422},
    {kB64v, kChroma444, ConvertB64vBlock444},   {kR10k, kChroma444, ConvertR10kBlock444},
    {kR210, kChroma444, ConvertR210Block444},   {kN302, kChroma444, ConvertN302Block444},
};

// Sizes the copy in FetchMacroblock, 16 * 16 * 16 = 4096 bytes, so no layout in the table may have
// larger pixels.
constexpr size_t kMaxBytesPerPixel = 16;

// Where the packed 4:2:2 layouts hold the luma of a pixel.
uint32_t LumaOffset(const ProResSourceFetch& fetch) {
    return fetch.pixelFormat == kYuvs ? 0 : fetch.bytesPerPixel / 2;
}

// Completes a row from its first `columns` pixels.
void RepeatLastPixel(uint8_t* row, size_t columns, const ProResSourceFetch& fetch) {
    const size_t pixelBytes = fetch.bytesPerPixel;
    size_t unit = pixelBytes;
    if (Is422(fetch.pixelFormat)) {
        // Two pixels share one Cb and Cr, so only whole pairs can be repeated.
        unit = 2 * pixelBytes;
        if (columns % 2 != 0) {
            // The pair's chroma is complete, only its second luma lies outside the picture.
            uint8_t* luma = row + (columns - 1) * pixelBytes + LumaOffset(fetch);
            // With five columns at 2 bytes per pixel and the luma at offset 1, byte 9 is copied to
            // byte 11, and the row then counts as six columns.
            std::memcpy(luma + pixelBytes, luma, pixelBytes / 2);
            ++columns;
        }
    }
    // Each step copies the unit just written, so at least one column must be present. In 4:2:2 an
    // even count repeats both lumas of the last pair in turn.
    for (size_t end = columns * pixelBytes; end < kMacroblockSize * pixelBytes; end += unit)
        std::memcpy(row + end, row + end - unit, unit);
}

} // namespace

ProResSourceFetch SelectSourceFetch(uint32_t pixelFormat, uint32_t chromaFormat,
                                    uint32_t matrixCoefficients) {
    for (const FetchMember& member : kFetchMembers)
        if (member.pixelFormat == pixelFormat && member.chromaFormat == chromaFormat)
            return {member.kernel, pixelFormat, Find(pixelFormat)->bytesPerPixel,
                    matrixCoefficients};
    // No entry matched. FetchMacroblock calls the kernel without checking it, so this empty answer
    // must not be passed on to it.
    return {};
}

void FetchMacroblock(const ProResSourceFetch& fetch, const uint8_t* src, int32_t rowBytes,
                     int32_t rows, int32_t columns, int16_t* blocks) {
    constexpr int32_t size = kMacroblockSize;
    if (rows == size && columns == size)
        return fetch.kernel(src, rowBytes, blocks, fetch.matrixCoefficients);

    alignas(16) uint8_t copy[size * size * kMaxBytesPerPixel];
    const size_t copyRowBytes = size * fetch.bytesPerPixel;
    // Five columns of 4:2:2 copy six pixels, because part of the last pair's chroma is stored with
    // its second pixel.
    const size_t pixelsToCopy = size_t(Is422(fetch.pixelFormat) ? (columns + 1) & ~1 : columns);
    for (int32_t row = 0; row < size; ++row) {
        uint8_t* dst = copy + size_t(row) * copyRowBytes;
        // Rows below the picture repeat the one above, which is already completed to full width.
        // Row 0 has none above it, so `rows` must be at least 1.
        if (row >= rows) {
            std::memcpy(dst, dst - copyRowBytes, copyRowBytes);
            continue;
        }
        std::memcpy(dst, src + ptrdiff_t(row) * rowBytes, pixelsToCopy * fetch.bytesPerPixel);
        // Gets the true column count, not the rounded one, so that a second luma from outside the
        // picture is overwritten.
        RepeatLastPixel(dst, size_t(columns), fetch);
    }
    fetch.kernel(copy, int32_t(copyRowBytes), blocks, fetch.matrixCoefficients);
}

} // namespace ProResEncoder
