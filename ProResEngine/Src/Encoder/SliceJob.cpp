/*
 * Takes the slices of a macroblock row from source pixels to the job's step. The row is cut out of
 * the picture, its alpha is coded, and then each slice is fetched, transformed and handed to the
 * step. Samples and fresh coefficients lie in the worker's buffers, which hold one slice at a
 * time, so two jobs can't use the same worker at once. A kUseKept job skips all this and needs an
 * earlier kMakeAndKeep job to have filled the same slices.
 */
#include "Encoder/SliceJob.h"

#include "Common/RoundingMode.h"
#include "Encoder/SliceTransform.h"
#include "Sources/RowPreparation.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>

using namespace ProResCodec;

namespace {

// The last row may be short: of 1080 lines, row 67 starts at 1072 and has 8. `mbY` must start
// inside the window, or the unsigned height wraps.
ProResSourceFrame MacroblockRow(const ProResSourceFrame& window, uint32_t mbY) {
    const uint32_t top = mbY * kMacroblockSize;
    ProResSourceFrame rows = window;
    rows.pixels += ptrdiff_t(top) * window.rowBytes;
    rows.height = std::min(kMacroblockSize, window.height - top);
    return rows;
}

const uint8_t* MacroblockColumn(const ProResSourceFrame& rows, uint32_t mbX) {
    return rows.pixels +
           size_t(mbX) * kMacroblockSize * ProResPixelFormat::Find(rows.pixelFormat)->bytesPerPixel;
}

// Answers whether the slice is opaque.
bool CodeSliceAlpha(const ProResAlphaCoder& coder, const ProResSourceFrame& rows,
                    ProResSliceRecord& slice) {
    const uint32_t sliceColumns = kMacroblockSize << slice.log2Width;
    // A slice may reach beyond the picture: with 1910 columns, one of 8 macroblocks at mbX 112 has
    // 118 of its 128, and the coder is told of the 10 that lack.
    const uint32_t columns = std::min(sliceColumns, rows.width - slice.mbX * kMacroblockSize);
    bool isOpaque = true;
    slice.alphaBytes = coder.encode({MacroblockColumn(rows, slice.mbX), rows.rowBytes, columns,
                                     sliceColumns - columns, rows.height},
                                    slice.alphaData, slice.alphaCapacity, isOpaque);
    return isOpaque;
}

void FetchSlice(const ProResEncoder::ProResSourceFetch& fetch, const ProResSourceFrame& rows,
                const ProResSliceRecord& slice, int16_t* samples) {
    const uint32_t end = slice.mbX + (1u << slice.log2Width);
    for (uint32_t mbX = slice.mbX; mbX < end; ++mbX) {
        const uint32_t columns = std::min(kMacroblockSize, rows.width - mbX * kMacroblockSize);
        ProResEncoder::FetchMacroblock(fetch, MacroblockColumn(rows, mbX), rows.rowBytes,
                                       int32_t(rows.height), int32_t(columns), samples);
        samples += slice.blocksPerMacroblock * kBlockSamples;
    }
}

// The transform writes all over a slice, and would wait for memory: it works in the cache.
void KeepCoefficients(ProResSliceRecord& slice) {
    std::copy_n(slice.coefficients, CoefficientCount(slice), slice.keptCoefficients);
    slice.coefficients = slice.keptCoefficients;
}

} // namespace

void ProResEncoder::EncodeSliceJob(ProResWorkerContext& worker, const ProResSliceJob& job) {
    const ScopedRoundToNearest rounding;
    const ProResPictureSource& picture = *job.picture;
    if (job.coefficients == ProResSliceJob::kUseKept) {
        for (ProResSliceRecord& slice : job.slices)
            (*job.step)(worker.quantState, slice, worker.sums);
        return;
    }
    const ProResSourceFrame source = MacroblockRow(picture.window, job.mbY);
    // Alpha comes from the source rows, not from the prepared ones. `&=` doesn't short-circuit, so
    // slices after a transparent one are still coded.
    if (picture.alpha.encode)
        for (ProResSliceRecord& slice : job.slices)
            worker.alphaOpaque &= CodeSliceAlpha(picture.alpha, source, slice);

    const ProResSourceFrame rows =
        PrepareRows(source, picture.chromaFormat, picture.fetch.matrixCoefficients, worker.strip);
    for (ProResSliceRecord& slice : job.slices) {
        slice.coefficients = worker.coefficients;
        FetchSlice(picture.fetch, rows, slice, worker.samples);
        TransformSlice(GetBlockKernels(), slice, worker.samples);
        (*job.step)(worker.quantState, slice, worker.sums);
        // Has to happen before the next slice, which overwrites the worker's coefficients.
        if (job.coefficients == ProResSliceJob::kMakeAndKeep)
            KeepCoefficients(slice);
    }
}
