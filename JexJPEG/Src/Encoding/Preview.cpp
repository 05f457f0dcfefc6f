/*
 * Shows the image during encoding by handing its quantised blocks to a decoder, without a detour
 * through the coded stream. The constructor gives that decoder the frame and the quantisation
 * tables directly. SetPlanes then says where the pixels go, and has to come before the Show calls
 * for those rows.
 */
#include "Encoding/Preview.h"

#include "Core/Exceptions.h"
#include "Decoding/JPEGDecoder.h"

#include <algorithm>

namespace JexJPEG::Impl {

void EncodePreviewGenerator::Deleter::operator()(JPEGDecoder* decoder) const {
    DestroyJPEGDecoder(decoder);
}

// The frame is held by reference, so the setup must outlive the preview.
EncodePreviewGenerator::EncodePreviewGenerator(const EncodeSetup& setup,
                                               const EncoderParameters& parameters)
    : mFrame(setup.frame), mDecoder(CreateJPEGDecoder()) {
    if (!mDecoder)
        ThrowInsufficientMemory();
    mDecoder->SetOptions({.threadCount = parameters.threadCount,
                          .vectorKernels = parameters.useSimd,
                          .taskScheduler = parameters.taskScheduler,
                          .fastTransform = parameters.simdLevel});
    uint32_t values[kMaxComponents][64];
    const uint32_t* tables[kMaxComponents];
    // The decoder gets one table per component, not per table index, so components that share a
    // table each get a copy.
    for (uint32_t c = 0; c < mFrame.componentCount; ++c) {
        std::ranges::copy(setup.quantization.tables[mFrame.components[c].quantTable].values,
                          values[c]);
        tables[c] = values[c];
    }
    // Both kinds of CMYK are stored as amounts of ink, and shown like that.
    const uint32_t colorType = setup.colorType == eJexJPEGColorInvertedCMYK
                                   ? uint32_t(eJexJPEGColorFourComponents)
                                   : setup.colorType;
    mDecoder->ConfigureFromEncoder(mFrame, colorType, {tables, mFrame.componentCount}, true, 0);
    mDecoder->SetRegionOptions(ColorTransform::Converted);
}

void EncodePreviewGenerator::SetPlanes(const JexJPEGPlaneLayout& planes, uint32_t firstRow) {
    mDecoder->SetPlaneLayout(planes);
    mFirstRow = firstRow;
}

void EncodePreviewGenerator::SetTaskScheduler(const JexJPEGTaskScheduler& scheduler) {
    mDecoder->SetTaskScheduler(scheduler);
}

void EncodePreviewGenerator::Show(const BlockPointers& blocks, uint32_t imageRow,
                                  const McuRange& mcus) const {
    ChunkRecord region;
    std::copy_n(blocks.components, kMaxComponents, region.coefficients);
    region.mcuCount = mcus.count;
    // MCU 10 with a maxHorizontal of 2 begins at column 10 * 8 * 2 = 160.
    region.firstColumn = mcus.first * 8 * mFrame.maxHorizontal;
    region.firstRow = imageRow;
    // Planes set for row 32 on receive image row 48 at their row 16.
    region.rowInPlanes = imageRow - mFirstRow;
    mDecoder->OutputRegion(region);
}

} // namespace JexJPEG::Impl
