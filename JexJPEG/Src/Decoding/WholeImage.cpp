#include "Decoding/WholeImage.h"

#include "Core/Exceptions.h"
#include "Entropy/SequentialBlocks.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kBlockValues = 64;

// A row of MCUs is enough work for one task and leaves enough tasks for many processors.
struct McuRowItem final : WorkItem {
    void Run() override { OutputChunk(chunk, *output); }

    ChunkRecord chunk;
    const ImageOutput* output = nullptr;
};

// Once the data has ended, and that is tolerated, a scan changes nothing any more.
bool HasMoreData(const EntropyState& state) {
    return state.mcusToSkip < state.mcusToGo;
}

// A whole block at a time, which compilers turn into vectors.
bool HasCoefficients(std::span<const int16_t> blocks) {
    for (size_t block = 0; block < blocks.size(); block += kBlockValues) {
        int16_t bits = 0;
        for (size_t i = block; i < block + kBlockValues; ++i)
            bits |= blocks[i];
        if (bits != 0)
            return true;
    }
    return false;
}

size_t BlocksPerMcu(const FrameComponent& component) {
    return size_t{component.horizontal} * component.vertical;
}

} // namespace

WholeImage::WholeImage(const FrameHeader& frame)
    : mFrame(frame), mCallersFirstRow(), mRowSizes(), mRows(frame.McuRows()) {
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        mRowSizes[c] = BlocksPerMcu(frame.components[c]) * frame.McusPerRow() * kBlockValues;
}

WholeImage::WholeImage(const FrameHeader& frame, uint8_t* buffer) : WholeImage(frame) {
    const size_t step = frame.componentCount;
    const size_t blocksPerMcu = size_t{frame.maxHorizontal} * frame.maxVertical;
    int16_t* first = reinterpret_cast<int16_t*>(buffer + 16 * frame.width * step);
    std::fill_n(first, step * blocksPerMcu * frame.McusPerRow() * frame.McuRows() * kBlockValues,
                int16_t{0});
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const size_t ownBlocks = BlocksPerMcu(frame.components[c]);
        const bool isDisplaced =
            frame.maxHorizontal > 1 && frame.maxVertical > 1 && ownBlocks != blocksPerMcu;
        const size_t displacement =
            isDisplaced ? size_t{frame.height} * frame.width / (blocksPerMcu - ownBlocks) : 0;
        mCallersFirstRow[c] = {first + c + displacement * step, frame.componentCount};
    }
}

void WholeImage::DecodeProgressiveScan(const ScanContext& context, JPEGStreamReader& reader) {
    EntropyState state;
    StartScan(context, reader, state);
    for (uint32_t row = 0; row < mFrame.McuRows() && HasMoreData(state); ++row)
        DecodeRow(row, context, state, Impl::DecodeProgressiveScan);
}

void WholeImage::DecodeSequentialScan(const ScanContext& context, JPEGStreamReader& reader,
                                      StripeDelivery& delivery) {
    const auto decode = [](const RowAreas& areas, const ScanContext& row, EntropyState& state) {
        int16_t* blocks[kMaxComponents];
        std::ranges::transform(areas, blocks, &CoefficientArea::coefficients);
        return Impl::DecodeSequentialScan(blocks, row, state);
    };
    EntropyState state;
    StartScan(context, reader, state);
    delivery.writer.Start(delivery.StripeAt(0, 1).rowCount, delivery.output.Width(), false);
    const FinishOnExit finish(delivery.writer);
    for (uint32_t row = 0; row < mFrame.McuRows(); ++row) {
        delivery.writer.Tile(delivery.StripeAt(row * 8 * mFrame.maxVertical, 1),
                             delivery.output.planes);
        if (HasMoreData(state))
            DecodeRow(row, context, state, decode);
    }
}

// To the entropy decoder each MCU row is a frame of its own, whose scan goes on where the row above
// has left the state.
template<typename Decode>
void WholeImage::DecodeRow(uint32_t row, const ScanContext& context, EntropyState& state,
                           Decode decode) {
    const uint32_t mcuHeight = 8u * mFrame.maxVertical;
    FrameHeader frame = mFrame;
    frame.height = uint16_t(std::min(mcuHeight, mFrame.height - row * mcuHeight));
    const ScanContext rowContext = {frame,
                                    context.scan,
                                    context.tables,
                                    context.restartInterval,
                                    context.recovery,
                                    context.blockHandler};
    if (frame.IsProgressive() && PassBlocks(rowContext, IsEmpty(row), state))
        return;
    if (!decode(OpenRow(row), rowContext, state))
        ThrowError(state.error);
    CloseRow(row);
}

WholeImage::RowAreas WholeImage::OpenRow(uint32_t row) {
    RowAreas areas = mCallersFirstRow;
    if (areas[0].coefficients) {
        for (uint32_t c = 0; c < mFrame.componentCount; ++c)
            areas[c].coefficients += row * mRowSizes[c] * areas[c].step;
        return areas;
    }
    if (!mRows[row] && !mEmptyRow)
        mEmptyRow = DataArray<int16_t>(
            std::accumulate(std::begin(mRowSizes), std::end(mRowSizes), size_t{0}));
    int16_t* next = mRows[row] ? mRows[row].data() : mEmptyRow.data();
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        areas[c].coefficients = next;
        next += mRowSizes[c];
    }
    return areas;
}

// The empty row becomes this one as soon as it isn't empty any more.
void WholeImage::CloseRow(uint32_t row) {
    if (IsEmpty(row) && HasCoefficients(mEmptyRow.span()))
        mRows[row] = std::exchange(mEmptyRow, {});
}

void WholeImage::OutputStripe(StripeDelivery& delivery, uint32_t mcuRows,
                              TaskScheduler& scheduler) {
    const uint32_t first = delivery.rowsDelivered / (8 * mFrame.maxVertical);
    const uint32_t end = std::min(first + mcuRows, mFrame.McuRows());
    const JexJPEGStripe stripe = delivery.NextStripe(mcuRows);
    delivery.Begin(stripe);
    if (mcuRows == 1) {
        OutputChunk(McuRow(first, delivery), delivery.output);
    } else {
        std::vector<McuRowItem> items(end - first);
        const TaskScheduler::WaitOnExit wait(scheduler);
        for (uint32_t row = first; row < end; ++row) {
            McuRowItem& item = items[row - first];
            item.chunk = McuRow(row, delivery);
            item.output = &delivery.output;
            scheduler.Schedule(item, "JpegDecIDCT");
        }
        scheduler.Wait();
    }
    delivery.End(stripe, mcuRows);
}

void WholeImage::ReportBlocks(DecodeContentHandler& handler) {
    for (uint32_t row = 0; row < mFrame.McuRows(); ++row) {
        const RowAreas areas = OpenRow(row);
        for (uint32_t mcu = 0; mcu < mFrame.McusPerRow(); ++mcu) {
            for (uint8_t c = 0; c < mFrame.componentCount; ++c) {
                const size_t count = BlocksPerMcu(mFrame.components[c]);
                for (size_t block = mcu * count; block < (mcu + 1) * count; ++block)
                    handler.OnBlockOutput(areas[c].coefficients + block * kBlockValues, c);
            }
        }
    }
}

ChunkRecord WholeImage::McuRow(uint32_t row, const StripeDelivery& delivery) {
    ChunkRecord chunk;
    std::ranges::transform(OpenRow(row), chunk.coefficients, &CoefficientArea::coefficients);
    chunk.mcuCount = mFrame.McusPerRow();
    chunk.firstRow = row * 8 * mFrame.maxVertical;
    chunk.rowInPlanes = delivery.RowInPlanes(chunk.firstRow);
    return chunk;
}

} // namespace JexJPEG::Impl
