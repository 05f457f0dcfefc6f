/*
 * Codes stored coefficients as several scans in two passes: the first counts the symbols of all
 * scans, the second writes them with the tables chosen from these counts.
 */
#include "Encoding/ProgressiveDriver.h"

#include "Coding/ProgressiveCoder.h"
#include "Encoding/SegmentWriter.h"

#include <algorithm>

namespace JexJPEG::Impl {

void ProgressiveDriver::WriteScans() {
    const FrameHeader& frame = mImage.Frame();
    const int16_t* blocks[kMaxComponents];
    const BlockPointers all = AllBlocks();
    std::ranges::copy(all.components, blocks);
    const auto statistics = std::make_unique<SymbolStatistics>();
    for (const ScanHeader& scan : mImage.setup.scans)
        CountScan(frame, scan, blocks, *statistics);
    const std::unique_ptr<CodeTables> codes = mImage.WriteHuffmanTables(*statistics);
    BitWriter writer(mImage.output);
    for (const ScanHeader& scan : mImage.setup.scans) {
        WriteSOS(mImage.output, scan);
        CodeScan(frame, scan, blocks, *codes, writer);
        // Fills the last byte of the scan, since the next marker must begin on a byte boundary.
        writer.Align();
    }
}

} // namespace JexJPEG::Impl
