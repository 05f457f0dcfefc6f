/*
 * Checks frames in device memory and the ways to read them back to the host. A software device
 * stands in for a real one; its memory can be addressed directly, so the tests fill and compare
 * pictures with plain memory calls. Its queue can be held back and its allocations made to fail,
 * which brings about unfinished work and lack of memory on demand. Conversions are measured
 * against what Plexar makes of the same picture in host memory.
 */
#include "Dravik/CommandQueue.h"
#include "Dravik/HalfFloat.h"
#include "Dravik/SoftwareDevice.h"
#include "Dravik/Swizzle.h"
#include "Pelmora/Pelmora.h"
#include "Plexar/Convert.h"
#include "Tarvel/GPUFrames.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::classref::Query;

namespace {

struct GPUFrames : testing::Test {
    ~GPUFrames() override { device->Unregister(); }

    // Gives an empty reference when the frame is refused, which several tests check for. Memory is
    // not cleared here, so tests fill it before they read.
    VideoFrameRef MakeFrame(const PixelFormat& format, int32_t width, int32_t height,
                            const Point& origin = {}) {
        VideoFrameRef frame;
        CreateGPUVideoFrame(frame, device, format, width, height, {4, 3}, FieldType::UpperFirst,
                            origin, Pelmora::ColorSpaces::OR709, 0, 0, 0, nullptr, {}, false);
        return frame;
    }
    static VideoFrameRef ReadBack(const VideoFrameRef& frame, const PixelFormat& format,
                                  const Rect& bounds) {
        return GPUFrameManipulators::ReadBackFrame(frame, format, bounds, {},
                                                   FieldType::Progressive, RenderQuality::Medium,
                                                   false, {}, Pelmora::ColorSpaces::OR709, {});
    }
    // Works for device and host frames alike, but the frame must offer one of the two kinds of
    // memory.
    static uint8_t* GetMemory(const VideoFrameRef& frame) {
        if (const auto gpu = Query<IGPUVideoFrameMemoryAccess>(frame))
            return static_cast<uint8_t*>(gpu->GetDeviceAddress());
        return static_cast<uint8_t*>(Query<IVideoFrameMemoryAccess>(frame)->GetAddress());
    }

    std::shared_ptr<Dravik::SoftwareDevice> device = Dravik::SoftwareDevice::Register({});
};

TEST_F(GPUFrames, HaveTheSizeOfTheirFormat) {
    struct Case {
        PixelFormat format;
        int32_t rowBytes;
        size_t size;
    };
    // Float rows are packed at 16 or 8 bytes a pixel. NV12 pads a row of 47 to 48 bytes and 5 luma
    // rows to 6, and 3 rows of chroma follow, which makes 9.
    for (const Case& c : {
             Case{kPixelFormat_GPU32f, 47 * 16, 47 * 16 * 5},
             Case{kPixelFormat_GPU16f, 47 * 8, 47 * 8 * 5},
             Case{kPixelFormat_bgra, 47 * 4, 47 * 4 * 5},
             Case{kPixelFormat_nv12, 48, 48 * 9},
         }) {
        const VideoFrameRef frame = MakeFrame(c.format, 47, 5, {3, 1});
        ASSERT_TRUE(frame) << c.format;
        EXPECT_EQ(Query<IVideoFrame2DPixelMemoryAccess>(frame)->GetRowBytes(), c.rowBytes);
        EXPECT_EQ(Query<IGPUVideoFrameMemoryAccess>(frame)->GetSize(), c.size);
        // Exactly one frame is allocated here, which also proves that the frame and clone of the
        // round before have given their memory back.
        EXPECT_EQ(device->GetAllocatedMemory(), c.size);
        EXPECT_EQ(Query<ICompletionEventVideoFrame>(frame)->GetDevice(), device);
        // Code that looks for host memory must not be handed a device address.
        EXPECT_FALSE(Query<IVideoFrameMemoryAccess>(frame));

        const VideoFrameRef clone = frame->CloneFrame();
        ASSERT_TRUE(clone);
        // The clone has device memory of its own, while a clone of a compressed frame shares its
        // block.
        EXPECT_NE(GetMemory(clone), GetMemory(frame));
        EXPECT_EQ(clone->GetBounds(), (Rect{0, 0, 47, 5}));
        // The origin is kept beside the bounds and does not shift them.
        EXPECT_EQ(clone->GetOrigin(), (Point{3, 1}));
        EXPECT_EQ(clone->GetFieldType(), FieldType::UpperFirst);
    }
    // These formats have no layout on the device, so no frame can be made of them.
    for (const PixelFormat& format : {kPixelFormat_p010, kPixelFormat_sv22, PixelFormat()})
        EXPECT_FALSE(MakeFrame(format, 47, 5)) << format;
    EXPECT_FALSE(MakeFrame(kPixelFormat_GPU32f, 0, 5));
    // At 16 bytes a pixel, a row of this width no longer fits in 32 bits.
    EXPECT_FALSE(MakeFrame(kPixelFormat_GPU32f, INT32_MAX, 5));
    // A failed allocation has to give an empty frame and leave nothing counted as allocated.
    device->Fail(Dravik::DeviceCall::Allocate);
    EXPECT_FALSE(MakeFrame(kPixelFormat_GPU32f, 47, 5));
    EXPECT_EQ(device->GetAllocatedMemory(), 0u);
}

TEST_F(GPUFrames, AreReadBackInEveryFormat) {
    // Half floats are converted 32 rows at a time, so 71 rows make bands of 32, 32 and 7.
    constexpr int32_t kWidth = 45, kHeight = 71; // several bands
    std::vector<float> floats(kWidth * kHeight * 4);
    std::mt19937 random(3);
    std::uniform_real_distribution<float> distribution(0, 1);
    std::generate(floats.begin(), floats.end(), [&] { return distribution(random); });
    std::vector<uint16_t> halves(floats.size());
    // The way to halves and back leaves only values that a half float can hold exactly. Both
    // frames then show the same picture, and their results can be compared byte by byte.
    Dravik::ConvertFloatToHalf(floats.data(), halves.data(), halves.size());
    Dravik::ConvertHalfToFloat(halves.data(), floats.data(), halves.size());

    const VideoFrameRef floatFrame = MakeFrame(kPixelFormat_GPU32f, kWidth, kHeight);
    const VideoFrameRef halfFrame = MakeFrame(kPixelFormat_GPU16f, kWidth, kHeight);
    // One copy is enough, since rows of either float format have no padding.
    std::memcpy(GetMemory(floatFrame), floats.data(), floats.size() * 4);
    std::memcpy(GetMemory(halfFrame), halves.data(), halves.size() * 2);

    // The same floats as a host picture. Converting it in a single call gives the result that
    // reading back in bands must match.
    const Plexar_Picture picture{floats.data(), kWidth * 16,
                                 Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_BGra),
                                 kWidth, kHeight};
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        if (entry.layout == SampleLayout::Unknown)
            continue;
        VideoFrameRef expected;
        CreateVideoFrame(expected, entry.format, kWidth, kHeight, {}, {}, false, false);
        // Covers the padding of the rows too. It agrees because host frames start out zeroed.
        const size_t size = Query<IVideoFrameMemoryAccess>(expected)->GetSize();
        ASSERT_EQ(Plexar_ConvertPart(
                      picture, 0, 0,
                      {GetMemory(expected),
                       Query<IVideoFrame2DPixelMemoryAccess>(expected)->GetRowBytes(),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(entry.format), kWidth, kHeight},
                      0, 0, kWidth, kHeight),
                  0);
        for (const VideoFrameRef& frame : {floatFrame, halfFrame}) {
            const VideoFrameRef whole = ReadBack(frame, entry.format, {0, 0, kWidth, kHeight});
            ASSERT_TRUE(whole);
            EXPECT_EQ(std::memcmp(GetMemory(whole), GetMemory(expected), size), 0)
                << entry.format << " from " << frame->GetPixelFormat();
        }
    }

    // 33 by 49 pixels, which takes two bands of 32 and 17 rows.
    const VideoFrameRef part = ReadBack(halfFrame, kPixelFormat_BGra, {7, 11, 40, 60});
    ASSERT_TRUE(part);
    EXPECT_EQ(part->GetBounds(), (Rect{0, 0, 33, 49}));
    // The first row in memory is the lowest of the part, row 59. In the source it lies at memory
    // row 71 - 60 = 11, and the part starts 7 pixels into it, at float (11 * 45 + 7) * 4 = 2008.
    EXPECT_EQ(std::memcmp(GetMemory(part), &floats[((kHeight - 60) * kWidth + 7) * 4], 33 * 16), 0);
    // One column too many on the right, and in the next line one row too many at the bottom.
    EXPECT_FALSE(ReadBack(halfFrame, kPixelFormat_BGra, {7, 11, 46, 60}));
    EXPECT_FALSE(ReadBack(halfFrame, kPixelFormat_BGra, {7, 11, 40, 72}));
    // A device format cannot be the format of the host target.
    EXPECT_FALSE(ReadBack(halfFrame, kPixelFormat_GPU32f, {0, 0, kWidth, kHeight}));
    EXPECT_FALSE(ReadBack(part, kPixelFormat_BGra, {0, 0, 33, 49})); // no GPU frame
    EXPECT_FALSE(ReadBack({}, kPixelFormat_BGra, {0, 0, 33, 49}));
}

TEST_F(GPUFrames, NV12IsReadBackWithoutItsPadding) {
    constexpr int32_t kWidth = 45, kHeight = 7;
    const VideoFrameRef frame = MakeFrame(kPixelFormat_nv12, kWidth, kHeight);
    uint8_t* const from = GetMemory(frame);
    // Numbers each byte, padding included, so that a row taken from the wrong place shows up.
    std::iota(from, from + Query<IGPUVideoFrameMemoryAccess>(frame)->GetSize(), uint8_t(0));
    const VideoFrameRef host = ReadBack(frame, kPixelFormat_nv12, {0, 0, kWidth, kHeight});
    ASSERT_TRUE(host);
    const uint8_t* const to = GetMemory(host);
    // Host rows are 128 bytes apart, device rows 48. Only the 45 bytes that belong to the picture
    // are compared.
    for (int y = 0; y < kHeight; ++y)
        EXPECT_EQ(std::memcmp(to + y * 128, from + y * 48, kWidth), 0);
    // On the host the chroma follows the 7 luma rows directly, on the device it starts after 8.
    // Its 4 rows have 23 pairs of bytes each, 46 in all.
    for (int y = 0; y < 4; ++y)
        EXPECT_EQ(std::memcmp(to + (kHeight + y) * 128, from + (8 + y) * 48, 46), 0);
}

TEST_F(GPUFrames, AreReadBackWhenTheDeviceIsDone) {
    const float source[3] = {0.25f, 0.5f, 0.75f};
    VideoFrameRef frame = MakeFrame(kPixelFormat_GPU32f, 1, 1);
    // Keeps the work below from running, so the frame has no valid content until the queue is
    // released.
    device->HoldQueue();
    ASSERT_EQ(Dravik::SwizzleRGB32ftoBGRA32f(device, source, sizeof(source), 1, 1, GetMemory(frame),
                                             kPixelFormat_GPU32f, 16, nullptr, {}),
              0);
    // Recorded after the conversion, so the event is reached only once the pixel has been written.
    Query<ICompletionEventVideoFrame>(frame)->SetEvent(device->GetCommandQueue().RecordEvent());
    std::jthread reader([&] {
        const VideoFrameRef host = ReadBack(frame, kPixelFormat_BGra, {0, 0, 1, 1});
        // Blue comes first in BGRA, and it is the third value of the RGB source.
        EXPECT_EQ(reinterpret_cast<const float*>(GetMemory(host))[0], 0.75f);
    });
    device->ReleaseQueue();
    // The frame is written and replaced below, so the reader must be finished with it.
    reader.join();

    // Dropped while the device still writes: its memory stays until the work is done.
    device->HoldQueue();
    Dravik::SwizzleRGB32ftoBGRA32f(device, source, sizeof(source), 1, 1, GetMemory(frame),
                                   kPixelFormat_GPU32f, 16, nullptr, {});
    Query<ICompletionEventVideoFrame>(frame)->SetEvent(device->GetCommandQueue().RecordEvent());
    frame.Reset();
    // One pixel of four floats. The frame is gone, but the queued work still needs its memory.
    EXPECT_EQ(device->GetAllocatedMemory(), 16u);
    device->ReleaseQueue();
    EXPECT_EQ(device->GetAllocatedMemory(), 0u);
}

TEST_F(GPUFrames, ReadBackIntoAFrameLeavesItAloneOnFailure) {
    const VideoFrameRef frame = MakeFrame(kPixelFormat_GPU32f, 4, 4);
    std::memset(GetMemory(frame), 0, 4 * 4 * 16);
    VideoFrameRef target, other;
    CreateVideoFrame(target, kPixelFormat_nv12, 4, 4, {}, {}, false, false);
    CreateVideoFrame(other, kPixelFormat_nv12, 4, 5, {}, {}, false, false);
    EXPECT_EQ(GPUFrameManipulators::ReadBackInto(frame, target), 0);
    // Four luma rows of 128 bytes come first, so this is the first chroma byte. Colourless chroma
    // is 128, and as the memory started at 0, the value shows that the second plane was written.
    EXPECT_EQ(GetMemory(target)[4 * 128], 128); // chroma too
    // One row more than the source, so the copy is refused and the target keeps its zeros.
    EXPECT_LT(GPUFrameManipulators::ReadBackInto(frame, other), 0);
    EXPECT_EQ(GetMemory(other)[0], 0);
    // A device frame cannot be the target, as it has no host memory.
    EXPECT_LT(GPUFrameManipulators::ReadBackInto(frame, frame), 0);
    EXPECT_LT(GPUFrameManipulators::ReadBackInto({}, target), 0);
}

} // namespace
