#pragma once

#include "Core/Allocation.h"
#include "Decoding/StripeDelivery.h"
#include "Entropy/EntropyState.h"
#include "Entropy/ProgressiveScans.h"
#include "Stream/StreamReader.h"
#include "Threading/WorkItems.h"

#include <array>
#include <vector>

namespace JexJPEG::Impl {

// The coefficients of an image that comes in several scans. It can only be output when all of them
// have been read. An MCU row takes memory when a scan brings something for it: what a header claims
// costs nothing.
class WholeImage {
public:
    explicit WholeImage(const FrameHeader& frame);
    // Keeps them in the caller's buffer, laid out as the progressive option says.
    WholeImage(const FrameHeader& frame, uint8_t* buffer);

    // The reader stands at the scan's first byte.
    void DecodeProgressiveScan(const ScanContext& context, JPEGStreamReader& reader);
    // The writer hears of every such scan as if it were an image, but gets no samples yet.
    void DecodeSequentialScan(const ScanContext& context, JPEGStreamReader& reader,
                              StripeDelivery& delivery);

    // These two don't read from a caller's buffer. The first delivers the next stripe, of so many
    // MCU rows.
    void OutputStripe(StripeDelivery& delivery, uint32_t mcuRows, TaskScheduler& scheduler);
    void ReportBlocks(DecodeContentHandler& handler);

private:
    // By frame component: the blocks of one MCU row.
    using RowAreas = std::array<CoefficientArea, kMaxComponents>;

    template<typename Decode>
    void DecodeRow(uint32_t row, const ScanContext& context, EntropyState& state, Decode decode);
    // For reading, or for a scan to write to before CloseRow.
    RowAreas OpenRow(uint32_t row);
    void CloseRow(uint32_t row);
    // Whether no scan has brought a coefficient for the row. Of a caller's buffer nobody knows.
    bool IsEmpty(uint32_t row) const { return !mCallersFirstRow[0].coefficients && !mRows[row]; }
    ChunkRecord McuRow(uint32_t row, const StripeDelivery& delivery);

    const FrameHeader& mFrame;
    RowAreas mCallersFirstRow;             // in the caller's buffer, or null
    size_t mRowSizes[kMaxComponents];      // in values
    std::vector<DataArray<int16_t>> mRows; // own memory; none where all values are 0
    DataArray<int16_t> mEmptyRow;          // stands for all of those rows
};

} // namespace JexJPEG::Impl
