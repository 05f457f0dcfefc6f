#include "Scaling/ImageResampler.h"
#include "ReferenceResampler.h"

#include "Core/Exceptions.h"
#include "Core/Initialize.h"

#include <JexJPEG/Functions.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

using namespace JexJPEG::Impl;

namespace {

// Strong edges, so that the filter overshoots, and no symmetry.
Plane MakePlane(uint32_t width, uint32_t height, uint32_t seed) {
    Plane plane{width, height, std::vector<uint8_t>(size_t{width} * height)};
    uint32_t state = seed * 2654435761u + 1;
    for (auto& sample : plane.samples) {
        state = state * 1664525 + 1013904223;
        sample = state >> 30 == 0 ? 255 : state >> 30 == 1 ? 0 : uint8_t(state >> 20);
    }
    return plane;
}

class PlaneRows final : public RowSource {
public:
    PlaneRows(const std::vector<Plane>& planes, uint32_t stripeRows)
        : mPlanes(planes), mStripeRows(stripeRows) {}
    uint32_t NextRowCount() override { return std::min(mStripeRows, mPlanes[0].height - mNextRow); }
    void WriteRows(uint8_t* const (&to)[4], int64_t rowStep) override {
        const uint32_t count = NextRowCount();
        for (size_t p = 0; p < mPlanes.size(); ++p)
            for (uint32_t row = 0; row < count; ++row)
                std::copy_n(&mPlanes[p].samples[size_t{mNextRow + row} * mPlanes[p].width],
                            mPlanes[p].width, to[p] + row * rowStep);
        mNextRow += count;
    }

private:
    const std::vector<Plane>& mPlanes;
    uint32_t mStripeRows;
    uint32_t mNextRow = 0;
};

JexJPEGDecodeOptions Options(bool vector, uint32_t schedulerKind = 3) {
    JexJPEGDecodeOptions options = {};
    options.vectorKernels = vector;
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, schedulerKind);
    return options;
}

class ImageResamplerTest : public testing::Test {
protected:
    void SetUp() override {
        InitializeLibrary({nullptr,
                           [](void*, uint64_t size, uint32_t) { return std::malloc(size); },
                           [](void*, void* block, uint32_t) { std::free(block); }});
    }

    // Resamples into planes or pixels with guards between and around the rows, and compares.
    static void Check(const ResamplerSizes& sizes, uint32_t planeCount, uint32_t stripeRows,
                      const JexJPEGDecodeOptions& options, uint32_t columnStep = 1) {
        SCOPED_TRACE(testing::Message() << sizes.sourceWidth << "x" << sizes.sourceHeight << " to "
                                        << sizes.targetWidth << "x" << sizes.targetHeight
                                        << " vector " << int{options.vectorKernels});
        std::vector<Plane> planes;
        for (uint32_t i = 0; i < planeCount; ++i)
            planes.push_back(MakePlane(sizes.sourceWidth, sizes.sourceHeight, i));
        PlaneRows source(planes, stripeRows);
        ImageResampler resampler(sizes, planeCount, source, options);

        // Bottom up, each plane in its own memory.
        constexpr uint8_t kGuard = 0xa5;
        const size_t rowSize = size_t{sizes.targetWidth} * columnStep + 3;
        std::vector<std::vector<uint8_t>> memory(
            planeCount, std::vector<uint8_t>(rowSize * sizes.targetHeight + 3, kGuard));
        for (uint32_t row = 0; row < sizes.targetHeight; row += 5) {
            JexJPEGPlaneLayout layout = {{}, columnStep, -int64_t(rowSize), 4};
            for (uint32_t i = 0; i < planeCount; ++i)
                layout.planes[i] = &memory[i][3 + (sizes.targetHeight - 1 - row) * rowSize];
            resampler.ResampleRows(layout, 5);
        }
        JexJPEGPlaneLayout layout = {};
        EXPECT_THROW(resampler.ResampleRows(layout, 5), Exception);

        for (uint32_t i = 0; i < planeCount; ++i) {
            const Plane expected =
                Reduce(planes[i], sizes.targetWidth, sizes.targetHeight, options.vectorKernels);
            for (uint32_t y = 0; y < sizes.targetHeight; ++y) {
                uint8_t* row = &memory[i][3 + (sizes.targetHeight - 1 - y) * rowSize];
                for (uint32_t x = 0; x < sizes.targetWidth; ++x)
                    ASSERT_EQ(std::exchange(row[size_t{x} * columnStep], kGuard), expected.At(x, y))
                        << "plane " << i << " at " << x << "," << y;
            }
            ASSERT_TRUE(std::ranges::all_of(memory[i], [](uint8_t b) { return b == kGuard; }));
        }
    }
};

} // namespace

TEST_F(ImageResamplerTest, EveryNarrowWidthFollowsTheFormula) {
    for (const bool vector : {false, true})
        for (uint32_t source = 2; source < 36; ++source)
            for (uint32_t target = 1; target < source; ++target)
                Check({source, 9, target, 4}, 1, 8, Options(vector));
}

TEST_F(ImageResamplerTest, LargerImagesInAllShapes) {
    const struct {
        ResamplerSizes sizes;
        uint32_t planeCount, stripeRows;
    } cases[] = {
        {{640, 480, 320, 240}, 3, 16}, {{100, 100, 33, 33}, 4, 8},
        {{100, 301, 100, 7}, 1, 16}, // height only, by 43
        {{403, 50, 17, 50}, 2, 128}, // width only, the whole image at once
        {{200, 1000, 199, 1}, 1, 8}, // a single row
        {{1000, 31, 1, 30}, 1, 24},    {{96, 96, 24, 95}, 3, 32},
    };
    for (const auto& test : cases)
        for (const bool vector : {false, true}) {
            Check(test.sizes, test.planeCount, test.stripeRows, Options(vector));
            Check(test.sizes, test.planeCount, test.stripeRows, Options(vector, 0), 4);
        }
}

TEST_F(ImageResamplerTest, RefusesWhatItCannotDo) {
    const std::vector<Plane> planes = {MakePlane(8, 8, 0)};
    PlaneRows source(planes, 8);
    const auto codeOf = [&](const ResamplerSizes& sizes, const JexJPEGDecodeOptions& options) {
        try {
            ImageResampler(sizes, 1, source, options);
        } catch (const Exception& exception) {
            return exception.Code();
        }
        return 0;
    };
    EXPECT_EQ(codeOf({8, 8, 8, 8}, Options(true)), eJexJPEGErrorForeignException);
    EXPECT_EQ(codeOf({8, 8, 4, 4}, {}), eJexJPEGErrorInvalidTaskScheduler);

    JexJPEGDecodeOptions options = Options(true);
    options.taskScheduler.wait = [](void*) { return uint64_t{1} << 32; };
    ImageResampler resampler({8, 8, 4, 4}, 1, source, options);
    uint8_t out[16];
    try {
        resampler.ResampleRows({{out}, 1, 4, 1}, 4);
        FAIL();
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.Code(), eJexJPEGErrorInvalidTaskScheduler);
    }
}
