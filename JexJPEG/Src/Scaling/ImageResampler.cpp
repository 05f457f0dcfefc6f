/*
 * Shrinks an image by filtering columns first and rows second, one work item for each plane.
 * ResampleRows cuts a request into batches of up to eight target rows. For each batch,
 * ResampleBatch has mSource provide the source rows, schedules the plane filters and waits for
 * them before it moves on. The filters only read the shared source rows and contributions and
 * write to buffers and planes of their own. Target rows come strictly in order, since mNextRow
 * only grows.
 */
#include "Scaling/ImageResampler.h"

#include "Core/Exceptions.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// Target rows that share one round of tasks.
constexpr uint32_t kBatchRows = 8;

// No contributions means that the rows are taken over unfiltered.
std::optional<Contributions> VerticalContributions(const ResamplerSizes& sizes) {
    if (sizes.targetHeight >= sizes.sourceHeight)
        return std::nullopt;
    return Contributions(sizes.sourceHeight, sizes.targetHeight,
                         double(sizes.sourceHeight) / sizes.targetHeight);
}

// The vector code's kernels reach over 8, 16, 24 or 32 samples as long as that fits the ratio.
double KernelScale(double ratio, bool vectorKernels) {
    // A kernel covers four samples for each unit of scale: a ratio of 2.5 uses scale 2 and so 8
    // samples, a ratio of 3 uses scale 4 and 16. FilterRowVector works in groups of eight samples,
    // which these widths fill exactly.
    if (!vectorKernels || ratio >= 9)
        return ratio;
    return ratio < 3 ? 2 : ratio < 5 ? 4 : ratio < 7 ? 6 : 8;
}

std::optional<Contributions> HorizontalContributions(const ResamplerSizes& sizes,
                                                     bool vectorKernels) {
    if (sizes.targetWidth >= sizes.sourceWidth)
        return std::nullopt;
    const double ratio = double(sizes.sourceWidth) / sizes.targetWidth;
    return Contributions(sizes.sourceWidth, sizes.targetWidth, KernelScale(ratio, vectorKernels));
}

// Runs in the first member initialiser, so bad sizes are refused before any contributions are
// computed.
ResamplerSizes Checked(const ResamplerSizes& sizes) {
    if (sizes.targetWidth >= sizes.sourceWidth && sizes.targetHeight >= sizes.sourceHeight)
        ThrowError(eJexJPEGErrorForeignException);
    return sizes;
}

} // namespace

// LargestSpan reads mSizes and mVertical while mSource is being built, so both must stay declared
// before it.
ImageResampler::ImageResampler(const ResamplerSizes& sizes, uint32_t planeCount, RowSource& source,
                               const JexJPEGDecodeOptions& options)
    : mSizes(Checked(sizes)),
      mFilterColumns(options.vectorKernels ? FilterColumnsVector : FilterColumnsScalar),
      mFilterRow(options.vectorKernels ? FilterRowVector : FilterRowScalar),
      mHorizontal(HorizontalContributions(sizes, options.vectorKernels)),
      mVertical(VerticalContributions(sizes)),
      mSource(source, planeCount, sizes.sourceWidth, sizes.sourceHeight, LargestSpan()),
      mScheduler(options.taskScheduler) {
    // The filters keep a reference to this object, so it must stay at its address.
    for (uint32_t plane = 0; plane < planeCount; ++plane)
        mFilters.emplace_back(*this, plane);
}

uint32_t ImageResampler::FirstSourceRow(uint32_t row) const {
    return mVertical ? (*mVertical)[row].first : row;
}

uint32_t ImageResampler::SourceRowsEnd(uint32_t row) const {
    return mVertical ? (*mVertical)[row].first + (*mVertical)[row].count : row + 1;
}

uint32_t ImageResampler::LargestSpan() const {
    uint32_t span = 0;
    // A batch can start at any row, because callers choose how many rows they ask for. When 100
    // rows are halved, target rows 5 to 12 need source rows 7 to 28, a span of 22.
    for (uint32_t row = 0; row < mSizes.targetHeight; ++row) {
        const uint32_t last = std::min(row + kBatchRows, mSizes.targetHeight) - 1;
        span = std::max(span, SourceRowsEnd(last) - FirstSourceRow(row));
    }
    return span;
}

void ImageResampler::ResampleRows(const JexJPEGPlaneLayout& layout, uint32_t rows) {
    // mNextRow never passes the target height, so this can't wrap. A request for 0 rows throws
    // just like one after the last row.
    rows = std::min(rows, mSizes.targetHeight - mNextRow);
    if (rows == 0)
        ThrowError(eJexJPEGErrorForeignException);
    JexJPEGPlaneLayout batch = layout;
    while (rows > 0) {
        const uint32_t count = std::min(rows, kBatchRows);
        ResampleBatch(batch, count);
        // The layout is a copy, so the caller's plane pointers stay unchanged.
        for (size_t plane = 0; plane < mFilters.size(); ++plane)
            batch.planes[plane] += count * layout.rowStep;
        rows -= count;
    }
}

void ImageResampler::ResampleBatch(const JexJPEGPlaneLayout& layout, uint32_t rows) {
    // Must be done before the filters are scheduled, as they read these rows concurrently.
    mSource.Provide(FirstSourceRow(mNextRow), SourceRowsEnd(mNextRow + rows - 1));
    {
        // Its destructor runs on each way out of this block, also when Schedule throws after some
        // filters were already handed over.
        const TaskScheduler::WaitOnExit wait(mScheduler);
        for (PlaneFilter& filter : mFilters) {
            filter.Prepare(layout, mNextRow, rows);
            mScheduler.Schedule(filter, "JexJpeg/ResampleImage");
        }
        try {
            mScheduler.Wait();
        } catch (const Exception&) { // the filters can't fail
            ThrowError(eJexJPEGErrorInvalidTaskScheduler);
        }
    }
    // Reached only when the whole batch succeeded; after an exception the position is still that
    // of the failed batch.
    mNextRow += rows;
}

// The full row is padded because FilterColumnsVector writes whole groups of 16 samples.
ImageResampler::PlaneFilter::PlaneFilter(const ImageResampler& resampler, uint32_t plane)
    : mResampler(resampler), mPlane(plane), mFullRow(PaddedRowSize(resampler.mSizes.sourceWidth)),
      mTargetRow(resampler.mSizes.targetWidth) {}

// Call this only while the filter isn't running: Run reads these members without a lock.
void ImageResampler::PlaneFilter::Prepare(const JexJPEGPlaneLayout& layout, uint32_t firstRow,
                                          uint32_t rows) {
    mLayout = layout;
    mFirstRow = firstRow;
    mRows = rows;
}

void ImageResampler::PlaneFilter::Run() {
    uint8_t* to = mLayout.planes[mPlane];
    for (uint32_t row = 0; row < mRows; ++row, to += mLayout.rowStep) {
        const uint8_t* samples = FilterRow(mFirstRow + row);
        const uint32_t width = mResampler.mSizes.targetWidth;
        // Planar output is copied in one go; interleaved samples, say with a step of 3, must be
        // placed one by one.
        if (mLayout.columnStep == 1) {
            std::copy_n(samples, width, to);
            continue;
        }
        for (uint32_t x = 0; x < width; ++x)
            to[size_t{x} * mLayout.columnStep] = samples[x];
    }
}

// The result points into the source rows or into one of this filter's buffers, so it must be used
// before the next call.
const uint8_t* ImageResampler::PlaneFilter::FilterRow(uint32_t row) {
    const SourceRows& source = mResampler.mSource;
    const uint8_t* samples = source.Row(mPlane, mResampler.FirstSourceRow(row));
    if (mResampler.mVertical) {
        // Filters the padding too, because FilterRowVector may read beyond the image's width.
        mResampler.mFilterColumns(mFullRow.data(), samples, source.RowStep(),
                                  (*mResampler.mVertical)[row], uint32_t(mFullRow.size()));
        samples = mFullRow.data();
    }
    if (mResampler.mHorizontal) {
        mResampler.mFilterRow(mTargetRow.data(), samples, *mResampler.mHorizontal);
        samples = mTargetRow.data();
    }
    return samples;
}

} // namespace JexJPEG::Impl
