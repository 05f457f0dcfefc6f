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

namespace {

constexpr size_t kSlicesPerJob = 4; // few, so that all threads end at the same time

void ResetSlices(std::span<ProResSliceRecord> slices, const ProResPictureParams& params,
                 bool hasAlpha) {
    const uint8_t* scan = SelectScanTable(params.isField ? 1 : 0, 0).positions;
    for (ProResSliceRecord& slice : slices) {
        slice.scan = scan;
        slice.headerBytes = hasAlpha ? 8 : 6;
        slice.alphaBytes = 0;
        slice.matrixIndex = params.matrixIndex;
    }
}

} // namespace

uint32_t ProResPictureEncoder::EncodePicture(const ProResPictureSource& source,
                                             const ProResPictureParams& params,
                                             std::span<uint8_t> output) {
    SetLayout({MacroblocksAcross(source.window.width), MacroblocksAcross(source.window.height),
               source.chromaFormat, source.alpha.bytesPerSample});

    for (ProResWorkerContext& worker : mWorkers)
        worker.alphaOpaque = true;
    ProResSliceJob::Coefficients coefficients =
        mExpectFit ? ProResSliceJob::kMakeOnce : ProResSliceJob::kMakeAndKeep;
    const auto runPass = [&](const ProResRateControl::SliceStep& step) {
        const ProResRateControl::PictureSums sums = RunPass(source, params, coefficients, step);
        coefficients = coefficients == ProResSliceJob::kMakeOnce ? ProResSliceJob::kMakeAndKeep
                                                                 : ProResSliceJob::kUseKept;
        return sums;
    };
    mExpectFit =
        ProResRateControl::FitPicture({params.maxBytes, params.targetBytes, uint32_t(mSliceCount),
                                       mLayout.mbWidth * mLayout.mbHeight, params.initialQuantiser},
                                      mExpectFit, runPass);
    return WritePicture(output);
}

bool ProResPictureEncoder::IsAlphaOpaque() const {
    return std::ranges::all_of(
        mWorkers, [](const ProResWorkerContext& worker) { return worker.alphaOpaque; });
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
    mSliceBytes.resize(mSliceCount);
    mSlicePositions.resize(mSliceCount);
    const size_t macroblocks = size_t(layout.mbWidth) * layout.mbHeight;
    const uint32_t alphaBytes = kMacroblockSize * kMacroblockSize * layout.alphaBytesPerSample;
    // Behind the last slice's lies room for as many that are fetched ahead, but never used.
    mCoefficients.Reserve(macroblocks * blocksPerMacroblock * kBlockSamples +
                          kMaxSliceCoefficients);
    mAlphaData.Reserve(macroblocks * alphaBytes);

    int16_t* coefficients = mCoefficients.Data();
    uint8_t* alphaData = mAlphaData.Data();
    ProResSliceRecord* slice = mSlices.data();
    for (uint32_t mbY = 0; mbY < layout.mbHeight; ++mbY) {
        for (uint32_t mbX = 0; mbX < layout.mbWidth; ++slice) {
            const uint32_t width = SliceWidth(layout.mbWidth - mbX, kLog2MaxSliceWidth);
            slice->mbX = mbX;
            slice->log2Width = uint32_t(std::countr_zero(width));
            slice->log2ChromaWidth = slice->log2Width + (layout.chromaFormat == kChroma444);
            slice->blocksPerMacroblock = blocksPerMacroblock;
            slice->keptCoefficients = coefficients;
            coefficients += size_t(width) * blocksPerMacroblock * kBlockSamples;
            slice->alphaData = alphaData;
            slice->alphaCapacity = alphaBytes * width;
            alphaData += slice->alphaCapacity;
            mbX += width;
        }
    }
    mLayout = layout;
}

ProResRateControl::PictureSums
ProResPictureEncoder::RunPass(const ProResPictureSource& source, const ProResPictureParams& params,
                              ProResSliceJob::Coefficients coefficients,
                              const ProResRateControl::SliceStep& step) {
    for (ProResWorkerContext& worker : mWorkers)
        worker.sums = {};
    const bool needsWholeRows = coefficients != ProResSliceJob::kUseKept;
    std::atomic<bool> outOfMemory = false;
    RunJobs(needsWholeRows ? mSlicesPerRow : kSlicesPerJob,
            [&](uint32_t worker, size_t first, std::span<ProResSliceRecord> slices) {
                if (needsWholeRows)
                    ResetSlices(slices, params, source.alpha.encode != nullptr);
                try {
                    ProResEncoder::EncodeSliceJob(
                        mWorkers[worker],
                        {coefficients, uint32_t(first / mSlicesPerRow), slices, &source, &step});
                } catch (const std::bad_alloc&) {
                    outOfMemory = true;
                }
                for (size_t i = 0; i < slices.size(); ++i)
                    mSliceBytes[first + i] = slices[i].codedBytes + slices[i].alphaBytes;
            });
    if (outOfMemory)
        throw std::bad_alloc();

    ProResRateControl::PictureSums sums;
    for (const ProResWorkerContext& worker : mWorkers)
        sums += worker.sums;
    return sums;
}

// The picture header, the size of every slice, then the slices, each with its alpha behind it.
uint32_t ProResPictureEncoder::WritePicture(std::span<uint8_t> output) {
    uint64_t pictureBytes = kPictureHeaderBytes + 2 * uint64_t(mSliceCount);
    for (size_t i = 0; i < mSliceCount; ++i) {
        mSlicePositions[i] = pictureBytes;
        pictureBytes += mSliceBytes[i];
    }
    if (pictureBytes > output.size())
        return 0;

    WritePictureHeader(
        {.pictureBytes = uint32_t(pictureBytes), .log2SliceWidth = kLog2MaxSliceWidth}, mSliceCount,
        output.data());
    RunJobs(kSlicesPerJob, [&](uint32_t, size_t first, std::span<ProResSliceRecord> slices) {
        uint8_t* index = output.data() + kPictureHeaderBytes + 2 * first;
        uint8_t* data = output.data() + mSlicePositions[first];
        for (const ProResSliceRecord& slice : slices) {
            WriteBigEndian16(index, slice.codedBytes + slice.alphaBytes);
            index += 2;
            data = std::copy_n(slice.codedData.Data(), slice.codedBytes, data);
            data = std::copy_n(slice.alphaData, slice.alphaBytes, data);
        }
    });
    return uint32_t(pictureBytes);
}

// Every worker starts with its own share of the picture, the same in each pass, because its cache
// still holds some of that. Then it helps the others.
void ProResPictureEncoder::RunJobs(size_t slicesPerJob, const Job& job) {
    const size_t shares = mWorkers.size();
    const size_t jobCount = (mSliceCount + slicesPerJob - 1) / slicesPerJob;
    for (size_t i = 0; i < shares; ++i)
        mWorkers[i].nextJob = jobCount * i / shares;
    mPool.RunJobs(uint32_t(shares), [&](uint32_t worker, uint32_t) {
        for (size_t i = worker; i < worker + shares; ++i) {
            const size_t share = i % shares, end = jobCount * (share + 1) / shares;
            for (size_t next; (next = mWorkers[share].nextJob++) < end;) {
                const size_t first = next * slicesPerJob;
                job(worker, first, {&mSlices[first], std::min(slicesPerJob, mSliceCount - first)});
            }
        }
    });
}
