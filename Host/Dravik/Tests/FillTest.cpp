/*
 * Checks that filling a picture with one colour, and copying NV12 rows, write the right bytes and
 * no others. The software device takes plain host pointers, so results are compared byte by byte
 * with expected patterns. FillWithColor is tried on several formats and with bad arguments, while
 * two kernels are also launched directly.
 */
#include "Dravik/Fill.h"

#include "Dravik/CommandQueue.h"
#include "Dravik/HalfFloat.h"
#include "Dravik/PictureLayout.h"
#include "Dravik/SoftwareDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

using namespace Dravik;
using namespace quonmediatypes;

namespace {

constexpr std::array<float, 4> kBlue{0, 0, 1, 1};

struct Fill : testing::Test {
    ~Fill() override { device->Unregister(); }

    std::shared_ptr<SoftwareDevice> device = SoftwareDevice::Register({});
};

TEST_F(Fill, WritesTheColorInTheFormat) {
    // 0x3C00 is 1.0 as a half float, so these are the B, G, R and A of opaque blue, eight bytes in
    // memory.
    const std::vector<uint16_t> halves{0x3C00, 0, 0, 0x3C00};
    const auto* const half = reinterpret_cast<const uint8_t*>(halves.data());
    struct Case {
        PixelFormat format;
        std::vector<uint8_t> pixels; // the shortest pattern of a row
    };
    constexpr int kWidth = 6, kHeight = 3;
    for (const Case& c : {
             // Blue and alpha are both 255, so BGRA and ARGB give the same bytes. In BT.709 video
             // range blue is Y 32, U 240, V 118.
             Case{kPixelFormat_bgra, {255, 0, 0, 255}},
             Case{kPixelFormat_argb, {255, 0, 0, 255}},
             Case{kPixelFormat_uyv7, {240, 32, 118, 32}},
             Case{kPixelFormat_GPU16f, {half, half + 8}},
         }) {
        const PictureLayout layout = GetPictureLayout(c.format, kWidth, kHeight);
        // Three bytes beyond the pixels make the pitch odd and leave a gap that must keep its
        // 0xEE.
        const int rowBytes = layout.rowBytes + 3;
        std::vector<uint8_t> picture(size_t(rowBytes * kHeight), 0xEE);
        ASSERT_EQ(
            FillWithColor(device, picture.data(), rowBytes, c.format, 0, 0, kWidth, kHeight, kBlue),
            0);
        // The pattern starts afresh in each row: byte rowBytes + 1 is column 1 of the second row
        // and must equal pixels[1].
        for (int i = 0; i < int(picture.size()); ++i)
            ASSERT_EQ(picture[size_t(i)], i % rowBytes < layout.rowBytes
                                              ? c.pixels[size_t(i % rowBytes) % c.pixels.size()]
                                              : 0xEE)
                << c.format << ' ' << i;
    }
}

// The same picture by the kernel for planes and by the general way.
TEST_F(Fill, NV12IsBlueByBothWays) {
    constexpr int kWidth = 853, kHeight = 479;
    const PictureLayout layout = GetPictureLayout(kPixelFormat_nv12, kWidth, kHeight);
    // The width 853 is rounded up to 856 and the height 479 to 480; 240 rows of chroma bring the
    // total to 720.
    ASSERT_EQ(layout.rowBytes, 856);
    ASSERT_EQ(layout.size, 856u * 720);
    std::vector<uint8_t> expected(856 * 480, 32);
    for (int i = 0; i < 856 * 240; i += 2)
        expected.insert(expected.end(), {240, 118});

    std::vector<uint8_t> filled(expected.size());
    ASSERT_EQ(FillWithColor(device, filled.data(), layout.rowBytes, kPixelFormat_nv12, 0, 0, kWidth,
                            kHeight, kBlue),
              0);
    EXPECT_EQ(filled, expected);

    // Without this, the second check could pass on what the first fill left behind.
    std::fill(filled.begin(), filled.end(), uint8_t(0));
    const auto kernel = LoadKernel(device, "PixelFormatConvert_NV12", "NV12FillFail");
    const auto arguments = device->GetCommandQueue().MakeArguments(kernel, 20);
    arguments->PushBuffer(filled.data());
    // A grid item covers two bytes, so 428 items make a row of 856, and rows 480 to 719 hold the
    // chroma.
    for (const int32_t value : {856, 1, 428, 480, 720})
        arguments->Push(&value, 4, 4);
    ASSERT_EQ(
        device->GetCommandQueue().Enqueue(kernel, arguments, MakeLaunchGrid(*device, 428, 720)), 0);
    EXPECT_EQ(filled, expected);
}

TEST_F(Fill, RefusesWhatHasNoColor) {
    uint8_t pixels[64] = {};
    const auto fill = [&](const std::shared_ptr<Device>& on, void* address, int rowBytes,
                          const PixelFormat& format, int width) {
        return FillWithColor(on, address, rowBytes, format, 0, 0, width, 1, kBlue);
    };
    EXPECT_LT(fill(nullptr, pixels, 16, kPixelFormat_bgra, 4), 0);
    EXPECT_LT(fill(device, nullptr, 16, kPixelFormat_bgra, 4), 0);
    EXPECT_LT(fill(device, pixels, 15, kPixelFormat_bgra, 4), 0);
    EXPECT_LT(fill(device, pixels, 16, kPixelFormat_bgra, 0), 0);
    EXPECT_LT(fill(device, pixels, 16, {}, 4), 0);
    // Comes after the bad arguments, so that their refusals can't be due to the failing launch.
    device->Fail(DeviceCall::Launch);
    EXPECT_LT(fill(device, pixels, 16, kPixelFormat_bgra, 4), 0);
    EXPECT_TRUE(std::all_of(pixels, pixels + 64, [](uint8_t byte) { return byte == 0; }));
}

TEST(CopyNV12Kernel, CopiesWordsOfPaddedRows) {
    const auto device = SoftwareDevice::Register({.vendor = DeviceVendor::NVIDIA});
    constexpr int kPitch = 40, kWords = 7, kRows = 9;
    // Target rows are packed, 28 bytes against the source's 40, and eight guard bytes follow the
    // last.
    std::vector<uint8_t> source(kPitch * kRows), target(kWords * 4 * kRows + 8, 0xEE);
    std::iota(source.begin(), source.end(), uint8_t(0));
    const auto kernel = LoadKernel(device, "PixelFormatConvert_NV12", "CopyNV12_Kernel");
    const auto arguments = device->GetCommandQueue().MakeArguments(kernel, 12);
    const auto push = [&](int32_t value) { arguments->Push(&value, 4, 4); };
    arguments->PushBuffer(source.data());
    push(kPitch / 4);
    push(6);
    arguments->PushBuffer(target.data());
    push(kWords);
    push(kRows);
    push(0);
    ASSERT_EQ(device->GetCommandQueue().Enqueue(kernel, arguments,
                                                MakeLaunchGrid(*device, kWords, kRows)),
              0);
    // Byte 30 of the target is byte 2 of row 1, so it comes from source byte 40 + 2 = 42.
    for (int i = 0; i < int(target.size()); ++i)
        ASSERT_EQ(target[size_t(i)],
                  i < kWords * 4 * kRows ? source[size_t(i / 28 * kPitch + i % 28)] : 0xEE);
    device->Unregister();
}

} // namespace
