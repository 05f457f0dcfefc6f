#pragma once

#include "Core/Allocation.h"
#include "Decoding/StripeDelivery.h"
#include "Decoding/WorkItems.h"
#include "Entropy/EntropyState.h"
#include "Entropy/ProgressiveScans.h"
#include "Stream/StreamReader.h"

#include <vector>

namespace JexJPEG::Impl {

// The coefficients of an image that comes in several scans. It can only be output when all of them
// have been read.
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

    // Delivers the image in stripes of so many MCU rows.
    void Output(StripeDelivery& delivery, uint32_t mcuRowsPerStripe,
                DecodeTaskScheduler& scheduler) const;

    // The handler may be null.
    void ReportBlocks(DecodeContentHandler* handler) const;

private:
    ChunkRecord McuRow(uint32_t row, const StripeDelivery& delivery) const;

    const FrameHeader& mFrame;
    DataArray<int16_t> mOwnMemory[kMaxComponents];
    CoefficientArea mAreas[kMaxComponents];
};

} // namespace JexJPEG::Impl
