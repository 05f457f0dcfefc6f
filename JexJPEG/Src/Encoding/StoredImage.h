#pragma once

#include "Encoding/BandDriver.h"
#include "Encoding/BlockBuffer.h"
#include "Quantization/JPEGLilliput.h"

namespace JexJPEG::Impl {

// Keeps all coefficients until the image's end, for tables that only the whole image can give.
class StoredImage : public BandDriver {
public:
    explicit StoredImage(ImageEncode& image);

    void EncodeRows(const SourceRows& rows) final;
    // In place of rows.
    void TakeCoefficients(CoefficientSource& source);
    void Finish() final;

protected:
    // The blocks of an MCU row have their final values.
    virtual void CountRow(uint32_t) {}
    virtual void WriteScans() = 0;

    BlockPointers RowBlocks(uint32_t mcuRow) const;
    BlockPointers AllBlocks() const { return mBlocks.Pointers(); }

    ImageEncode& mImage;

private:
    void ChooseQuantization();

    BlockBuffer mBlocks;
    std::unique_ptr<JPEGLilliput> mOptimizer; // null when the options name the tables
};

} // namespace JexJPEG::Impl
