/*
 * Compares FindStartCode with a plain std::search for 0 0 1 in short random buffers, from each
 * offset up to the end.
 */
#include "HEVCHeaders/StartCode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

using namespace Wendrix::MfxHwH265Encode;

TEST(StartCode, IsTheNextInAnyBytes) {
    constexpr std::array<uint8_t, 3> kCode{0, 0, 1};
    std::mt19937 random(1);
    size_t found = 0;
    for (int round = 0; round < 2000; ++round) {
        std::vector<uint8_t> bytes(random() % 24); // without room to spare, for the sanitizer
        // Just three byte values, so that codes turn up often enough for the count at the end.
        for (uint8_t& byte : bytes)
            byte = uint8_t(random() % 3);
        for (size_t from = 0; from <= bytes.size(); ++from) {
            const auto code = std::search(bytes.begin() + ptrdiff_t(from), bytes.end(),
                                          kCode.begin(), kCode.end());
            ASSERT_EQ(FindStartCode(bytes, from), size_t(code - bytes.begin()))
                << testing::PrintToString(bytes) << " from " << from;
            found += code != bytes.end();
        }
        // Without a code, or with an offset past the end, the result is the buffer's size.
        EXPECT_EQ(FindStartCode(bytes, bytes.size() + 3), bytes.size());
    }
    EXPECT_GT(found, 1000u);
    EXPECT_EQ(FindStartCode({}), 0u);
}
