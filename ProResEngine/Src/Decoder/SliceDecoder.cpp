/*
 * Decodes the slices of a macroblock row in groups and stores their pixels. For each group
 * DecodeSlices parses the headers, has TakeParts copy the data and clear the coefficients, and
 * runs the level decoder on all the slices at once; then StoreSlice handles them one by one, with
 * alpha first and the inverse transforms after it. Each slice of a group has its own data and
 * coefficients in the state, while the scaled matrices, samples and edge buffer are shared, so
 * storing can't be interleaved.
 */
#include "Decoder/SliceDecoder.h"

#include "Common/BigEndian.h"
#include "Common/ChunkCursor.h"
#include "Decoder/BitReader.h"
#include "Syntax/PixelFormats.h"
#include "Syntax/Quantisation.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace ProResCodec;

namespace ProResDecoder {
namespace {

constexpr uint8_t kEightByteHeader = 0x7F; // would be 15 by the rule for all others

// The chroma blocks stand at one place, however wide the slice is.
constexpr uint32_t kFirstChroma = (kLumaBlocks * kBlockSamples) << kLog2MaxSliceWidth;

uint32_t ChromaBlocks(const PictureContext& picture) {
    return uint32_t(picture.blocksPerMacroblock) - kLumaBlocks;
}

void ScaleMatrices(SliceState& state, const PictureContext& picture, uint32_t quantiser) {
    // Neighbouring slices often have the same quantiser, and then the products are still valid.
    // Only the quantiser is compared, so it must be reset whenever the picture's matrices may have
    // changed.
    if (state.quantiser == quantiser)
        return;
    for (uint32_t i = 0; i < kBlockSamples; ++i) {
        state.lumaMatrix[i] = uint16_t(picture.lumaMatrix[i] * quantiser);
        state.chromaMatrix[i] = uint16_t(picture.chromaMatrix[i] * quantiser);
    }
    state.quantiser = quantiser;
}

void SetPlaces(SliceState& state, const PictureContext& picture) {
    // The scan is compared by its address, so a table must not change its contents in place
    // between calls.
    if (state.scan == picture.scan && state.scanLength == picture.scanLength &&
        state.blocksPerMacroblock == picture.blocksPerMacroblock)
        return;
    const uint32_t chromaBlocks = ChromaBlocks(picture) / 2; // of each component
    const uint32_t samples = picture.scanLength;
    for (uint32_t i = 0; i <= kLog2MaxSliceWidth; ++i) {
        state.lumaPlaces[i].Set(picture.scan, picture.scanLength, kLumaBlocks << i, samples);
        // Blocks of Cb and Cr alternate, so the next block of one component is two blocks away.
        // With 64 samples in a block, Cb starts at 0 and Cr at 64, and both advance by 128.
        state.chromaPlaces[i].Set(picture.scan, picture.scanLength, chromaBlocks << i, 2 * samples);
    }
    state.scan = picture.scan;
    state.scanLength = picture.scanLength;
    state.blocksPerMacroblock = picture.blocksPerMacroblock;
}

// Takes one part after the other out of the caller's chunks. A copy costs less than a check for the
// part's end at every refill of the readers.
class PartCopier {
public:
    PartCopier() = default;
    PartCopier(const SliceJob& job, const SliceHeader& header, uint8_t* destination)
        : mSource(job.data, job.available, job.next), mDestination(destination),
          mIsComplete(mSource.Skip(header.headerBytes)) {}

    // Parts must be taken in the order they have in the slice: luma, Cb, Cr, then alpha. The
    // destination needs room for all of them and for the padding behind each.
    const uint8_t* Copy(uint32_t bytes) {
        const uint8_t* part = mDestination;
        // Peek stands before the old flag so that the copy is made even when an earlier part was
        // cut short.
        mIsComplete = mSource.Peek(mDestination, bytes) == bytes && mIsComplete;
        mSource.Skip(bytes);
        // Readers may run past the end of a part; there they find zeros instead of the next part.
        std::memset(mDestination + bytes, 0, kPartPadding);
        mDestination += bytes + kPartPadding;
        return part;
    }
    bool IsComplete() const { return mIsComplete; }

private:
    // The constructor skips the header through mSource while it initialises mIsComplete, so
    // mSource has to be declared first.
    ChunkCursor mSource{nullptr, 0, nullptr};
    uint8_t* mDestination = nullptr;
    bool mIsComplete = false;
};

// Between its coefficients and its pixels.
struct OpenSlice {
    SliceJob* job;
    SliceHeader header;
    PartCopier copier;
};

SliceParts TakeParts(const SliceState& state, SliceState::Slice& memory, OpenSlice& slice) {
    const SliceJob& job = *slice.job;
    const SliceHeader& header = slice.header;
    const uint32_t samples = job.picture->scanLength;
    const uint32_t macroblocks = uint32_t(job.macroblockCount);
    int16_t* const luma = memory.coefficients;
    int16_t* const chroma = memory.coefficients + kFirstChroma;
    // The memory still holds the coefficients of an earlier slice. Only the blocks that this slice
    // has are cleared.
    std::fill_n(luma, macroblocks * kLumaBlocks * samples, int16_t{0});
    std::fill_n(chroma, macroblocks * ChromaBlocks(*job.picture) * samples, int16_t{0});

    // The logarithm of the width, which picks the places: 8 macroblocks give 3. It holds only for
    // powers of two, as the row's check demands.
    const uint32_t width = uint32_t(std::countr_zero(macroblocks));
    const CoefficientPlaces* const lumaPlaces = &state.lumaPlaces[width];
    const CoefficientPlaces* const chromaPlaces = &state.chromaPlaces[width];
    slice.copier = PartCopier(job, header, memory.data);
    const uint8_t* const lumaData = slice.copier.Copy(header.lumaBytes);
    const uint8_t* const cbData = slice.copier.Copy(header.cbBytes);
    const uint8_t* const crData = slice.copier.Copy(header.crBytes);
    return {{{lumaData, header.lumaBytes, luma, lumaPlaces},
             {cbData, header.cbBytes, chroma, chromaPlaces},
             {crData, header.crBytes, chroma + samples, chromaPlaces}},
            true};
}

// Only what lies inside the picture may be written.
void StoreEdgeMacroblock(SliceState& state, const SliceJob& job, uint8_t* dst, int32_t pixels,
                         const uint8_t* alpha) {
    constexpr int32_t stride = sizeof(state.edge) / kMacroblockSize;
    const PictureContext& picture = *job.picture;
    const PixelStoreSelection& selection = picture.pixelStore;
    // Takes the general store, not the job's, because that one was chosen for the address and
    // stride of the job's rows.
    selection.store(state.edge, state.samples, stride, job.rows, alpha, job.alphaStride,
                    picture.matrix, picture.table);
    const int32_t macroblockPixels = int32_t(kMacroblockSize >> picture.hReduction);
    // Two pixels share their chroma, so a pair is written whole: 5 visible pixels become 6. With
    // 64 bytes for 16 pixels, that copies 24 bytes of each row.
    if (ProResPixelFormat::Is422(selection.storeFormat))
        pixels = (pixels + 1) / 2 * 2;
    const size_t bytes = size_t(selection.macroblockBytes / macroblockPixels * pixels);
    for (int32_t row = 0; row < job.rows; ++row)
        std::memcpy(dst + ptrdiff_t(row) * job.dstStride, state.edge + row * stride, bytes);
}

// Lines that another thread wrote for the last picture are still in its processor's cache, and a
// macroblock's rows lie too far apart to be foreseen. Processors ignore addresses outside memory.
void FetchLinesForWriting(const SliceJob& job, const uint8_t* dst, ptrdiff_t begin, int32_t bytes) {
    constexpr int32_t lineBytes = 64;
    for (int32_t row = 0; row < job.rows; ++row)
        for (int32_t i = 0; i < bytes; i += lineBytes) {
            // Computed as an integer because the line may lie beyond the caller's buffer, where
            // pointer arithmetic isn't allowed.
            const uintptr_t line = reinterpret_cast<uintptr_t>(dst) +
                                   uintptr_t(ptrdiff_t{row} * job.dstStride + begin + i);
            asm volatile("prefetchw (%0)" : : "r"(line));
        }
}

void StoreMacroblocks(SliceState& state, const int16_t* coefficients, const SliceJob& job) {
    const PictureContext& picture = *job.picture;
    const uint32_t samples = picture.scanLength, chromaBlocks = ChromaBlocks(picture);
    const int32_t macroblockPixels = int32_t(kMacroblockSize >> picture.hReduction);
    const int16_t* luma = coefficients;
    const int16_t* chroma = coefficients + kFirstChroma;
    uint8_t* dst = job.dst;
    const uint8_t* alpha = job.alpha;
    const PixelStoreSelection& selection = picture.pixelStore;
    // Streaming takes the aligned store; if the target didn't allow it, the pixels go through the
    // cache after all.
    const bool isStreamed = selection.streaming && job.store == selection.alignedStore;
    // Streamed pixels bypass the cache, so fetching their lines would be wasted.
    const bool isFetched = selection.direct && !isStreamed;

    // With 40 visible pixels and macroblocks of 16, two are stored whole, the third goes through
    // the edge buffer with 8, and the others aren't even transformed.
    for (int32_t visible = job.visiblePixels, i = 0; i < job.macroblockCount && visible > 0; ++i) {
        // At macroblock 0 this fetches 4 and 5, at 2 it fetches 6 and 7. In a slice of 8 the later
        // steps reach into the next slice, whose first four macroblocks are thus fetched in time.
        if (isFetched && i % 2 == 0) // two macroblocks, four ahead
            FetchLinesForWriting(job, dst, 4 * selection.macroblockBytes,
                                 2 * selection.macroblockBytes);
        picture.inverseTransform(luma, state.samples, picture.outputBits, state.lumaMatrix,
                                 kLumaBlocks);
        picture.inverseTransform(chroma, state.samples + kLumaBlocks * samples, picture.outputBits,
                                 state.chromaMatrix, chromaBlocks);
        if (visible >= macroblockPixels)
            job.store(dst, state.samples, job.dstStride, job.rows, alpha, job.alphaStride,
                      picture.matrix, picture.table);
        else
            StoreEdgeMacroblock(state, job, dst, visible, alpha);
        luma += kLumaBlocks * samples;
        chroma += chromaBlocks * samples;
        dst += selection.macroblockBytes;
        if (alpha)
            alpha += kMacroblockSize * picture.alphaEntry.bytesPerSample;
        visible -= macroblockPixels;
    }
}

// Whether its alpha is opaque.
bool StoreSlice(SliceState& state, const int16_t* coefficients, OpenSlice& slice) {
    const SliceJob& job = *slice.job;
    const PictureContext& picture = *job.picture;
    ScaleMatrices(state, picture, slice.header.quantiser);
    // Holds if the alpha isn't decoded: a picture that carries alpha then counts as not opaque.
    bool isOpaque = picture.alphaEntry.alphaType == 0;
    if (job.alpha) {
        const uint32_t bytes = slice.header.alphaBytes;
        // The alpha has all its rows even when the picture is reduced, so the count is scaled back
        // up: 8 rows with a reduction of 1 are 16 rows of alpha.
        isOpaque = picture.alphaEntry.decode(BitReader(slice.copier.Copy(bytes), bytes), job.alpha,
                                             job.alphaStride,
                                             kMacroblockSize * uint32_t(job.macroblockCount),
                                             uint32_t(job.rows) << picture.vReduction);
    }
    StoreMacroblocks(state, coefficients, job);
    return isOpaque;
}

} // namespace

bool ParseSliceHeader(const SliceJob& job, SliceHeader& header) {
    uint8_t bytes[8];
    ChunkCursor(job.data, job.available, job.next).Peek(bytes, sizeof(bytes));
    // The upper five bits give the size in bytes, so 0x40 means 8.
    header.headerBytes = bytes[0] == kEightByteHeader ? 8 : bytes[0] >> 3;
    header.quantiser =
        uint32_t(ScaleFromQuantiser(std::clamp<int32_t>(bytes[1], 1, kMaxQuantiser)));
    header.lumaBytes = ReadBigEndian16(bytes + 2);
    header.cbBytes = ReadBigEndian16(bytes + 4);

    // The last part has no size of its own and gets what remains. Of 1000 bytes with a header of
    // 8, luma of 600 and Cb of 150, 242 remain; with alpha and a Cr of 140, the alpha gets 102.
    int32_t rest = job.sliceSize - int32_t(header.headerBytes + header.lumaBytes + header.cbBytes);
    header.crBytes = uint32_t(rest);
    header.alphaBytes = 0;
    if (job.picture->alphaEntry.alphaType != 0) {
        header.crBytes = ReadBigEndian16(bytes + 6);
        rest -= int32_t(header.crBytes);
        header.alphaBytes = uint32_t(rest);
    }
    // A negative rest means that the sizes exceed the slice. The part sizes made from it are then
    // meaningless and must not be used.
    return header.headerBytes > 0 && int32_t(header.headerBytes) < job.sliceSize && rest >= 0;
}

// Expects at least one job, and the same picture in all of them.
DecodedSlices DecodeSlices(SliceState& state, std::span<SliceJob> jobs) {
    const PictureContext& picture = *jobs[0].picture;
    SetPlaces(state, picture);
    DecodedSlices decoded = {true, true};
    for (auto job = jobs.begin(); job != jobs.end();) {
        OpenSlice open[kSlicesTogether];
        SliceParts parts[kSlicesTogether];
        uint32_t count = 0;
        for (; job != jobs.end() && count < kSlicesTogether; ++job) {
            job->isStored = ParseSliceHeader(*job, open[count].header);
            // A slice with a bad header takes no place in the group; the next one gets it. Its
            // alpha is unknown, so the row no longer counts as opaque.
            if (!job->isStored) {
                decoded = {false, false};
                continue;
            }
            open[count].job = &*job;
            parts[count] = TakeParts(state, state.slices[count], open[count]);
            ++count;
        }
        SelectLevelDecoder(picture.instructionSet).decode(parts, count);
        // Slices with damaged coefficients are stored too and keep isStored; the damage shows in
        // isIntact alone.
        for (uint32_t i = 0; i < count; ++i) {
            const bool isOpaque = StoreSlice(state, state.slices[i].coefficients, open[i]);
            decoded.isOpaque = decoded.isOpaque && isOpaque;
            // Asked after StoreSlice, because the alpha is copied there and may turn out to be cut
            // short.
            decoded.isIntact = decoded.isIntact && parts[i].isIntact && open[i].copier.IsComplete();
        }
    }
    return decoded;
}

} // namespace ProResDecoder
