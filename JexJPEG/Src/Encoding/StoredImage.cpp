#include "Encoding/StoredImage.h"

namespace JexJPEG::Impl {

StoredImage::StoredImage(ImageEncode& image)
    : mImage(image),
      mBlocks(image.Frame(), uint64_t{image.Frame().McusPerRow()} * image.Frame().McuRows()) {
    if (image.setup.choosesQuantization)
        mOptimizer =
            std::make_unique<JPEGLilliput>(image.options.method, image.Frame().componentCount);
}

BlockPointers StoredImage::RowBlocks(uint32_t mcuRow) const {
    const FrameHeader& frame = mImage.Frame();
    BlockPointers row = mBlocks.Pointers();
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        row.components[c] += uint64_t{mcuRow} * frame.McusPerRow() *
                             frame.components[c].BlocksPerMcu() * kBlockValues;
    return row;
}

void StoredImage::EncodeRows(const SourceRows& rows) {
    const FrameHeader& frame = mImage.Frame();
    const McuRange all = {0, frame.McusPerRow(), 1};
    for (uint32_t row = 0; row < rows.rowCount; row += mImage.McuRowHeight()) {
        const uint32_t imageRow = rows.firstRow + row;
        const uint32_t mcuRow = imageRow / mImage.McuRowHeight();
        const BlockPointers blocks = RowBlocks(mcuRow);
        if (!mOptimizer) {
            mImage.MakeBlocks(rows, imageRow, all, blocks);
            CountRow(mcuRow);
            continue;
        }
        mImage.blocks.Transform(rows, imageRow, all, blocks);
        for (uint32_t c = 0; c < frame.componentCount; ++c)
            mOptimizer->AddBlocks(blocks.components[c],
                                  uint64_t{all.count} * frame.components[c].BlocksPerMcu(), c,
                                  mImage.blocks.TransformScale());
    }
}

void StoredImage::TakeCoefficients(CoefficientSource& source) {
    const FrameHeader& frame = mImage.Frame();
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        source.Fill(mBlocks.Pointers().components[c], mBlocks.ValueCount(c), c);
    for (uint32_t row = 0; row < frame.McuRows(); ++row) {
        if (mImage.preview)
            mImage.preview->Show(RowBlocks(row), row * mImage.McuRowHeight(),
                                 {0, frame.McusPerRow(), 1});
        CountRow(row);
    }
}

void StoredImage::Finish() {
    if (mOptimizer)
        ChooseQuantization();
    if (mImage.results.writesScans)
        WriteScans();
}

void StoredImage::ChooseQuantization() {
    const FrameHeader& frame = mImage.Frame();
    QuantSettings& quantization = mImage.setup.quantization;
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        quantization.tables[c].values = mOptimizer->ChooseTable(c);
    mOptimizer.reset();
    mImage.blocks.SetQuantization(quantization);
    for (uint32_t row = 0; row < frame.McuRows(); ++row) {
        mImage.blocks.Quantize(frame.McusPerRow(), RowBlocks(row));
        CountRow(row);
    }
    mImage.WriteQuantTables();
}

} // namespace JexJPEG::Impl
