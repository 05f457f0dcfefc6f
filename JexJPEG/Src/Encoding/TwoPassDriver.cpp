#include "Encoding/TwoPassDriver.h"

#include "Encoding/SegmentWriter.h"

namespace JexJPEG::Impl {

void TwoPassDriver::CountRow(uint32_t mcuRow) {
    IntervalComponents components(mImage.setup.scans.front());
    CountMCUs(components.At(RowBlocks(mcuRow)), mImage.Frame().McusPerRow(), mStatistics);
}

void TwoPassDriver::WriteScans() {
    const FrameHeader& frame = mImage.Frame();
    const ScanHeader& scan = mImage.setup.scans.front();
    const std::unique_ptr<CodeTables> codes = mImage.WriteHuffmanTables(mStatistics);
    WriteSOS(mImage.output, scan);
    BitWriter writer(mImage.output);
    for (uint32_t row = 0; row < frame.McuRows(); ++row) {
        if (row > 0)
            WriteMarker(mImage.output, kRST0 + (row - 1) % 8);
        IntervalComponents components(scan);
        CodeMCUs(components.At(RowBlocks(row)), frame.McusPerRow(), *codes, writer);
        writer.Align();
    }
}

} // namespace JexJPEG::Impl
