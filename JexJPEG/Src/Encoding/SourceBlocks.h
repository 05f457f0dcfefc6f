// From the caller's planes to blocks of quantised coefficients.
#pragma once

#include "Color/ColorConverter.h"
#include "Encoding/EncodeSetup.h"
#include "Kernels/ForwardDCT.h"

#include <cstdint>

namespace JexJPEG::Impl {

inline constexpr uint32_t kBlockValues = 64;

// Rows of the image in the caller's memory, from the top of an MCU row on.
struct SourceRows {
    JexJPEGPlaneLayout layout; // at the first column of the first row
    uint32_t firstRow;
    uint32_t rowCount;
};

// By component: where the blocks of some MCUs stand, MCU after MCU.
struct BlockPointers {
    int16_t* components[kMaxComponents] = {};
};

// Blocks can be made on any number of threads at once.
class SourceBlocks {
public:
    // With "takesBlocks" the planes hold quantised coefficients, as kEncodeBlocks describes them.
    SourceBlocks(const EncodeSetup& setup, const EncoderParameters& parameters, bool takesBlocks);

    // Not while blocks are made.
    void SetQuantization(const QuantSettings& quantization);

    // Both are for MCUs of the row that begins with an image row of "rows".
    void Make(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
              const BlockPointers& blocks) const;
    // Not quantised yet; coefficients have TransformScale().
    void Transform(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
                   const BlockPointers& blocks) const;
    void Quantize(uint32_t mcuCount, const BlockPointers& blocks) const;
    int32_t TransformScale() const { return mTransforms.scale; }

private:
    void Copy(const JexJPEGPlaneLayout& layout, const McuRange& mcus,
              const BlockPointers& blocks) const;

    const FrameHeader& mFrame;
    ColorConverter mConverter;
    const ForwardDCTTable& mTransforms;
    bool mTakesBlocks;
    EncoderQuantTable mQuantTables[kMaxComponents]; // by component
};

} // namespace JexJPEG::Impl
