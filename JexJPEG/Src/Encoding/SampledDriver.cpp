#include "Encoding/SampledDriver.h"

#include "Encoding/BlockBuffer.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kSampleStep = 10; // in MCUs of a row

} // namespace

SampledDriver::SampledDriver(ImageEncode& image)
    : mImage(image), mStatistics(std::make_unique<SymbolStatistics>()), mCoding(image) {
    mCoding.SetClosingMarker(false);
}

void SampledDriver::SampleRows(const SourceRows& rows) {
    for (uint32_t row = 0; row < rows.rowCount; row += mImage.McuRowHeight())
        SampleRow(rows, rows.firstRow + row);
}

void SampledDriver::SampleRow(const SourceRows& rows, uint32_t imageRow) {
    const uint32_t mcusPerRow = mImage.Frame().McusPerRow();
    const uint32_t mcusPerChunk = ChunkMcus(mImage.Frame());
    const BlockBuffer buffer(mImage.Frame(), mcusPerChunk);
    IntervalComponents components(mImage.setup.scans.front());
    for (uint32_t first = 0; first < mcusPerRow; first += mcusPerChunk * kSampleStep) {
        const uint32_t mcuCount =
            std::min(mcusPerChunk, (mcusPerRow - first + kSampleStep - 1) / kSampleStep);
        mImage.blocks.Make(rows, imageRow, {first, mcuCount, kSampleStep}, buffer.Pointers());
        CountMCUs(components.At(buffer.Pointers()), mcuCount, *mStatistics);
    }
}

// The rest of the image may have any symbol.
void SampledDriver::AddUnseenSymbols() {
    constexpr uint32_t kMaxDCSize = 11, kMaxACSize = 10;
    for (SymbolCounts& counts : mStatistics->dc)
        for (uint32_t size = 0; size <= kMaxDCSize; ++size)
            ++counts.At(0, size);
    for (SymbolCounts& counts : mStatistics->ac) {
        ++counts.At(0, 0);
        ++counts.At(15, 0);
        for (uint32_t run = 0; run < 16; ++run)
            for (uint32_t size = 1; size <= kMaxACSize; ++size)
                ++counts.At(run, size);
    }
}

void SampledDriver::EncodeRows(const SourceRows& rows) {
    if (mStatistics) {
        AddUnseenSymbols();
        mCoding.Begin(*mStatistics);
        mStatistics.reset();
    }
    mCoding.EncodeRows(rows);
}

} // namespace JexJPEG::Impl
