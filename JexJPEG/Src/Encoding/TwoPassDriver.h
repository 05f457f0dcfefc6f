#pragma once

#include "Encoding/StoredImage.h"

namespace JexJPEG::Impl {

// A sequential image with the shortest Huffman codes that it can have.
class TwoPassDriver final : public StoredImage {
public:
    using StoredImage::StoredImage;

private:
    void CountRow(uint32_t mcuRow) override;
    void WriteScans() override;

    SymbolStatistics mStatistics;
};

} // namespace JexJPEG::Impl
