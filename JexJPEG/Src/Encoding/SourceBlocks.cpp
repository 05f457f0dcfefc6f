#include "Encoding/SourceBlocks.h"

#include "Core/PlaneLayout.h"

#include <cstring>

namespace JexJPEG::Impl {

SourceBlocks::SourceBlocks(const EncodeSetup& setup, const EncoderParameters& parameters,
                           bool takesBlocks)
    : mFrame(setup.frame), mConverter(setup.frame, setup.colorType, parameters.useSimd != 0),
      mTransforms(ChooseForwardDCT(parameters.useSimd != 0, parameters.simdLevel != 0)),
      mTakesBlocks(takesBlocks) {
    SetQuantization(setup.quantization);
}

void SourceBlocks::SetQuantization(const QuantSettings& quantization) {
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        const QuantSettings::Table& table = quantization.tables[mFrame.components[c].quantTable];
        mQuantTables[c] = quantization.deadZone
                              ? BuildEncoderQuantTable(table.values, table.thresholds)
                              : BuildEncoderQuantTable(table.values);
    }
}

void SourceBlocks::Make(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
                        const BlockPointers& blocks) const {
    const JexJPEGPlaneLayout layout = MovedDown(rows.layout, imageRow - rows.firstRow);
    if (mTakesBlocks) {
        Copy(layout, mcus, blocks);
        return;
    }
    mConverter.ConvertRows(layout, imageRow, mcus, blocks.components);
    for (uint32_t c = 0; c < mFrame.componentCount; ++c)
        mTransforms.transformAndQuantize(blocks.components[c],
                                         size_t{mcus.count} * mFrame.components[c].BlocksPerMcu(),
                                         mQuantTables[c]);
}

void SourceBlocks::Transform(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
                             const BlockPointers& blocks) const {
    mConverter.ConvertRows(MovedDown(rows.layout, imageRow - rows.firstRow), imageRow, mcus,
                           blocks.components);
    for (uint32_t c = 0; c < mFrame.componentCount; ++c)
        mTransforms.transform(blocks.components[c],
                              size_t{mcus.count} * mFrame.components[c].BlocksPerMcu());
}

void SourceBlocks::Quantize(uint32_t mcuCount, const BlockPointers& blocks) const {
    for (uint32_t c = 0; c < mFrame.componentCount; ++c)
        mTransforms.quantize(blocks.components[c],
                             size_t{mcuCount} * mFrame.components[c].BlocksPerMcu(),
                             mQuantTables[c]);
}

// Each MCU has as many places for blocks as the largest sampling factors ask for.
void SourceBlocks::Copy(const JexJPEGPlaneLayout& layout, const McuRange& mcus,
                        const BlockPointers& blocks) const {
    constexpr size_t kBlockBytes = kBlockValues * sizeof(int16_t);
    const size_t placesPerMcu = size_t{mFrame.maxHorizontal} * mFrame.maxVertical;
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        const size_t blocksPerMcu = mFrame.components[c].BlocksPerMcu();
        int16_t* to = blocks.components[c];
        for (size_t mcu = 0; mcu < mcus.count; ++mcu, to += blocksPerMcu * kBlockValues)
            std::memcpy(to, layout.planes[c] + (mcus.first + mcu) * placesPerMcu * kBlockBytes,
                        blocksPerMcu * kBlockBytes);
    }
}

} // namespace JexJPEG::Impl
