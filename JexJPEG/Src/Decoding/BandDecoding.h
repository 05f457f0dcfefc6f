#pragma once

#include "Core/Recovery.h"
#include "Decoding/RowSearch.h"
#include "Decoding/StripeDelivery.h"
#include "Entropy/EntropyState.h"
#include "Parsing/Segments.h"
#include "Stream/RestartSplitter.h"
#include "Stream/StreamReader.h"
#include "Threading/WorkItems.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace JexJPEG::Impl {

// Bands that decode side by side would call the caller's handler at the same time.
class SerializedHandler final : public DecodeContentHandler {
public:
    explicit SerializedHandler(DecodeContentHandler* handler) : mHandler(handler) {}

    DecodeContentHandler* IfAny() { return mHandler ? this : nullptr; }
    void OnBlockDecoded(const int16_t* block, uint8_t component) override;

private:
    DecodeContentHandler* mHandler;
    std::mutex mCalls;
};

// Decodes an image whose only scan holds all components, straight from the stream into the caller's
// planes. Work items output it in bands of whole MCU rows, while the calling thread is ahead with
// the entropy-coded data: it decodes it, or, when every row is a whole number of restart intervals,
// cuts it at the restart markers and leaves the decoding to the work items too. These also decode
// where a search has found the beginnings of the rows.
class BandDecoding {
public:
    // What the references name must outlive the decoding. The reader stands at the scan's first
    // byte; the handler is null for the default one.
    BandDecoding(const ParsedStream& stream, JPEGStreamReader& reader, Recovery& recovery,
                 DecodeContentHandler* blockHandler, const JexJPEGDecodeOptions& options,
                 StripeDelivery& delivery, TaskScheduler& scheduler);
    ~BandDecoding();

    // What a caller who takes the image stripe by stripe gets at a time, in MCU rows.
    uint32_t RowsPerStripe() const { return mSplitter ? mThreadCount : 1; }

    // The stripe may still be at work when the call returns, and the next one begins all the same.
    void DecodeStripe(uint32_t rowCount);
    void FinishStripe();

private:
    struct Blocks;
    struct Band;

    void SearchRows();
    void DecodeFoundRows();
    bool TakeRow(Band& band);
    bool BandsDecode() const { return mSplitter || !mRowStarts.empty(); }
    void BeginStripe(uint32_t rowCount);
    uint32_t BusyThreads() const; // those that find a processor
    uint32_t RowsPerBand(uint32_t stripeRows) const;
    uint32_t McusPerChunk() const;
    Band& TakeBand(uint32_t mcuCount); // with room for so many
    Band* FindIdleBand();
    // For each thread one at work and one that waits.
    size_t MostBands() const { return 2 * size_t{mThreadCount}; }
    bool CanReadAhead() const;
    void ReadBand(Band& band);
    void DecodeBlocks(EntropyState& state, const Blocks& blocks, uint32_t mcuCount) const;
    // The MCUs that begin at a place among the blocks, as those of a row from firstMcu on.
    void OutputBlocks(const Blocks& blocks, uint32_t place, uint32_t mcuCount, uint32_t row,
                      uint32_t firstMcu) const;

    StripeDelivery& mDelivery;
    TaskScheduler& mScheduler;
    SerializedHandler mHandler;
    ScanContext mContext;
    uint32_t mThreadCount;
    EntropyState mState;                      // without restart intervals to cut at,
    std::optional<RestartSplitter> mSplitter; // or with them
    InputBuffer mScanData;                    // all of it, after a search
    std::vector<McuStart> mRowStarts;
    std::atomic<uint32_t> mNextFoundRow{0};
    std::vector<std::unique_ptr<Band>> mBands;
    uint32_t mNextRow = 0; // of MCUs

    struct Stripe {
        JexJPEGStripe samples;
        uint32_t rowCount;
    };
    std::optional<Stripe> mUnfinished;
};

} // namespace JexJPEG::Impl
