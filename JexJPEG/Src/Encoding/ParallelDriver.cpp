/*
 * Codes the MCU rows of a sequential scan on several threads and writes them in order from the
 * calling thread. EncodeRows sets the range of a call, then workers claim rows in TakeRow and code
 * them into the places of mCodedRows, which are used in rotation. WriteRow empties a place and
 * raises mWrittenRows, which makes room for a later row. The atomics mNextRow, mWrittenRows and
 * each place's state are all that the threads coordinate by during a call.
 */
#include "Encoding/ParallelDriver.h"

#include "Encoding/BlockBuffer.h"
#include "Encoding/SegmentWriter.h"
#include "Threading/ThreadPool.h"

#include <algorithm>
#include <optional>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kCodedRowsPerThread = 4;

bool IsNone(const JexJPEGTaskScheduler& scheduler) {
    return !scheduler.createWorker && !scheduler.schedule && !scheduler.wait &&
           !scheduler.releaseWorker;
}

} // namespace

// Each worker owns a buffer for one chunk of MCUs and reuses it for every chunk that it codes.
struct ParallelDriver::RowWorker final : WorkItem {
    explicit RowWorker(ParallelDriver& driver)
        : owner(driver), buffer(driver.mImage.Frame(), driver.mMcusPerChunk) {}

    void Run() override {
        while (owner.TakeRow(*this)) {
        }
    }

    ParallelDriver& owner;
    BlockBuffer buffer;
};

ParallelDriver::ParallelDriver(ImageEncode& image)
    : mImage(image),
      mThreadCount(IsNone(image.parameters.taskScheduler)
                       ? 1
                       : std::clamp(image.parameters.threadCount, 1u, image.Frame().McuRows())),
      mMcusPerChunk(ChunkMcus(image.Frame())) {
    if (!IsNone(image.parameters.taskScheduler))
        mScheduler = std::make_unique<TaskScheduler>(image.parameters.taskScheduler);
    // More threads than processors would only cost memory.
    const uint32_t workers = std::min(mThreadCount, JexThreading::GetProcessorCount());
    // A lone thread writes each row right after coding it, so one place is enough. With 8 workers
    // there are 32 places, or fewer if the image has fewer MCU rows.
    const uint32_t codedRows = workers == 1 ? 1 : kCodedRowsPerThread * workers;
    for (uint32_t i = 0; i < std::min(codedRows, image.Frame().McuRows()); ++i)
        mCodedRows.push_back(std::make_unique<CodedRow>());
    for (uint32_t i = 0; i < workers; ++i)
        mWorkers.push_back(std::make_unique<RowWorker>(*this));
}

// Defined here because destroying the workers needs the complete RowWorker, which the header only
// declares.
ParallelDriver::~ParallelDriver() = default;

void ParallelDriver::Begin(const SymbolStatistics& statistics) {
    mCodes = mImage.WriteHuffmanTables(statistics);
    WriteSOS(mImage.output, mImage.setup.scans.front());
}

void ParallelDriver::EncodeRows(const SourceRows& rows) {
    if (!mCodes)
        Begin({});
    // Workers read the caller's rows through this pointer, so they must be done before this
    // function returns or throws; waitOnExit sees to that.
    mRows = &rows;
    const uint32_t firstRow = rows.firstRow / mImage.McuRowHeight();
    // Rounded up, so that a partial MCU row counts: with a height of 16, first row 32 and 20 rows,
    // MCU rows 2 and 3 are coded.
    mEndRow = (rows.firstRow + rows.rowCount + mImage.McuRowHeight() - 1) / mImage.McuRowHeight();
    mNextRow = mWrittenRows = firstRow;

    std::optional<TaskScheduler::WaitOnExit> waitOnExit;
    if (mScheduler)
        waitOnExit.emplace(*mScheduler);
    for (uint32_t row = firstRow; row < mEndRow; ++row) {
        CodedRow& next = PlaceOf(row);
        while (next.state.load(std::memory_order_acquire) == RowState::Missing) {
            CallWorkers();
            // The row taken here may be a later one than the row waited for, so the state is
            // checked again afterwards.
            if (!TakeRow(*mWorkers.front())) // another thread has it
                next.state.wait(RowState::Missing, std::memory_order_acquire);
        }
        WriteRow(next);
    }
}

void ParallelDriver::WriteRow(CodedRow& coded) {
    // A failure on the calling thread leaves through TakeRow, so Failed comes from a scheduled
    // worker here and mScheduler isn't null.
    if (coded.state.load(std::memory_order_relaxed) == RowState::Failed)
        mScheduler->Wait(); // throws what the worker threw
    coded.stream.Drain(mImage.output);
    coded.state.store(RowState::Missing, std::memory_order_relaxed);
    // Must come last: it lets another thread take this place, whose stream has to be drained and
    // whose state has to be Missing by then.
    mWrittenRows.fetch_add(1, std::memory_order_release);
}

bool ParallelDriver::HasRowToTake() const {
    const uint32_t row = mNextRow.load(std::memory_order_relaxed);
    return row < mEndRow &&
           row - mWrittenRows.load(std::memory_order_acquire) < uint32_t(mCodedRows.size());
}

void ParallelDriver::CallWorkers() {
    // Worker 0 belongs to the calling thread and is never scheduled. HasRowToTake claims nothing,
    // so a worker may still find no row.
    for (size_t i = 1; i < mWorkers.size() && HasRowToTake(); ++i)
        if (mWorkers[i]->IsIdle())
            mScheduler->Schedule(*mWorkers[i], "JpegEnc");
}

bool ParallelDriver::TakeRow(RowWorker& worker) {
    uint32_t row = mNextRow.load(std::memory_order_relaxed);
    do {
        // With 8 places and 3 rows written, rows up to 10 can be taken. Row 11 would share place 3
        // with row 3, which isn't written yet.
        if (row >= mEndRow ||
            row >= mWrittenRows.load(std::memory_order_acquire) + mCodedRows.size())
            return false;
    } while (!mNextRow.compare_exchange_weak(row, row + 1, std::memory_order_relaxed));
    CodedRow& coded = PlaceOf(row);
    const auto finish = [&](RowState state) {
        coded.state.store(state, std::memory_order_release);
        coded.state.notify_one();
    };
    try {
        CodeRow(row, worker, coded.stream);
    } catch (...) {
        // The state is set on failure too, or the calling thread would wait for this row forever.
        finish(RowState::Failed);
        throw;
    }
    finish(RowState::Ready);
    return true;
}

// In pieces that stay in the processor's cache.
void ParallelDriver::CodeRow(uint32_t mcuRow, RowWorker& worker, JPEGOutputStream& stream) const {
    const uint32_t mcusPerRow = mImage.Frame().McusPerRow();
    const BlockPointers blocks = worker.buffer.Pointers();
    // Made anew for each row, since DC prediction starts over at a restart interval, but kept
    // across the chunks of the row.
    IntervalComponents components(mImage.setup.scans.front());
    BitWriter writer(stream);
    for (uint32_t first = 0; first < mcusPerRow; first += mMcusPerChunk) {
        const uint32_t mcuCount = std::min(mMcusPerChunk, mcusPerRow - first);
        // Needed even when no scan is written, because the preview is shown from here.
        mImage.MakeBlocks(*mRows, mcuRow * mImage.McuRowHeight(), {first, mcuCount, 1}, blocks);
        if (mImage.results.writesScans)
            CodeMCUs(components.At(blocks), mcuCount, *mCodes, writer);
    }
    writer.Align();
    // Restart markers count modulo 8, so row 7 ends with RST7 and row 8 with RST0.
    if (mClosesWithMarker || mcuRow + 1 < mImage.Frame().McuRows())
        WriteMarker(stream, kRST0 + mcuRow % 8);
}

} // namespace JexJPEG::Impl
