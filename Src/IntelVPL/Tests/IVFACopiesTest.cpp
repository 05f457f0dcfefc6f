/*
 * Tests the copies that IVFA makes through OpenCL between textures and the host's memory, for an
 * integrated GPU and for a card. ExpectWhole and ExpectHalf compute on the processor, from the
 * surface's samples, the frame that a copy should give. Frames begin filled with one marker byte
 * and are compared as a whole, so writing beyond a row's samples counts as an error too. Further
 * tests cover refused arguments, failing calls and a device that goes away.
 */
#include "IVFAMachine.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

using namespace Wendrix;

namespace {

constexpr uint8_t kUntouched = 0xA5;

bool IsUntouched(const std::vector<uint8_t>& bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == kUntouched; });
}

// A frame of the host with longer rows than it needs, and what a copy should make of it.
struct Frame {
    DXGI_FORMAT format;
    int width, height;
    int step = 0;
    std::vector<uint8_t> bytes;

    Frame(DXGI_FORMAT frameFormat, int frameWidth, int frameHeight)
        : format(frameFormat), width(frameWidth), height(frameHeight) {
        const int evenWidth = (width + 1) / 2 * 2;
        // Chroma needs an even width, and six spare bytes keep the step even for words. A width of
        // 97 gives 98 + 6 = 104 bytes in NV12, 196 + 6 = 202 in P010 and 392 + 6 = 398 in Y210.
        step = evenWidth * SampleBytes() * (IsPacked() ? 2 : 1) + 6;
        // Biplanar frames have half as many chroma rows below the luma, rounded up: 35 + 18 = 53.
        bytes.assign(size_t(step) * size_t(height + (IsPacked() ? 0 : (height + 1) / 2)),
                     kUntouched);
    }

    bool IsPacked() const { return format == DXGI_FORMAT_Y210; }
    int SampleBytes() const { return format == DXGI_FORMAT_NV12 ? 1 : 2; }

    // The column counts samples, not pixels or bytes. The low bytes of the sample are copied,
    // which come first in little-endian order.
    void Set(int row, int column, uint32_t sample) {
        std::memcpy(&bytes[size_t(row) * size_t(step) + size_t(column * SampleBytes())], &sample,
                    size_t(SampleBytes()));
    }

    bool CopyFrom(IVFA& ivfa, const Surface& surface, bool isHalf) {
        return IsPacked() ? ivfa.CopyVideoFrameToSystemMemory_422(surface.Images(), bytes.data(),
                                                                  step, width, height, true, isHalf)
                          : ivfa.CopyVideoFrameToSystemMemory_NV12toNV12(
                                surface.Images(), bytes.data(), step, width, height,
                                format == DXGI_FORMAT_P010, isHalf);
    }
};

Frame ExpectWhole(const Surface& surface, int width, int height) {
    Frame frame(surface.Format(), width, height);
    // A width of 97 has 49 pairs: 98 chroma samples, but only 97 of luma, and the byte after them
    // keeps its marker. A packed row has four samples a pair, 196 here.
    const int pairs = (width + 1) / 2;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < (frame.IsPacked() ? 4 * pairs : width); ++x)
            frame.Set(y, x, surface.Sample(0, x, y));
    for (int y = 0; !frame.IsPacked() && y < (height + 1) / 2; ++y)
        for (int x = 0; x < 2 * pairs; ++x)
            frame.Set(height + y, x, surface.Sample(1, x, y));
    return frame;
}

// The surface is twice as wide, so that it has as many pairs as the frame has pixels.
Frame ExpectHalf(const Surface& surface, int width, int height) {
    Frame frame(surface.Format(), width, height);
    // Ten-bit samples sit in the upper bits of their words, so 64 is one step and rounds the
    // average up in Y210: 64 and 128 give 128. The biplanar formats round the raw number: 3 and 4
    // give 4 in NV12, but 64 and 128 give 96 in P010.
    const uint32_t rounding = frame.IsPacked() ? 64 : 1;
    const auto average = [&](int plane, int y, int first, int second) {
        return (surface.Sample(plane, first, y) + surface.Sample(plane, second, y) + rounding) / 2;
    };
    for (int pair = 0; pair < (width + 1) / 2; ++pair) {
        // In an odd width the last pair has one pixel, which then counts twice: with 97, pair 48
        // takes 96 for both.
        const int first = 2 * pair, second = std::min(2 * pair + 1, width - 1);
        // Only every second row of the surface is used, without averaging vertically. A pixel of
        // the frame comes from a pair of the surface, with luma at samples 0 and 2 and chroma at 1
        // and 3.
        for (int y = 0; frame.IsPacked() && y < height; ++y) {
            frame.Set(y, 4 * pair, average(0, 2 * y, 4 * first, 4 * first + 2));
            frame.Set(y, 4 * pair + 1, average(0, 2 * y, 4 * first + 1, 4 * second + 1));
            frame.Set(y, 4 * pair + 2, average(0, 2 * y, 4 * second, 4 * second + 2));
            frame.Set(y, 4 * pair + 3, average(0, 2 * y, 4 * first + 3, 4 * second + 3));
        }
        // Chroma is halved the same way: two neighbouring pairs are averaged per channel, from
        // every second chroma row.
        for (int y = 0; !frame.IsPacked() && y < (height + 1) / 2; ++y)
            for (int channel = 0; channel < 2; ++channel)
                frame.Set(height + y, 2 * pair + channel,
                          average(1, 2 * y, 2 * first + channel, 2 * second + channel));
    }
    for (int y = 0; !frame.IsPacked() && y < height; ++y)
        for (int x = 0; x < width; ++x)
            frame.Set(y, x, average(0, 2 * y, 2 * x, 2 * x + 1));
    return frame;
}

struct Size {
    int width, height;
};
// An even size, one that is odd both ways, and the smallest picture, where a pair has no second
// pixel.
constexpr Size kSizes[]{{96, 34}, {97, 35}, {1, 1}};
constexpr DXGI_FORMAT kFormats[]{DXGI_FORMAT_NV12, DXGI_FORMAT_P010, DXGI_FORMAT_Y210};

class IVFACopiesTest : public testing::TestWithParam<bool> {
protected:
    // Declared first because the instance needs the machine, and so destroyed last, after the
    // test's reference to the instance.
    IVFAMachine mMachine{{.isIntegrated = GetParam()}};
    std::shared_ptr<IVFA> mIVFA = IVFA::GetInstance(IVFA::None);
};
INSTANTIATE_TEST_SUITE_P(GPUs, IVFACopiesTest, testing::Bool(),
                         [](const auto& gpu) { return gpu.param ? "Integrated" : "Card"; });

TEST_P(IVFACopiesTest, ReadsWholePictures) {
    for (const DXGI_FORMAT format : kFormats)
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << format << ": " << width << " x " << height);
            // The texture is rounded up to even sizes, 98 x 36 for 97 x 35, while the copy still
            // asks for the odd one.
            const Surface surface(mIVFA, format, width + width % 2, height + height % 2);
            Frame frame(format, width, height);
            EXPECT_TRUE(frame.CopyFrom(*mIVFA, surface, false));
            EXPECT_TRUE(frame.bytes == ExpectWhole(surface, width, height).bytes);
        }
}

TEST_P(IVFACopiesTest, ReadsHalfSizePictures) {
    for (const DXGI_FORMAT format : kFormats)
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << format << ": " << width << " x " << height);
            const Surface surface(mIVFA, format, 2 * width, 2 * height);
            Frame frame(format, width, height);
            EXPECT_TRUE(frame.CopyFrom(*mIVFA, surface, true));
            EXPECT_TRUE(frame.bytes == ExpectHalf(surface, width, height).bytes);
        }
}

TEST_P(IVFACopiesTest, WritesWhatItReads) {
    for (const DXGI_FORMAT format : {DXGI_FORMAT_NV12, DXGI_FORMAT_P010})
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << format << ": " << width << " x " << height);
            Surface surface(mIVFA, format, width + width % 2, height + height % 2);
            const Frame frame = ExpectWhole(surface, width, height);
            // Without this the surface would match even if nothing were written.
            surface.Clear();
            EXPECT_TRUE(mIVFA->CopyBiPlanar(surface.Images(), frame.bytes.data(), frame.step, width,
                                            height, format == DXGI_FORMAT_P010));
            EXPECT_TRUE(ExpectWhole(surface, width, height).bytes == frame.bytes);
        }
}

TEST_P(IVFACopiesTest, RefusesFramesThatCantHoldThePicture) {
    const Surface surface(mIVFA, DXGI_FORMAT_NV12, 64, 32);
    // Exactly an NV12 picture of 64 x 32: 32 rows of luma and 16 of chroma.
    std::vector<uint8_t> frame(64 * 48, kUntouched);
    // Most cases break a single rule. With 63 pixels the last pair needs a 64th byte; 64 words
    // need 128 bytes; a step of 65 has room for 32 words but puts every second row at an odd
    // address.
    const struct {
        const char* name;
        int step, width, height;
        bool isP010;
    } cases[]{
        {"bottom row first", -64, 64, 32, false},
        {"no width", 64, 0, 32, false},
        {"no height", 64, 64, 0, false},
        {"no room for the last chroma pair", 63, 63, 32, false},
        {"rows of bytes for words", 64, 64, 32, true},
        {"words at odd addresses", 65, 32, 32, true},
        {"more than 32 bits", 1 << 20, 64, 1 << 11, false},
    };
    for (const auto& [name, step, width, height, isP010] : cases) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(mIVFA->CopyVideoFrameToSystemMemory_NV12toNV12(
            surface.Images(), frame.data(), step, width, height, isP010, false));
        EXPECT_FALSE(
            mIVFA->CopyBiPlanar(surface.Images(), frame.data(), step, width, height, isP010));
    }
    EXPECT_FALSE(mIVFA->CopyVideoFrameToSystemMemory_422(surface.Images(), frame.data(), 64, 16, 16,
                                                         false, false));
    EXPECT_TRUE(IsUntouched(frame));
}

// Every call of a copy fails once. The caller may free its frame at once, and the next copy works.
TEST_P(IVFACopiesTest, FailuresLeaveTheFrameAlone) {
    constexpr int kWidth = 640, kHeight = 360;
    struct Road {
        DXGI_FORMAT format;
        bool isHalf;
    };
    for (const Road road :
         {Road{DXGI_FORMAT_NV12, false}, {DXGI_FORMAT_NV12, true}, {DXGI_FORMAT_Y210, false}}) {
        const int scale = road.isHalf ? 2 : 1;
        std::map<std::string, uint64_t> calls;
        {
            const Surface surface(mIVFA, road.format, scale * kWidth, scale * kHeight);
            Frame frame(road.format, kWidth, kHeight);
            // Counting starts after the surface is made, so that only the calls of the copy itself
            // are listed.
            Calls::Reset();
            ASSERT_TRUE(frame.CopyFrom(*mIVFA, surface, road.isHalf));
            // Taken before the surface ends and adds its releases.
            calls = Calls::CallCounts();
        }
        // An entry that the copy calls twice gets two runs, with the first and then the second
        // call failing.
        for (const auto& [entry, count] : calls)
            for (uint64_t call = 1; call <= count; ++call) {
                SCOPED_TRACE(testing::Message() << entry << " " << call);
                const Surface surface(mIVFA, road.format, scale * kWidth, scale * kHeight);
                Frame frame(road.format, kWidth, kHeight);
                Calls::Fail(entry, {.call = call});
                // When a release fails the picture has already arrived, so the copy still counts
                // as done.
                EXPECT_EQ(frame.CopyFrom(*mIVFA, surface, road.isHalf),
                          entry.starts_with("clRelease"));
                // Stands for a caller who reuses the memory at once. If a command were still
                // writing to it, the marker would be damaged by the time of the check below.
                std::ranges::fill(frame.bytes, kUntouched);

                const Surface next(mIVFA, road.format, scale * kWidth, scale * kHeight);
                Frame second(road.format, kWidth, kHeight);
                EXPECT_TRUE(second.CopyFrom(*mIVFA, next, road.isHalf));
                EXPECT_TRUE(second.bytes == (road.isHalf ? ExpectHalf(next, kWidth, kHeight)
                                                         : ExpectWhole(next, kWidth, kHeight))
                                                .bytes);
                EXPECT_TRUE(IsUntouched(frame.bytes));
            }
    }
}

TEST_P(IVFACopiesTest, CopiesMemoryThatTheGPUCantRead) {
    Surface surface(mIVFA, DXGI_FORMAT_NV12, 64, 32);
    const Frame frame = ExpectWhole(surface, 64, 32);
    // Clears the surface first, so the comparison can't succeed on what an earlier write left.
    const auto write = [&] {
        surface.Clear();
        return mIVFA->CopyBiPlanar(surface.Images(), frame.bytes.data(), frame.step, 64, 32, false);
    };
    // One refused buffer is made up for by another attempt; when that is refused as well, the
    // write has to report it.
    Calls::Fail("clCreateBuffer");
    EXPECT_TRUE(write());
    EXPECT_TRUE(ExpectWhole(surface, 64, 32).bytes == frame.bytes);
    Calls::Fail("clCreateBuffer", {.count = 2});
    EXPECT_FALSE(write());
}

TEST_P(IVFACopiesTest, RefusesADeviceThatShutsDown) {
    const Surface surface(mIVFA, DXGI_FORMAT_NV12, 64, 32);
    Frame frame(DXGI_FORMAT_NV12, 64, 32);
    const auto& device = mMachine.GPU();
    device->SetShuttingDown(true);
    EXPECT_FALSE(frame.CopyFrom(*mIVFA, surface, false));
    device->SetShuttingDown(false);
    device->SetUsable(false);
    EXPECT_FALSE(frame.CopyFrom(*mIVFA, surface, false));
    device->SetUsable(true);
    // The refusal isn't remembered: the same instance and surface work again once the device does.
    EXPECT_TRUE(frame.CopyFrom(*mIVFA, surface, false));
}

TEST_P(IVFACopiesTest, MeasuresHowFastTheGPUReads) {
    // The results are appended: the -1 stays in front and three measurements make four entries.
    std::vector<double> results{-1};
    EXPECT_TRUE(mIVFA->RunReadBWTest({}, results));
    EXPECT_TRUE(
        mIVFA->RunReadBWTest({{1 << 20, 2, 1}, {UINT64_MAX, 1, 1}, {1 << 16, 1, 0}}, results));
    ASSERT_EQ(results.size(), 4u);
    EXPECT_GT(results[1], 0);
    // A size that can't be allocated gives 0 and doesn't keep the next measurement from running.
    EXPECT_EQ(results[2], 0); // larger than any buffer
    EXPECT_GT(results[3], 0);

    Calls::Fail("clEnqueueNDRangeKernel", {.call = 2});
    results.clear();
    EXPECT_TRUE(mIVFA->RunReadBWTest({{1 << 16, 2, 1}, {1 << 16, 2, 1}}, results));
    // The failed measurement is entered as 0 and the one after it isn't entered at all, yet the
    // call returns true.
    EXPECT_EQ(results, std::vector{0.0});
}

} // namespace
