#include "Framework/PixelFormats.h"

#include <gtest/gtest.h>

using namespace Wendrix;

TEST(PixelFormats, BytesPerPixel) {
    using namespace quonmediatypes;
    struct {
        PixelFormat format;
        uint32_t bytes;
    } const cases[] = {{kPixelFormat_bgra, 4}, {kPixelFormat_Bgra, 8}, {kPixelFormat_BGra, 16},
                       {kPixelFormat_RGB1, 4}, {kPixelFormat_uyv7, 2}, {kPixelFormat_v211, 0},
                       {kPixelFormat_Y210, 4}, {kPixelFormat_UYv7, 8}, {kPixelFormat_sv22, 2},
                       {kPixelFormat_vuyx, 4}, {kPixelFormat_y416, 8}, {PixelFormat(), 0}};
    for (const auto& c : cases)
        EXPECT_EQ(Wendrix::GetBytesPerPixel(c.format), c.bytes) << c.format;
}

TEST(PixelFormats, BitDepth) {
    using namespace quonmediatypes;
    struct {
        PixelFormat format;
        int bits;
    } const cases[] = {{kPixelFormat_bgra, 8},  {kPixelFormat_v211, 10}, {kPixelFormat_y416, 16},
                       {kPixelFormat_BgrA, 16}, {kPixelFormat_vUYa, 32}, {PixelFormat(), 0}};
    for (const auto& c : cases)
        EXPECT_EQ(GetPixelFormatBitDepth(c.format), c.bits) << c.format;
}
