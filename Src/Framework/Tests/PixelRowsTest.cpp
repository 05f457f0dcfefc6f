#include "Framework/PixelRows.h"

#include <Samples/Picture.h>

#include <gtest/gtest.h>

using namespace Wendrix::Framework;
using namespace quonmediatypes;

TEST(PixelRows, PictureHasToFitTheBuffer) {
    const Samples::Picture buffer(kPixelFormat_vuya, 48, 16);
    struct {
        PixelFormat format;
        int width, height;
        bool fits;
    } const cases[] = {
        {kPixelFormat_vuya, 48, 16, true},
        {kPixelFormat_vux7, 40, 10, true}, // the same samples in memory
        {kPixelFormat_vuya, 49, 16, false},
        {kPixelFormat_vuya, 48, 17, false},
        {kPixelFormat_vuya, 0, 16, false},
        {kPixelFormat_bgra, 48, 16, false}, // would be false colours
        {kPixelFormat_sv22, 48, 16, false}, // its chroma would lie behind the buffer
        {kPixelFormat_GPU32f, 48, 16, false},
        {PixelFormat(), 48, 16, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FindPixelRows(buffer.Handle(), c.format, c.width, c.height).has_value(), c.fits)
            << c.format << ' ' << c.width << " x " << c.height;
    EXPECT_FALSE(FindPixelRows(nullptr, kPixelFormat_vuya, 48, 16));
}

TEST(PixelRows, SourcesHaveToHoldThePicture) {
    const int pixels = 0;
    struct {
        size_t bytes;
        int rowBytes, width, height;
        bool holds;
    } const cases[] = {
        {4 * 6, 8, 2, 3, true},          {4 * 6, -8, 2, 3, true}, {8 + 8 + 4, 8, 1, 3, true},
        {8 + 8 + 7, 8, 2, 3, false},     {4 * 6, 7, 2, 3, false}, {4 * 6, 0, 2, 3, false},
        {4 * 6, INT32_MIN, 2, 3, false}, {4 * 6, 8, 0, 3, false}, {4 * 6, 8, 2, -3, false},
        {4 * 6, 8, INT32_MAX, 3, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(HoldsPicture(&pixels, c.bytes, c.rowBytes, kPixelFormat_bgra, c.width, c.height),
                  c.holds)
            << &c - cases;
    EXPECT_FALSE(HoldsPicture(nullptr, 24, 8, kPixelFormat_bgra, 2, 3));
}
