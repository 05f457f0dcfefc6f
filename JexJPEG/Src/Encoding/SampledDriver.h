#pragma once

#include "Encoding/ParallelDriver.h"

namespace JexJPEG::Impl {

// Makes the Huffman tables for a part of the image, so that its coefficients needn't wait in memory
// until all of them are known. Takes all rows twice.
class SampledDriver final : public BandDriver {
public:
    explicit SampledDriver(ImageEncode& image);

    bool NeedsSample() const override { return true; }
    void SampleRows(const SourceRows& rows) override;

    uint32_t McuRowsAtOnce() const override { return mCoding.McuRowsAtOnce(); }
    void EncodeRows(const SourceRows& rows) override;

private:
    void SampleRow(const SourceRows& rows, uint32_t imageRow);
    void AddUnseenSymbols();

    ImageEncode& mImage;
    std::unique_ptr<SymbolStatistics> mStatistics; // until the tables are made
    ParallelDriver mCoding;
};

} // namespace JexJPEG::Impl
