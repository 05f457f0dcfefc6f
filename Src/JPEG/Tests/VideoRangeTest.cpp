#include "JPEG/VideoRange.h"

#include <gtest/gtest.h>

#include <vector>

using Wendrix::JPEG::ScaleToVideoRange;

TEST(VideoRange, EveryValueOfEveryByte) {
    std::vector<uint8_t> pixels(4 * 256 + 4, 0xCD); // one pixel more than is asked for
    for (int i = 0; i < 256; ++i)
        for (int byte = 0; byte < 4; ++byte)
            pixels[size_t(4 * i + byte)] = uint8_t(i + 50 * byte);
    const std::vector<uint8_t> before = pixels;

    // In two parts, neither a multiple of what a vector holds.
    ScaleToVideoRange(pixels.data(), 7);
    ScaleToVideoRange(pixels.data() + 4 * 7, 249);
    for (size_t i = 0; i < pixels.size(); ++i) {
        int expected = before[i];
        if (i < 4 * 256 && i % 4 < 3)
            expected = int(before[i] * (i % 4 < 2 ? 224 : 219) / 255.0 + 16 + 0.5);
        ASSERT_EQ(pixels[i], expected) << "byte " << i % 4 << ", value " << int(before[i]);
    }
}
