/*
 * Decodes one macroblock row of a picture, from the check of its jobs to the finished output.
 * DecodeMacroblockRow refuses unusable arguments, reserves memory, places the slices, has
 * DecodeSlices decode and store them, and leaves the rest to FinishMacroblockRow. With a direct
 * store the slices write into the caller's rows; otherwise they fill a row buffer that is
 * converted afterwards. The buffers and the slice state belong to the context and are used again
 * for the next row, so a context can serve one call at a time.
 */
#include "Decoder/RowFinishing.h"
#include "Decoder/SliceDecoder.h"
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <emmintrin.h>
#include <new>
#include <span>

using ProResCodec::kLog2MaxSliceWidth;
using ProResCodec::kMacroblockSize;

namespace ProResDecoder {
namespace {

constexpr size_t kAlignment = 64;

// Rows for a macroblock row; they grow and never shrink. False without memory.
bool ReserveRows(uint8_t*& buffer, int32_t& capacity, int32_t& stride, int64_t rowBytes) {
    // Nothing in the old rows is needed again, so they are freed first. The capacity stays 0 until
    // the allocation has succeeded; after a failure the next call tries again instead of taking a
    // null buffer for a large one.
    if (rowBytes > capacity) {
        std::free(buffer);
        capacity = 0;
        const size_t bytes = size_t(rowBytes) * kMacroblockSize;
        // The size must be a multiple of the alignment: 1000 bytes become 1024.
        buffer = static_cast<uint8_t*>(
            std::aligned_alloc(kAlignment, (bytes + kAlignment - 1) / kAlignment * kAlignment));
        if (!buffer)
            return false;
        capacity = int32_t(rowBytes);
    }
    // The stride follows the present row even if the buffer was made for a wider one.
    stride = int32_t(rowBytes);
    return true;
}

constexpr int32_t kMaxMacroblocksPerRow = 4096; // widths have 16 bits

// Must pass before the row is checked, because that check follows the description and shifts by
// the reductions. Each step of a reduction halves one side of a block: with 1 in both directions
// the scan has a quarter of kBlockSamples.
bool IsUsable(const PictureContext& picture) {
    const PixelStoreSelection& selection = picture.pixelStore;
    return selection.store && selection.alignedStore && selection.description && picture.scan &&
           picture.inverseTransform && picture.lumaMatrix && picture.chromaMatrix &&
           picture.hReduction <= 3 && picture.vReduction <= 3 &&
           picture.scanLength ==
               ProResCodec::kBlockSamples >> (picture.hReduction + picture.vReduction) &&
           picture.blocksPerMacroblock ==
               int32_t(ProResCodec::BlocksPerMacroblock(selection.chromaFormat)) &&
           picture.width > 0 && (!selection.alpha || picture.alphaEntry.decode);
}

// The slices must share one picture and one number of rows, since target, buffers and finishing
// are set up once from the first slice. Their widths are powers of two because the slice decoder
// uses the logarithm as an index.
bool IsUsable(const MacroblockRow& row, const PictureContext& picture) {
    const int32_t rows = row.slices[0].rows;
    int64_t macroblocks = 0;
    for (const SliceJob& slice : std::span(row.slices, size_t(row.sliceCount))) {
        if (slice.picture != &picture || slice.rows != rows || slice.macroblockCount < 1 ||
            slice.macroblockCount > 1 << kLog2MaxSliceWidth ||
            !std::has_single_bit(uint32_t(slice.macroblockCount)) ||
            slice.sliceSize > kMaxSliceBytes)
            return false;
        macroblocks += slice.macroblockCount;
    }
    // "v210" is packed from whole rows, and only downwards.
    const bool isPacked = picture.pixelStore.description->pixelFormat == ProResPixelFormat::kV210;
    // A converted row needs all its macroblocks, or the conversion would read buffer contents that
    // no slice has written. The limit on macroblocks is tested before they are multiplied by
    // kMacroblockSize, which keeps that product small.
    return rows >= 0 && rows <= int32_t(kMacroblockSize >> picture.vReduction) &&
           macroblocks <= row.macroblocksPerRow &&
           (picture.pixelStore.direct || macroblocks == row.macroblocksPerRow) && // converted whole
           row.macroblocksPerRow <= kMaxMacroblocksPerRow &&
           picture.width <= row.macroblocksPerRow * int32_t(kMacroblockSize) && row.dst &&
           (!isPacked || picture.dstStride >= ProResPixelFormat::MinRowBytes(
                                                  ProResPixelFormat::kV210,
                                                  uint32_t(picture.width >> picture.hReduction)));
}

// Where the slices of a row write: the caller's rows, or the row buffer.
struct StoreTarget {
    uint8_t* dst;
    int32_t stride;
    PixelStore* store;
};

StoreTarget SelectTarget(const DecoderContext& context, const MacroblockRow& row,
                         const PictureContext& picture) {
    const PixelStoreSelection& selection = picture.pixelStore;
    StoreTarget target = {row.dst, picture.dstStride, selection.store};
    if (!selection.direct) {
        target.dst = context.rowBuffer;
        target.stride = context.rowBufferStride;
    }
    // The OR keeps every low bit that is set in one of the three, so a single test covers the
    // address, the stride and the step between macroblocks. A stride of 5128 is no multiple of 16
    // and rules out the aligned store, however well the others fit.
    const uintptr_t all = reinterpret_cast<uintptr_t>(target.dst) | uintptr_t(target.stride) |
                          uintptr_t(selection.macroblockBytes);
    if (all % 16 == 0)
        target.store = selection.alignedStore;
    return target;
}

bool ReserveBuffers(DecoderContext& context, const MacroblockRow& row,
                    const PictureContext& picture) {
    const PixelStoreSelection& selection = picture.pixelStore;
    if (!selection.direct &&
        !ReserveRows(context.rowBuffer, context.rowBufferCapacity, context.rowBufferStride,
                     int64_t(row.macroblocksPerRow) * selection.macroblockBytes))
        return false;
    // A slice that is stored directly needs its alpha only until then.
    const int64_t macroblocks = selection.direct ? 1 << kLog2MaxSliceWidth : row.macroblocksPerRow;
    return !picture.alphaEntry.decode ||
           ReserveRows(context.alphaBuffer, context.alphaBufferCapacity, context.alphaBufferStride,
                       macroblocks * kMacroblockSize * picture.alphaEntry.bytesPerSample);
}

// `macroblock` is the number of those before the slice.
void PlaceSlice(SliceJob& slice, int32_t macroblock, const StoreTarget& target,
                const DecoderContext& context, int32_t visibleWidth) {
    const PictureContext& picture = *slice.picture;
    const PixelStoreSelection& selection = picture.pixelStore;
    slice.store = target.store;
    slice.dst = target.dst + ptrdiff_t(macroblock) * selection.macroblockBytes;
    slice.dstStride = target.stride;
    // In a directly stored picture 1000 pixels wide, a slice after 62 macroblocks of 16 pixels has
    // 1000 - 992 = 8 visible pixels. The value can exceed the slice's own width.
    slice.visiblePixels =
        visibleWidth - macroblock * int32_t(kMacroblockSize >> picture.hReduction);
    slice.alpha = nullptr;
    slice.alphaStride = 0;
    if (!picture.alphaEntry.decode)
        return;
    const uint32_t alphaBytes = kMacroblockSize * picture.alphaEntry.bytesPerSample;
    // Slices that are stored directly all start at the beginning of this buffer. That works
    // because the alpha of one is decoded and stored before the alpha of the next is decoded.
    slice.alpha = context.alphaBuffer;
    slice.alphaStride = uint32_t(slice.macroblockCount) * alphaBytes;
    if (!selection.direct) { // the whole row's alpha waits for the conversion
        slice.alpha += size_t(macroblock) * alphaBytes;
        slice.alphaStride = uint32_t(context.alphaBufferStride);
    }
}

// Buffered rows hold another row, or nothing yet, where a slice can't be decoded.
void FillWithBlack(const SliceJob& slice) {
    // Chroma in the middle of its range and luma at the black level of video range, for two
    // pixels.
    constexpr uint16_t blackPixels[4] = {0x8000, 0x1000, 0x8000, 0x1000}; // "v216" and "w216"
    const PictureContext& picture = *slice.picture;
    const int32_t rowBytes = slice.macroblockCount * picture.pixelStore.macroblockBytes;
    for (int32_t row = 0; row < slice.rows; ++row)
        for (int32_t i = 0; i < rowBytes; i += int32_t(sizeof(blackPixels)))
            std::memcpy(slice.dst + ptrdiff_t(row) * slice.dstStride + i, blackPixels,
                        sizeof(blackPixels));
    const size_t alphaBytes =
        size_t(slice.macroblockCount) * kMacroblockSize * picture.alphaEntry.bytesPerSample;
    // Full alpha keeps the black visible.
    for (int32_t row = 0; slice.alpha && row < slice.rows; ++row)
        std::memset(slice.alpha + size_t(row) * slice.alphaStride, 0xFF, alphaBytes);
}

} // namespace

// Overwrites the context without freeing anything, so one that is in use must be released first.
DecoderContext* InitializeContext(DecoderContext* context) {
    *context = {};
    // A failure leaves null here, which DecodeMacroblockRow later reports as kOutOfMemory.
    context->sliceState = new (std::nothrow) SliceState;
    return context;
}

// Leaves the context empty, so that releasing it twice does no harm.
void ReleaseContext(DecoderContext* context) {
    std::free(context->rowBuffer);
    std::free(context->alphaBuffer);
    delete context->sliceState;
    *context = {};
}

Result DecodeMacroblockRow(DecoderContext* context, MacroblockRow* row) {
    if (!row->slices || row->sliceCount < 1 || !row->slices[0].picture)
        return kBadArgument;
    const PictureContext& picture = *row->slices[0].picture;
    const int32_t rows = row->slices[0].rows;
    if (!IsUsable(picture) || !IsUsable(*row, picture))
        return kBadArgument;
    // Nothing is written for an empty row, and allOpaque keeps its old value.
    if (rows == 0)
        return kSuccess;
    if (!context->sliceState || !ReserveBuffers(*context, *row, picture))
        return kOutOfMemory;

    const PixelStoreSelection& selection = picture.pixelStore;
    const StoreTarget target = SelectTarget(*context, *row, picture);
    const int32_t width = picture.width >> picture.hReduction;
    // The row buffer has room for whole macroblocks, so no slice needs the slower way for a cut
    // edge there. The conversion cuts the row to the picture's width.
    const int32_t visibleWidth =
        selection.direct ? width : row->macroblocksPerRow * int32_t(kMacroblockSize);

    context->sliceState->quantiser = 0; // the matrices may be another picture's
    const std::span slices(row->slices, size_t(row->sliceCount));
    int32_t macroblock = 0;
    for (SliceJob& slice : slices) {
        PlaceSlice(slice, macroblock, target, *context, visibleWidth);
        macroblock += slice.macroblockCount;
    }
    const DecodedSlices decoded = DecodeSlices(*context->sliceState, slices);
    row->allOpaque = decoded.isOpaque;
    // In directly stored pictures such slices leave the caller's pixels as they were.
    for (const SliceJob& slice : slices)
        if (!slice.isStored && !selection.direct)
            FillWithBlack(slice);
    // Streaming stores are weakly ordered. Without the fence another thread could learn that the
    // row is done before it can see all the pixels.
    if (selection.streaming)
        _mm_sfence();
    FinishMacroblockRow(
        picture,
        {context->rowBuffer, context->rowBufferStride, context->alphaBuffer,
         context->alphaBufferStride},
        {{row->slices, size_t(row->sliceCount)}, row->dst, picture.dstStride, width, rows});
    // Damaged data doesn't keep the row from being finished; the result merely tells of it.
    return decoded.isIntact ? kSuccess : kDamagedData;
}

} // namespace ProResDecoder
