/*
 * Turns the stored slices of a macroblock row into its final pixels. FinishMacroblockRow first
 * converts the row buffer if there is one, then mends the chroma where macroblocks meet, and calls
 * the post-processing last, so that it sees finished pixels. The chroma step works in place on the
 * output and reads pixels of both neighbouring macroblocks, which is why it has to wait until the
 * slices are stored.
 */
#include "Decoder/RowFinishing.h"

#include "Stores/StoreTables.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

using namespace ProResPixelFormat;
using ProResCodec::kMacroblockSize;

namespace ProResDecoder {
namespace {

RowConverter* FindRowConverter(uint32_t pixelFormat, bool alpha,
                               Processor::InstructionSet instructionSet) {
    // Without alpha, the first converter for the format that takes none is chosen. With alpha, one
    // that takes it replaces a plain one found earlier, and the plain one remains if there is no
    // other.
    RowConverter* converter = nullptr;
    for (const RowConverterMember& member : SelectRgbRowConverters(instructionSet))
        if (member.pixelFormat == pixelFormat && (!member.alpha || alpha) &&
            (!converter || member.alpha))
            converter = member.convert;
    return converter;
}

// The sum is formed as an int and can't overflow. Halves are rounded up: 1000 and 1101 give 1051.
uint16_t Mean(uint16_t a, uint16_t b) {
    return uint16_t((a + b + 1) >> 1);
}
float Mean(float a, float b) {
    return (b + a) * 0.5f;
}

// Stores see one macroblock at a time and repeat the chroma of its last pair, but that of the last
// pixel lies halfway to the next macroblock. Pixels have four components: A, Y', Cb and Cr.
template<typename Component>
void CompleteChroma(const OutputRows& output, int32_t macroblock, int32_t end) {
    constexpr size_t pixelBytes = 4 * sizeof(Component);
    constexpr size_t macroblockBytes = kMacroblockSize * pixelBytes;
    for (int32_t row = 0; row < output.rows; ++row) {
        // Points at Cb of the macroblock's last pixel, with Cr right behind it. One pixel back and
        // one pixel ahead lie the two samples to average; A and Y' stay untouched.
        uint8_t* chroma = output.dst + ptrdiff_t(row) * output.dstStride +
                          size_t(macroblock + 1) * macroblockBytes - pixelBytes +
                          2 * sizeof(Component);
        for (int32_t i = macroblock; i < end; ++i, chroma += macroblockBytes) {
            Component before[2], after[2];
            std::memcpy(before, chroma - pixelBytes, sizeof(before));
            std::memcpy(after, chroma + pixelBytes, sizeof(after));
            const Component between[2] = {Mean(before[0], after[0]), Mean(before[1], after[1])};
            std::memcpy(chroma, between, sizeof(between));
        }
    }
}

// Damaged slices keep what was there, and their neighbours take nothing from them.
template<typename Component>
void CompleteChromaOfStoredSlices(const OutputRows& output) {
    // A boundary counts only if there is a visible pixel behind it: a width of 32 has one, a width
    // of 33 has two.
    const int32_t boundaries = (output.width - 1) / int32_t(kMacroblockSize);
    int32_t macroblock = 0;
    for (size_t i = 0; i < output.slices.size(); ++i) {
        const SliceJob& slice = output.slices[i];
        const bool hasNeighbour = i + 1 < output.slices.size() && output.slices[i + 1].isStored;
        const int32_t next = macroblock + slice.macroblockCount;
        // The last boundary of a slice needs the next slice's first pixel. A slice of 8
        // macroblocks at the left edge completes boundaries 0 to 7 if its neighbour is stored,
        // otherwise 0 to 6.
        if (slice.isStored)
            CompleteChroma<Component>(output, macroblock,
                                      std::min(next - !hasNeighbour, boundaries));
        macroblock = next;
    }
}

} // namespace

bool CompletesChroma(uint32_t storeFormat, uint32_t chromaFormat) {
    return chromaFormat == ProResCodec::kChroma422 &&
           (storeFormat == kY416 || storeFormat == kR4fl);
}

bool CanConvertRows(uint32_t pixelFormat) {
    // Asks for a converter without alpha, since that one can also serve pictures with alpha.
    return pixelFormat == kV210 ||
           FindRowConverter(pixelFormat, false, Processor::InstructionSet::SSE2) != nullptr;
}

void FinishMacroblockRow(const PictureContext& picture, const BufferedRows& buffered,
                         const OutputRows& output) {
    const PixelStoreSelection& selection = picture.pixelStore;
    const OutputDescription& description = *selection.description;
    if (!selection.direct && description.pixelFormat == kV210)
        PackW216RowsToV210(buffered.pixels, buffered.stride, output.dst, output.dstStride,
                           output.width, output.rows, picture.instructionSet);
    else if (!selection.direct)
        FindRowConverter(description.pixelFormat, selection.alpha, picture.instructionSet)(
            buffered.pixels, buffered.stride, buffered.alpha, buffered.alphaStride, output.dst,
            output.dstStride, output.width, output.rows, picture.matrix, picture.table);

    if (CompletesChroma(selection.storeFormat, selection.chromaFormat)) {
        if (selection.storeFormat == kY416)
            CompleteChromaOfStoredSlices<uint16_t>(output);
        else
            CompleteChromaOfStoredSlices<float>(output);
    }
    if (description.postProcess)
        description.postProcess({output.dst, output.width, output.dstStride, output.dst,
                                 description.postProcessParam, output.dstStride, output.rows});
}

} // namespace ProResDecoder
