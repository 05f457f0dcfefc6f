#include "Encoder/PictureEncoder.h"

#include "Common/BigEndian.h"
#include "Encoder/RateControl.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PictureHeader.h"
#include "Syntax/PictureLayout.h"
#include "Syntax/ScanTables.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <new>

using namespace ProResCodec;

uint32_t ProResPictureEncoder::EncodePicture(const ProResPictureSource& source,
                                             const ProResPictureParams& params,
                                             std::span<uint8_t> output) {
    SetLayout({MacroblocksAcross(source.window.width), MacroblocksAcross(source.window.height),
               source.chromaFormat});
    if (source.alpha.encode)
        SetAlphaBuffers(source.alpha.bytesPerSample);
    ResetSlices(params, source.alpha.encode != nullptr);

    RunPass(source, true);
    ProResRateControl::FitPicture(Slices(),
                                  {params.maxBytes, params.targetBytes,
                                   mLayout.mbWidth * mLayout.mbHeight, params.initialQuantiser},
                                  [&] { RunPass(source, false); });
    mExpectFit = std::ranges::all_of(Slices(), [&](const ProResSliceRecord& slice) {
        return slice.quantiser == params.initialQuantiser;
    });
    return WritePicture(output);
}

bool ProResPictureEncoder::IsAlphaOpaque() const {
    return std::ranges::all_of(Slices(),
                               [](const ProResSliceRecord& slice) { return slice.alphaOpaque; });
}

void ProResPictureEncoder::SetLayout(const Layout& layout) {
    if (layout == mLayout)
        return;
    mLayout = {}; // until its buffers exist, the new one doesn't count
    const uint32_t blocksPerMacroblock = BlocksPerMacroblock(layout.chromaFormat);
    mSlicesPerRow = SlicesPerRow(layout.mbWidth, kLog2MaxSliceWidth);
    mSliceCount = size_t(mSlicesPerRow) * layout.mbHeight;
    if (mSlices.size() < mSliceCount)
        mSlices.resize(mSliceCount);
    mCoefficients.Reserve(size_t(layout.mbWidth) * layout.mbHeight * blocksPerMacroblock *
                          kBlockSamples);

    int16_t* coefficients = mCoefficients.Data();
    ProResSliceRecord* slice = mSlices.data();
    for (uint32_t mbY = 0; mbY < layout.mbHeight; ++mbY) {
        for (uint32_t mbX = 0; mbX < layout.mbWidth; ++slice) {
            const uint32_t width = SliceWidth(layout.mbWidth - mbX, kLog2MaxSliceWidth);
            slice->mbX = mbX;
            slice->log2Width = uint32_t(std::countr_zero(width));
            slice->log2ChromaWidth = slice->log2Width + (layout.chromaFormat == kChroma444);
            slice->blocksPerMacroblock = blocksPerMacroblock;
            slice->coefficients = coefficients;
            coefficients += size_t(width) * blocksPerMacroblock * kBlockSamples;
            mbX += width;
        }
    }
    mLayout = layout;
}

void ProResPictureEncoder::SetAlphaBuffers(uint32_t bytesPerSample) {
    const uint32_t macroblockBytes = kMacroblockSize * kMacroblockSize * bytesPerSample;
    mAlphaData.Reserve(size_t(mLayout.mbWidth) * mLayout.mbHeight * macroblockBytes);
    uint8_t* data = mAlphaData.Data();
    for (ProResSliceRecord& slice : Slices()) {
        slice.alphaData = data;
        slice.alphaCapacity = macroblockBytes << slice.log2Width;
        data += slice.alphaCapacity;
    }
}

void ProResPictureEncoder::ResetSlices(const ProResPictureParams& params, bool hasAlpha) {
    const uint8_t* scan = SelectScanTable(params.isField ? 1 : 0, 0).positions;
    for (ProResSliceRecord& slice : Slices()) {
        slice.scan = scan;
        slice.headerBytes = hasAlpha ? 8 : 6;
        slice.alphaBytes = 0;
        slice.alphaOpaque = true;
        slice.mode = 0;
        slice.writeBits = mExpectFit;
        slice.quantiser = params.initialQuantiser;
        slice.matrixIndex = params.matrixIndex;
    }
}

void ProResPictureEncoder::RunPass(const ProResPictureSource& source, bool isFirstPass) {
    std::atomic<bool> outOfMemory = false;
    mPool.RunJobs(mLayout.mbHeight, [&](uint32_t worker, uint32_t mbY) {
        try {
            const ProResSliceJob job = {
                isFirstPass, mbY, Slices().subspan(size_t(mbY) * mSlicesPerRow, mSlicesPerRow),
                &source};
            ProResEncoder::EncodeSliceJob(mWorkers[worker], job);
        } catch (const std::bad_alloc&) {
            outOfMemory = true;
        }
    });
    if (outOfMemory)
        throw std::bad_alloc();
}

// The picture header, the size of every slice, then the slices, each with its alpha behind it.
uint32_t ProResPictureEncoder::WritePicture(std::span<uint8_t> output) const {
    uint64_t pictureBytes = kPictureHeaderBytes + 2 * uint64_t(mSliceCount);
    for (const ProResSliceRecord& slice : Slices())
        pictureBytes += slice.codedBytes + slice.alphaBytes;
    if (pictureBytes > output.size())
        return 0;

    WritePictureHeader(
        {.pictureBytes = uint32_t(pictureBytes), .log2SliceWidth = kLog2MaxSliceWidth}, mSliceCount,
        output.data());
    uint8_t* index = output.data() + kPictureHeaderBytes;
    uint8_t* data = index + 2 * mSliceCount;
    for (const ProResSliceRecord& slice : Slices()) {
        WriteBigEndian16(index, slice.codedBytes + slice.alphaBytes);
        index += 2;
        data = std::copy_n(slice.codedData.Data(), slice.codedBytes, data);
        data = std::copy_n(slice.alphaData, slice.alphaBytes, data);
    }
    return uint32_t(pictureBytes);
}
