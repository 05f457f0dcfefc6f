#include "Framework/FramePlanes.h"

#include <Samples/Picture.h>

#include <gtest/gtest.h>

#include <sstream>

using namespace Wendrix::Framework;
using namespace quonmediatypes;

// Rows are padded to groups of pixels, so that the planes don't follow from the sizes alone.
TEST(FramePlanes, LieWhereTheFormatHasThem) {
    constexpr int kWidth = 130, kHeight = 5;
    struct {
        PixelFormat format;
        ptrdiff_t starts[3]; // -1: no such plane
        int32_t rowBytes[3];
    } const cases[] = {
        {kPixelFormat_bgra, {0, -1, -1}, {4 * kWidth, 0, 0}},
        {kPixelFormat_nv12, {0, 5 * 256, -1}, {256, 256, 0}},
        {kPixelFormat_p010, {0, 5 * 384, -1}, {384, 384, 0}},
        {kPixelFormat_Yvi7, {0, 5 * 256 + 3 * 128, 5 * 256}, {256, 128, 128}}, // V before U
    };
    for (const auto& c : cases) {
        std::ostringstream name;
        name << c.format;
        SCOPED_TRACE(name.str());
        const Samples::Picture frame(c.format, kWidth, kHeight);
        auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(frame.Handle()));
        // A smaller picture begins where the whole one does.
        for (const auto& [width, height] : {std::pair(kWidth, kHeight), std::pair(16, 1)}) {
            const auto found = FindFramePlanes(frame.Handle(), width, height);
            ASSERT_TRUE(found);
            for (size_t plane = 0; plane < 3; ++plane) {
                EXPECT_EQ(found->planes[plane],
                          c.starts[plane] < 0 ? nullptr : first + c.starts[plane]);
                EXPECT_EQ(found->rowBytes[plane], c.rowBytes[plane]);
            }
        }
        for (const auto& [width, height] :
             {std::pair(kWidth + 1, kHeight), std::pair(kWidth, kHeight + 1), std::pair(0, 1),
              std::pair(1, 0), std::pair(-1, 1)})
            EXPECT_FALSE(FindFramePlanes(frame.Handle(), width, height))
                << width << " x " << height;
    }
    EXPECT_FALSE(FindFramePlanes(nullptr, 1, 1));
}
