#include "Decoding/ChunkOutput.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kBlockValues = 64;

// A chunk is worked on in strips whose samples stay in the processor's first cache. Each is a whole
// number of 16-pixel groups wide, which is what the vector converters take at a time.
constexpr uint32_t kStripColumns = 256;
constexpr uint32_t kMaxMcuRows = 4 * 8;
constexpr uint32_t kStripMcus[] = {0, 32, 16, 8, 8}; // by the largest horizontal factor

struct Strip {
    uint32_t firstMcu; // in the chunk
    uint32_t mcuCount;

    alignas(64) int16_t samples[kMaxComponents][kStripColumns * kMaxMcuRows];
    // The samples beside each row, for components that a filter widens.
    int16_t left[kMaxComponents][kMaxMcuRows];
    int16_t right[kMaxComponents][kMaxMcuRows];
    alignas(64) int16_t widened[kMaxComponents][kStripColumns];
};

// Without an end position the block itself tells which of the transforms serves it.
int32_t CountCoefficients(const int16_t* block) {
    uint64_t halves[16]; // of rows: columns 0 to 3, then 4 to 7
    std::memcpy(halves, block, sizeof(halves));
    uint64_t outsideCorner4 = halves[1] | halves[3] | halves[5] | halves[7];
    for (int half = 8; half < 16; ++half)
        outsideCorner4 |= halves[half];
    if (outsideCorner4 != 0)
        return kBlockValues;
    const bool inCorner2 =
        (halves[4] | halves[6]) == 0 && (block[2] | block[3] | block[10] | block[11]) == 0;
    if (!inCorner2)
        return 10; // zigzag positions inside the 4 x 4 corner
    return (block[1] | block[8] | block[9]) != 0 ? 3 : 1;
}

class StripOutput {
public:
    StripOutput(const ChunkRecord& chunk, const ImageOutput& output, Strip& strip)
        : mChunk(chunk), mOutput(output), mFrame(*output.frame), mStrip(strip) {}

    void InverseTransform() {
        for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
            InverseTransformComponent(c);
            if (IsFiltered(c))
                FindNeighbors(c);
        }
    }

    void ConvertRows() {
        const uint32_t firstColumn =
            mChunk.firstColumn + mStrip.firstMcu * 8 * mFrame.maxHorizontal;
        const uint32_t firstRow = mOutput.Scaled(mChunk.firstRow);
        RowConversion conversion;
        conversion.firstColumn = mOutput.Scaled(firstColumn);
        conversion.count =
            int32_t(std::min(mStrip.mcuCount * mFrame.maxHorizontal * mOutput.blockSize,
                             mOutput.Width() - std::min(mOutput.Width(), conversion.firstColumn)));
        conversion.rows =
            std::min<uint32_t>(mFrame.maxVertical * mOutput.blockSize,
                               mOutput.Height() - std::min(mOutput.Height(), firstRow));
        conversion.firstRow = mOutput.Scaled(mChunk.rowInPlanes);
        conversion.planes = &mOutput.planes;
        conversion.componentCount = mFrame.componentCount;
        conversion.fillFirstPlane = mOutput.fillFirstPlane;
        conversion.fillByte = mOutput.fillByte;
        if (IsUpsampledByConversion())
            ConvertStrip(conversion);
        else
            UpsampleAndConvert(conversion);
    }

private:
    const FrameComponent& Component(uint32_t c) const { return mFrame.components[c]; }
    uint32_t BlocksPerMcu(uint32_t c) const {
        return Component(c).horizontal * Component(c).vertical;
    }
    uint32_t HorizontalRatio(uint32_t c) const {
        return mFrame.maxHorizontal / Component(c).horizontal;
    }
    uint32_t VerticalRatio(uint32_t c) const { return mFrame.maxVertical / Component(c).vertical; }
    uint32_t RowLength(uint32_t c) const {
        return mStrip.mcuCount * Component(c).horizontal * mOutput.blockSize;
    }
    // Filters exist for a ratio of 2; a DC value stands for a whole block and is only repeated.
    bool IsFiltered(uint32_t c) const {
        return mOutput.upsampling != UpsamplingMode::Repeat && HorizontalRatio(c) == 2 &&
               mOutput.blockSize > 1;
    }

    // The conversion can repeat chroma on its way, as long as both components are alike.
    bool IsUpsampledByConversion() const {
        for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
            const uint32_t like = RowConversion::IsChroma(int(c)) ? 1 : 0;
            if (HorizontalRatio(c) != HorizontalRatio(like) ||
                VerticalRatio(c) != VerticalRatio(like) || IsFiltered(c))
                return false;
        }
        return HorizontalRatio(0) == 1 && VerticalRatio(0) == 1 &&
               (mFrame.componentCount == 1 || HorizontalRatio(1) <= 2);
    }

    void ConvertStrip(RowConversion& conversion) const {
        for (uint32_t c = 0; c < mFrame.componentCount; ++c)
            conversion.components[c] = mStrip.samples[c];
        conversion.step = RowLength(0);
        if (mFrame.componentCount > 1) {
            conversion.chromaColumns = uint8_t(HorizontalRatio(1));
            conversion.chromaRows = uint8_t(VerticalRatio(1));
        }
        mOutput.convert(conversion);
    }

    void UpsampleAndConvert(RowConversion& conversion) {
        const uint32_t rows = uint32_t(conversion.rows);
        conversion.rows = 1;
        for (uint32_t row = 0; row < rows && conversion.count > 0; ++row, ++conversion.firstRow) {
            for (uint32_t c = 0; c < mFrame.componentCount; ++c)
                conversion.components[c] = UpsampledRow(c, row, conversion.count);
            mOutput.convert(conversion);
        }
    }

    // The index counts the component's blocks from the strip's first one, also backwards.
    const int16_t* Block(uint32_t c, ptrdiff_t index) const {
        return mChunk.coefficients[c] + InChunk(c, index) * kBlockValues;
    }
    int32_t Count(uint32_t c, ptrdiff_t index) const {
        const uint8_t* ends = mChunk.endPositions[c];
        return ends ? ends[InChunk(c, index)] : CountCoefficients(Block(c, index));
    }
    ptrdiff_t InChunk(uint32_t c, ptrdiff_t index) const {
        return ptrdiff_t{mStrip.firstMcu} * BlocksPerMcu(c) + index;
    }

    void TransformBlock(uint32_t c, ptrdiff_t index, int16_t* out, uint32_t rowLength) const {
        Impl::TransformBlock(*mOutput.transforms, mOutput.blockSize, out, Block(c, index),
                             rowLength, mOutput.quantTables[c].dequant, Count(c, index));
    }

    void TransformPair(uint32_t c, ptrdiff_t first, ptrdiff_t second, int16_t* out) const {
        mOutput.transformPair(
            out, RowLength(c),
            {{Block(c, first), Block(c, second)}, {Count(c, first), Count(c, second)}},
            mOutput.quantTables[c].dequant);
    }

    void InverseTransformComponent(uint32_t c) {
        const uint32_t vertical = Component(c).vertical;
        for (uint32_t row = 0; row < vertical; ++row)
            InverseTransformRow(c, row);
    }

    // The strip's blocks that stand side by side.
    void InverseTransformRow(uint32_t c, uint32_t row) {
        const uint32_t horizontal = Component(c).horizontal, blockSize = mOutput.blockSize;
        const bool hasPairs = mOutput.transformPair && blockSize == 8;
        int16_t* out = mStrip.samples[c] + row * blockSize * RowLength(c);
        constexpr ptrdiff_t kNone = -1;
        ptrdiff_t waiting = kNone; // a pair's first block
        for (uint32_t mcu = 0; mcu < mStrip.mcuCount; ++mcu) {
            const ptrdiff_t first = mcu * BlocksPerMcu(c) + row * horizontal;
            for (ptrdiff_t index = first; index < first + horizontal; ++index) {
                if (hasPairs && waiting == kNone) {
                    waiting = index;
                } else if (hasPairs) {
                    TransformPair(c, std::exchange(waiting, kNone), index, out);
                    out += 2 * blockSize;
                } else {
                    TransformBlock(c, index, out, RowLength(c));
                    out += blockSize;
                }
            }
        }
        if (waiting != kNone)
            TransformBlock(c, waiting, out, RowLength(c));
    }

    void FindNeighbors(uint32_t c) {
        const uint32_t horizontal = Component(c).horizontal;
        const uint32_t vertical = Component(c).vertical;
        const bool hasLeft = mStrip.firstMcu > 0;
        const bool hasRight = mStrip.firstMcu + mStrip.mcuCount < mChunk.mcuCount;
        for (uint32_t row = 0; row < vertical; ++row) {
            const ptrdiff_t lastBefore =
                ptrdiff_t{(row + 1) * horizontal} - 1 - ptrdiff_t{BlocksPerMcu(c)};
            const ptrdiff_t firstBehind =
                ptrdiff_t{mStrip.mcuCount} * BlocksPerMcu(c) + row * horizontal;
            FindBorder(c, hasLeft, lastBefore, mOutput.blockSize - 1u, 0, row, mStrip.left[c]);
            FindBorder(c, hasRight, firstBehind, 0, RowLength(c) - 1, row, mStrip.right[c]);
        }
    }

    // One column of a neighbouring block; without one, the strip's own column at that side.
    void FindBorder(uint32_t c, bool hasNeighbor, ptrdiff_t neighbor, uint32_t column,
                    uint32_t ownColumn, uint32_t blockRow, int16_t* border) const {
        const uint32_t blockSize = mOutput.blockSize;
        int16_t block[kBlockValues];
        const int16_t* samples = block + column;
        uint32_t rowLength = blockSize;
        if (hasNeighbor) {
            TransformBlock(c, neighbor, block, rowLength);
        } else {
            rowLength = RowLength(c);
            samples = mStrip.samples[c] + blockRow * blockSize * rowLength + ownColumn;
        }
        for (uint32_t row = 0; row < blockSize; ++row)
            border[blockRow * blockSize + row] = samples[row * rowLength];
    }

    // A component's row at the luma's width, good until the component's next one is asked for.
    const int16_t* UpsampledRow(uint32_t c, uint32_t row, uint32_t width) {
        const uint32_t ownRow = row / VerticalRatio(c);
        const int16_t* samples = mStrip.samples[c] + ownRow * RowLength(c);
        const uint32_t ratio = HorizontalRatio(c);
        if (ratio == 1)
            return samples;
        if (row % VerticalRatio(c) == 0) {
            const uint32_t count = (width + ratio - 1) / ratio;
            if (IsFiltered(c)) {
                // Where the image ends inside the strip, what lies behind isn't part of it.
                const int16_t right =
                    count < RowLength(c) ? samples[count - 1] : mStrip.right[c][ownRow];
                UpsampleRow(mStrip.widened[c], samples, count, ratio, mOutput.upsampling,
                            mStrip.left[c][ownRow], right);
            } else {
                UpsampleRow(mStrip.widened[c], samples, count, ratio, UpsamplingMode::Repeat, 0, 0);
            }
        }
        return mStrip.widened[c];
    }

    const ChunkRecord& mChunk;
    const ImageOutput& mOutput;
    const FrameHeader& mFrame;
    Strip& mStrip;
};

// Each MCU has as many places for blocks as the largest component needs.
void CopyCoefficients(const ChunkRecord& chunk, const ImageOutput& output) {
    constexpr size_t kBlockBytes = kBlockValues * sizeof(int16_t);
    const FrameHeader& frame = *output.frame;
    const size_t placesPerMcu = size_t{frame.maxHorizontal} * frame.maxVertical;
    const size_t firstMcu =
        size_t{chunk.rowInPlanes / (8u * frame.maxVertical)} * frame.McusPerRow() +
        chunk.firstColumn / (8u * frame.maxHorizontal);
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const size_t blocksPerMcu =
            size_t{frame.components[c].horizontal} * frame.components[c].vertical;
        for (size_t mcu = 0; mcu < chunk.mcuCount; ++mcu) {
            std::memcpy(output.planes.planes[c] + (firstMcu + mcu) * placesPerMcu * kBlockBytes,
                        chunk.coefficients[c] + mcu * blocksPerMcu * kBlockValues,
                        blocksPerMcu * kBlockBytes);
        }
    }
}

} // namespace

uint32_t ImageOutput::Width() const {
    return blockSize == 1 ? frame->PaddedBlocksPerRow() : Scaled(frame->width);
}

uint32_t ImageOutput::Height() const {
    return blockSize == 1 ? frame->PaddedBlockRows() : Scaled(frame->height);
}

void OutputChunk(const ChunkRecord& chunk, const ImageOutput& output) {
    if (output.delivery != Delivery::Samples) {
        if (output.delivery == Delivery::Coefficients)
            CopyCoefficients(chunk, output);
        return;
    }
    Strip strip;
    const uint32_t stripMcus = kStripMcus[output.frame->maxHorizontal];
    for (strip.firstMcu = 0; strip.firstMcu < chunk.mcuCount; strip.firstMcu += stripMcus) {
        strip.mcuCount = std::min(stripMcus, chunk.mcuCount - strip.firstMcu);
        StripOutput stripOutput(chunk, output, strip);
        stripOutput.InverseTransform();
        stripOutput.ConvertRows();
    }
}

} // namespace JexJPEG::Impl
