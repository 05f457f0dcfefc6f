#include "Decoding/BandDecoding.h"

#include "Core/Exceptions.h"
#include "Entropy/BitWindow.h"
#include "Entropy/SequentialBlocks.h"
#include "Stream/InputBuffer.h"
#include "Threading/ThreadPool.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kBlockValues = 64;

// A work item that decodes for itself goes through a row in pieces that stay in the processor's
// cache. So many columns are whole MCUs, whatever the sampling.
constexpr uint32_t kChunkColumns = 768;

// Of rows that decode themselves, a band is a small part of each thread's share: all threads are
// busy until shortly before the end.
constexpr uint32_t kBandsPerThread = 8;
// Rows that were decoded beforehand go out a few at a time. More would need more memory while they
// wait: it leaves the cache, and an allocator that gives it back to the system after each image
// makes the next one pay for it in page faults. Single rows are hardly worth waking a thread for.
constexpr uint32_t kDecodedRows = 2;

// Smaller images are done before another thread has begun, or before all have.
constexpr uint32_t kFewestSharedPixels = 1 << 17;
constexpr uint32_t kFewestSearchedPixels = 1 << 19;
// A search costs half as much as the decoding: with two threads that is all that they would gain.
constexpr uint32_t kFewestSearchers = 3;

uint32_t PixelCount(const FrameHeader& frame) {
    return uint32_t{frame.width} * frame.height;
}

// The most bytes that so many MCUs can need: a code and its value for every coefficient.
uint64_t LargestInterval(const ScanContext& context, uint32_t mcuCount) {
    constexpr uint64_t kLargestBlock = kBlockValues * kSymbolBits / 8;
    return kLargestBlock * context.BlocksPerMcu() * mcuCount;
}

} // namespace

void SerializedHandler::OnBlockDecoded(const int16_t* block, uint8_t component) {
    const std::lock_guard lock(mCalls);
    mHandler->OnBlockDecoded(block, component);
}

// Coefficients of consecutive MCUs, by frame component.
struct BandDecoding::Blocks {
    Blocks(const FrameHeader& frame, uint32_t count) : mcuCount(count) {
        for (uint32_t c = 0; c < frame.componentCount; ++c) {
            const FrameComponent& component = frame.components[c];
            const uint64_t blocks = uint64_t{count} * component.horizontal * component.vertical;
            coefficients[c] = DataArray<int16_t>(blocks * kBlockValues);
            endPositions[c] = DataArray<uint8_t>(blocks);
        }
    }

    uint32_t mcuCount;
    DataArray<int16_t> coefficients[kMaxComponents];
    DataArray<uint8_t> endPositions[kMaxComponents];
};

struct BandDecoding::Band final : WorkItem {
    Band(BandDecoding& decoding, uint32_t mcuCount)
        : owner(decoding), blocks(decoding.mContext.frame, mcuCount) {}

    void Run() override {
        if (owner.mRowStarts.empty())
            return Output();
        while (owner.TakeRow(*this))
            Output();
    }

    void Output() {
        const uint32_t mcusPerRow = owner.mContext.frame.McusPerRow();
        const uint32_t mcusPerChunk = owner.McusPerChunk();
        for (uint32_t row = 0; row < rowCount; ++row) {
            for (uint32_t first = 0; first < mcusPerRow; first += mcusPerChunk) {
                const uint32_t mcuCount = std::min(mcusPerChunk, mcusPerRow - first);
                if (owner.BandsDecode())
                    owner.DecodeBlocks(state, blocks, mcuCount);
                const uint32_t place = owner.BandsDecode() ? 0 : row * mcusPerRow;
                owner.OutputBlocks(blocks, place, mcuCount, firstRow + row, first);
            }
        }
    }

    BandDecoding& owner;
    Blocks blocks;
    uint32_t firstRow = 0;
    uint32_t rowCount = 1;
    // Of a band that was cut out and decodes itself.
    InputBuffer data;
    EntropyState state;
};

BandDecoding::BandDecoding(const ParsedStream& stream, JPEGStreamReader& reader, Recovery& recovery,
                           DecodeContentHandler* blockHandler, const JexJPEGDecodeOptions& options,
                           StripeDelivery& delivery, TaskScheduler& scheduler)
    : mDelivery(delivery), mScheduler(scheduler),
      mHandler(blockHandler), mContext{stream.frame,           stream.scan, stream.huffmanTables,
                                       stream.restartInterval, recovery,    mHandler.IfAny()},
      mThreadCount(std::clamp(options.threadCount, 1u, stream.frame.McuRows())) {
    const uint32_t interval = stream.restartInterval;
    if (options.parallelRestartIntervals && interval != 0 &&
        stream.frame.McusPerRow() % interval == 0)
        mSplitter.emplace(reader, recovery, LargestInterval(mContext, interval));
    else
        StartScan(mContext, reader, mState);
}

BandDecoding::~BandDecoding() = default;

void BandDecoding::DecodeStripe(uint32_t rowCount) {
    rowCount = std::min(rowCount, mContext.frame.McuRows() - mNextRow);
    if (rowCount == mContext.frame.McuRows() && !mSplitter)
        SearchRows();
    if (!mRowStarts.empty())
        return DecodeFoundRows();
    const uint32_t rowsPerBand = RowsPerBand(rowCount);
    for (uint32_t row = 0; row < rowCount; row += rowsPerBand) {
        Band& band =
            TakeBand(mSplitter ? McusPerChunk() : rowsPerBand * mContext.frame.McusPerRow());
        band.firstRow = mNextRow;
        band.rowCount = std::min(rowsPerBand, rowCount - row);
        try {
            ReadBand(band);
        } catch (const Exception&) {
            // What lies above comes first: it may have failed as well, or is a whole stripe.
            if (row == 0)
                FinishStripe();
            mScheduler.Wait();
            throw;
        }
        if (row == 0) {
            FinishStripe();
            BeginStripe(rowCount);
        }
        mNextRow += band.rowCount;
        if (CanReadAhead())
            mScheduler.Schedule(band, mSplitter ? "JpegDecHuff" : "JpegDecIDCT");
        else // the calling thread would only wait
            mScheduler.RunHere(band);
    }
}

void BandDecoding::BeginStripe(uint32_t rowCount) {
    const JexJPEGStripe samples = mDelivery.NextStripe(rowCount);
    mDelivery.Begin(samples);
    mUnfinished = {samples, rowCount};
}

void BandDecoding::FinishStripe() {
    if (mUnfinished) {
        const Stripe stripe = *mUnfinished;
        mUnfinished.reset();
        mScheduler.Wait();
        mDelivery.End(stripe.samples, stripe.rowCount);
    }
}

// Reads all of the scan beforehand, so it is for images of which nobody waits for the first rows.
void BandDecoding::SearchRows() {
    if (BusyThreads() < kFewestSearchers || mContext.restartInterval != 0 ||
        mContext.blockHandler || PixelCount(mContext.frame) < kFewestSearchedPixels ||
        !CanSearchRows(mContext))
        return;
    try {
        // Few images have more than a byte for each pixel. What isn't filled costs nothing.
        mScanData.Reserve(PixelCount(mContext.frame));
    } catch (const Exception&) { // the stream can still be read as it comes
        return;
    }
    RestartSplitter splitter(*mState.reader, mContext.recovery,
                             LargestInterval(mContext, mState.mcusToGo));
    if (const int32_t code = splitter.CopyRestartIntervals(mScanData, 1))
        ThrowError(code);
    mScanData.OpenNextInterval();
    mRowStarts = FindRowStarts(mContext, mScanData, BusyThreads(), mScheduler);
    mState.reader = mState.band = &mScanData;
}

// Every thread takes the next row until none is left.
void BandDecoding::DecodeFoundRows() {
    BeginStripe(mContext.frame.McuRows());
    mNextRow = mContext.frame.McuRows();
    for (uint32_t i = 1; i < BusyThreads(); ++i)
        mScheduler.Schedule(TakeBand(McusPerChunk()), "JpegDecHuff");
    mScheduler.RunHere(TakeBand(McusPerChunk()));
}

bool BandDecoding::TakeRow(Band& band) {
    const uint32_t rowCount = uint32_t(mRowStarts.size());
    band.firstRow = mNextFoundRow++;
    if (band.firstRow >= rowCount)
        return false;
    StartAt(mRowStarts[band.firstRow], (rowCount - band.firstRow) * mContext.frame.McusPerRow(),
            mScanData, band.data, band.state);
    return true;
}

uint32_t BandDecoding::BusyThreads() const {
    return std::min(mThreadCount, JexThreading::GetProcessorCount());
}

uint32_t BandDecoding::RowsPerBand(uint32_t stripeRows) const {
    const uint32_t rows = mSplitter ? stripeRows / (kBandsPerThread * mThreadCount) : kDecodedRows;
    return std::clamp(rows, 1u, stripeRows);
}

// Filters look at the blocks beside a chunk, so theirs are whole rows.
uint32_t BandDecoding::McusPerChunk() const {
    const uint32_t mcusPerRow = mContext.frame.McusPerRow();
    return BandsDecode() && mDelivery.output.upsampling == UpsamplingMode::Repeat
               ? std::min(kChunkColumns / (8 * mContext.frame.maxHorizontal), mcusPerRow)
               : mcusPerRow;
}

BandDecoding::Band& BandDecoding::TakeBand(uint32_t mcuCount) {
    Band* band = FindIdleBand();
    if (!band && mBands.size() < MostBands()) {
        try {
            mBands.push_back(std::make_unique<Band>(*this, mcuCount));
            return *mBands.back();
        } catch (const Exception&) {
            if (mBands.empty()) {
                throw;
            } // with little memory left, fewer bands do as well
        }
    }
    if (!band) {
        mScheduler.Wait();
        band = mBands.front().get();
    }
    if (band->blocks.mcuCount < mcuCount)
        band->blocks = Blocks(mContext.frame, mcuCount);
    return *band;
}

// The first one, so that with an inline scheduler one band stays in the processor's cache.
BandDecoding::Band* BandDecoding::FindIdleBand() {
    const auto idle = std::ranges::find_if(mBands, [](const auto& band) { return band->IsIdle(); });
    return idle != mBands.end() ? idle->get() : nullptr;
}

// While one band is handed out, is there another to fill, and anything left to fill it with?
bool BandDecoding::CanReadAhead() const {
    if (PixelCount(mContext.frame) < kFewestSharedPixels)
        return false;
    const auto idle =
        std::ranges::count_if(mBands, [](const auto& band) { return band->IsIdle(); });
    return mNextRow < mContext.frame.McuRows() && (idle > 1 || mBands.size() < MostBands());
}

void BandDecoding::ReadBand(Band& band) {
    const uint32_t mcuCount = band.rowCount * mContext.frame.McusPerRow();
    if (!mSplitter) {
        DecodeBlocks(mState, band.blocks, mcuCount);
        return;
    }
    const uint32_t interval = mContext.restartInterval;
    if (const int32_t code = mSplitter->CopyRestartIntervals(band.data, mcuCount / interval)) {
        // The band's first intervals come first: they may have failed as well.
        StartBand(band.data, band.data.IntervalCount() * interval, band.state);
        while (band.state.mcusToGo > 0)
            DecodeBlocks(band.state, band.blocks,
                         std::min(band.state.mcusToGo, band.blocks.mcuCount));
        ThrowError(code);
    }
    StartBand(band.data, mcuCount, band.state);
}

void BandDecoding::DecodeBlocks(EntropyState& state, const Blocks& blocks,
                                uint32_t mcuCount) const {
    const ScanHeader& scan = mContext.scan;
    BlockRun runs[kMaxComponents];
    for (uint32_t j = 0; j < scan.componentCount; ++j) {
        const uint32_t c = scan.components[j].component;
        runs[j] = {blocks.coefficients[c].data(), blocks.endPositions[c].data()};
    }
    if (!DecodeMCUs({runs, scan.componentCount}, mcuCount, mContext, state))
        ThrowError(state.error);
}

void BandDecoding::OutputBlocks(const Blocks& blocks, uint32_t place, uint32_t mcuCount,
                                uint32_t row, uint32_t firstMcu) const {
    const FrameHeader& frame = mContext.frame;
    ChunkRecord chunk;
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const size_t first =
            size_t{place} * frame.components[c].horizontal * frame.components[c].vertical;
        chunk.coefficients[c] = blocks.coefficients[c].data() + first * kBlockValues;
        chunk.endPositions[c] = blocks.endPositions[c].data() + first;
    }
    chunk.mcuCount = mcuCount;
    chunk.firstColumn = firstMcu * 8 * frame.maxHorizontal;
    chunk.firstRow = row * 8 * frame.maxVertical;
    chunk.rowInPlanes = mDelivery.RowInPlanes(chunk.firstRow);
    OutputChunk(chunk, mDelivery.output);
}

} // namespace JexJPEG::Impl
