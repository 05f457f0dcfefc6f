#include "Decoding/WholeImageOutput.h"

#include "Core/Exceptions.h"
#include "Entropy/BlockOrder.h"
#include "Entropy/SequentialBlocks.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kBlockValues = 64;

// A row of MCUs is enough work for one task and leaves enough tasks for many processors.
struct McuRowItem final : WorkItem {
    void Run() override { OutputChunk(chunk, *output); }

    ChunkRecord chunk;
    const ImageOutput* output = nullptr;
};

[[noreturn]] void ThrowScanError(const EntropyState& state) {
    ThrowError(state.error ? state.error : int32_t{eJexJPEGErrorEntropyData});
}

} // namespace

WholeImage::WholeImage(const FrameHeader& frame) : mFrame(frame) {
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        mOwnMemory[c] = DataArray<int16_t>(BlockCount(frame, frame.components[c]) * kBlockValues);
        mAreas[c].coefficients = mOwnMemory[c].data();
    }
}

WholeImage::WholeImage(const FrameHeader& frame, uint8_t* buffer) : mFrame(frame) {
    const size_t step = frame.componentCount;
    const size_t blocksPerMcu = size_t{frame.maxHorizontal} * frame.maxVertical;
    int16_t* first = reinterpret_cast<int16_t*>(buffer + 16 * frame.width * step);
    std::fill_n(first, step * blocksPerMcu * frame.McusPerRow() * frame.McuRows() * kBlockValues,
                int16_t{0});
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const size_t ownBlocks =
            size_t{frame.components[c].horizontal} * frame.components[c].vertical;
        const bool isDisplaced =
            frame.maxHorizontal > 1 && frame.maxVertical > 1 && ownBlocks != blocksPerMcu;
        const size_t displacement =
            isDisplaced ? size_t{frame.height} * frame.width / (blocksPerMcu - ownBlocks) : 0;
        mAreas[c] = {first + c + displacement * step, frame.componentCount};
    }
}

void WholeImage::DecodeProgressiveScan(const ScanContext& context, JPEGStreamReader& reader) {
    EntropyState state;
    StartScan(context, reader, state);
    if (!Impl::DecodeProgressiveScan({mAreas, mFrame.componentCount}, context, state)) {
        ThrowScanError(state);
    }
}

void WholeImage::DecodeSequentialScan(const ScanContext& context, JPEGStreamReader& reader,
                                      StripeDelivery& delivery) {
    int16_t* areas[kMaxComponents] = {};
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        areas[c] = mAreas[c].coefficients;
    }
    EntropyState state;
    StartScan(context, reader, state);
    delivery.writer.Start(delivery.StripeAt(0, 1).rowCount, delivery.output.Width(), false);
    const FinishOnExit finish(delivery.writer);
    for (uint32_t row = 0; row < mFrame.McuRows(); ++row) {
        delivery.writer.Tile(delivery.StripeAt(row * 8 * mFrame.maxVertical, 1),
                             delivery.output.planes);
        if (!DecodeScanRow({areas, mFrame.componentCount}, row, context, state)) {
            ThrowScanError(state);
        }
    }
}

void WholeImage::Output(StripeDelivery& delivery, uint32_t mcuRowsPerStripe,
                        DecodeTaskScheduler& scheduler) const {
    delivery.writer.Start(delivery.StripeAt(0, mcuRowsPerStripe).rowCount, delivery.output.Width(),
                          false);
    const FinishOnExit finish(delivery.writer);
    std::vector<McuRowItem> items(mcuRowsPerStripe);
    const DecodeTaskScheduler::WaitOnExit wait(scheduler);
    for (uint32_t row = 0; row < mFrame.McuRows(); row += mcuRowsPerStripe) {
        const JexJPEGStripe stripe = delivery.NextStripe(mcuRowsPerStripe);
        delivery.Begin(stripe);
        if (mcuRowsPerStripe == 1) {
            OutputChunk(McuRow(row, delivery), delivery.output);
        } else {
            for (uint32_t i = 0; i < std::min(mcuRowsPerStripe, mFrame.McuRows() - row); ++i) {
                items[i].chunk = McuRow(row + i, delivery);
                items[i].output = &delivery.output;
                scheduler.Schedule(items[i], "JpegDecIDCT");
            }
            scheduler.Wait();
        }
        delivery.End(stripe, mcuRowsPerStripe);
    }
}

void WholeImage::ReportBlocks(DecodeContentHandler* handler) const {
    const size_t mcuCount = handler ? size_t{mFrame.McuRows()} * mFrame.McusPerRow() : 0;
    for (size_t mcu = 0; mcu < mcuCount; ++mcu) {
        for (uint8_t c = 0; c < mFrame.componentCount; ++c) {
            const size_t count =
                size_t{mFrame.components[c].horizontal} * mFrame.components[c].vertical;
            for (size_t block = mcu * count; block < (mcu + 1) * count; ++block) {
                handler->OnBlockOutput(mAreas[c].coefficients + block * kBlockValues, c);
            }
        }
    }
}

ChunkRecord WholeImage::McuRow(uint32_t row, const StripeDelivery& delivery) const {
    ChunkRecord chunk;
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        const FrameComponent& component = mFrame.components[c];
        chunk.coefficients[c] =
            mAreas[c].coefficients +
            BlockIndex(mFrame, component, row * component.vertical, 0) * kBlockValues;
    }
    chunk.mcuCount = mFrame.McusPerRow();
    chunk.firstRow = row * 8 * mFrame.maxVertical;
    chunk.rowInPlanes = delivery.RowInPlanes(chunk.firstRow);
    return chunk;
}

} // namespace JexJPEG::Impl
