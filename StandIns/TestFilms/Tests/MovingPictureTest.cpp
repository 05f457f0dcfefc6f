/*
 * Checks that drawn pictures are fit for tests: that showing them wrongly changes the samples
 * clearly, and that their number can still be read after a change of layout and size.
 */
#include "TestFilms/MovingPicture.h"

#include <FFmpegBridge/Planes.h>

#include <gtest/gtest.h>

#include <functional>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

// What a wrong decoder, layout or address would show must not look like the picture itself.
TEST(MovingPictureTest, HasNoSymmetry) {
    // In a square picture with 4:4:4, all three planes can be mirrored, turned and transposed with
    // the same coordinates.
    const FilmSettings film{PlanarYCbCr(ChromaSampling::Full444, 8), 128, 128};
    const Picture picture = DrawMovingPicture(film, 21), next = DrawMovingPicture(film, 22);
    const auto at = [&](const Picture& from, int plane, int x, int y) {
        return int(from.view.planes[size_t(plane)][from.view.rowSteps[size_t(plane)] * y + x]);
    };
    const std::function<int(int, int, int)> others[] = {
        [&](int plane, int x, int y) { return at(picture, plane, 127 - x, y); },
        [&](int plane, int x, int y) { return at(picture, plane, x, 127 - y); },
        [&](int plane, int x, int y) { return at(picture, plane, 127 - x, 127 - y); },
        [&](int plane, int x, int y) { return at(picture, plane, y, x); },
        [&](int plane, int x, int y) { return at(picture, plane ? 3 - plane : 0, x, y); },
        [&](int plane, int x, int y) { return at(next, plane, x, y); },
        [&](int plane, int x, int y) { return at(picture, plane, (x + 1) % 128, y); },
        [&](int plane, int x, int y) { return at(picture, plane, x, (y + 1) % 128); },
    };
    for (size_t other = 0; other < std::size(others); ++other) {
        int64_t difference = 0;
        for (int plane = 0; plane < 3; ++plane)
            for (int y = 0; y < 128; ++y)
                for (int x = 0; x < 128; ++x)
                    difference += std::abs(at(picture, plane, x, y) - others[other](plane, x, y));
        // The mean difference over all planes has to exceed half a step of 8 bits. Swapped chroma
        // planes leave luma equal, so there the chroma alone has to differ by more than 0.75.
        EXPECT_GT(double(difference) / (3 * 128 * 128), 0.5) << other;
    }
}

TEST(MovingPictureTest, NumbersSurviveOtherLayoutsAndSizes) {
    // 43690 is 0xAAAA, so black and white digits alternate and a digit read from its neighbour's
    // place would be wrong. At half the size digits shrink from 40 to 20 columns and the strip
    // from 20 to 10 rows.
    const Picture picture = DrawMovingPicture({kP010, 640, 360}, 43690);
    for (const PictureFormat& format : {kI420, kUYVY, kV210, kP216}) {
        std::vector<uint8_t> memory(PictureBytes(format, 320, 180));
        const PictureTarget target = LayOutPicture(format, 320, 180, memory.data());
        ASSERT_TRUE(CopyPlanes(picture.view, target));
        EXPECT_EQ(ReadPictureNumber(target), 43690);
    }
    EXPECT_EQ(ReadPictureNumber({}), -1);
}

} // namespace
