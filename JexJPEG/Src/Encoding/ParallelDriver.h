#pragma once

#include "Encoding/BandDriver.h"
#include "Threading/WorkItems.h"

#include <atomic>
#include <memory>
#include <vector>

namespace JexJPEG::Impl {

// With Huffman tables that are known beforehand MCU rows are coded side by side, each into memory
// of its own. The calling thread codes as well, and writes them in order.
class ParallelDriver final : public BandDriver {
public:
    explicit ParallelDriver(ImageEncode& image);
    ~ParallelDriver() override;

    // Writes the tables and begins the scan. Without a call, the first rows do it.
    void Begin(const SymbolStatistics& statistics);

    uint32_t McuRowsAtOnce() const override { return mThreadCount; }
    void EncodeRows(const SourceRows& rows) override;

    // A restart marker behind the last MCU row, too.
    void SetClosingMarker(bool closes) { mClosesWithMarker = closes; }

private:
    // Takes rows as long as there are any, and room for them.
    struct RowWorker;
    // A coded row until it is written. There are more than threads, so that they don't wait for
    // each other.
    enum class RowState : uint32_t { Missing, Ready, Failed };
    struct CodedRow {
        JPEGOutputByteStream stream;
        std::atomic<RowState> state{RowState::Missing};
    };

    CodedRow& PlaceOf(uint32_t mcuRow) { return *mCodedRows[mcuRow % mCodedRows.size()]; }
    bool HasRowToTake() const;
    bool TakeRow(RowWorker& worker);
    void WriteRow(CodedRow& coded);
    void CodeRow(uint32_t mcuRow, RowWorker& worker, JPEGOutputStream& stream) const;
    void CallWorkers();

    ImageEncode& mImage;
    const uint32_t mThreadCount;
    const uint32_t mMcusPerChunk;
    bool mClosesWithMarker = true;
    std::unique_ptr<CodeTables> mCodes;

    // Of the call that is under way.
    const SourceRows* mRows = nullptr;
    uint32_t mEndRow = 0; // in MCU rows, like the next two
    std::atomic<uint32_t> mNextRow{0};
    std::atomic<uint32_t> mWrittenRows{0};

    std::vector<std::unique_ptr<CodedRow>> mCodedRows;
    std::vector<std::unique_ptr<RowWorker>> mWorkers; // the first one is the calling thread's
    std::unique_ptr<TaskScheduler> mScheduler;        // null when that one does everything
};

} // namespace JexJPEG::Impl
