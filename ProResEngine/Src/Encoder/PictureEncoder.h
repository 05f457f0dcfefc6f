// Codes one picture, a progressive frame or a field: cuts it into slices, runs the passes over them
// and writes the result. Its buffers live from picture to picture and only grow.
#pragma once

#include "Common/AlignedBuffer.h"
#include "Encoder/SliceJob.h"
#include "Encoder/SliceRecord.h"
#include "Workers/WorkerPool.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct ProResPictureParams {
    bool isField;
    uint32_t initialQuantiser;
    uint32_t matrixIndex;
    int64_t maxBytes; // of the whole picture, alpha excluded
    int64_t targetBytes;
};

class ProResPictureEncoder {
public:
    explicit ProResPictureEncoder(WorkerPool& pool) : mPool(pool), mWorkers(pool.Size()) {}

    // Returns the bytes written, or 0 when the picture doesn't fit; then nothing is written.
    // Throws std::bad_alloc.
    uint32_t EncodePicture(const ProResPictureSource& source, const ProResPictureParams& params,
                           std::span<uint8_t> output);

    // Of the last picture: whether it has no alpha, or only opaque alpha.
    bool IsAlphaOpaque() const;

private:
    struct Layout {
        uint32_t mbWidth = 0;
        uint32_t mbHeight = 0;
        uint32_t chromaFormat = 0;
        uint32_t alphaBytesPerSample = 0;
        bool operator==(const Layout&) const = default;
    };

    void SetLayout(const Layout& layout);
    ProResRateControl::PictureSums RunPass(const ProResPictureSource& source,
                                           const ProResPictureParams& params,
                                           ProResSliceJob::Coefficients coefficients,
                                           const ProResRateControl::SliceStep& step);
    uint32_t WritePicture(std::span<uint8_t> output);
    // `first` is the index of the first of the slices.
    using Job = std::function<void(uint32_t worker, size_t first, std::span<ProResSliceRecord>)>;
    void RunJobs(size_t slicesPerJob, const Job& job);

    WorkerPool& mPool;
    std::vector<ProResWorkerContext> mWorkers;

    Layout mLayout;
    uint32_t mSlicesPerRow = 0;
    size_t mSliceCount = 0;                 // of this layout, in raster order
    std::vector<ProResSliceRecord> mSlices; // may hold spare ones behind them
    std::vector<uint32_t> mSliceBytes;      // with alpha; apart, because one thread adds them up
    std::vector<uint64_t> mSlicePositions;
    AlignedBuffer<int16_t> mCoefficients;
    AlignedBuffer<uint8_t> mAlphaData;

    // A first pass that writes, and keeps no coefficients, is all that a picture needs when it
    // fits, but has to be repeated when it doesn't. The last picture tells which to expect; the
    // coded bytes are the same.
    bool mExpectFit = true;
};
