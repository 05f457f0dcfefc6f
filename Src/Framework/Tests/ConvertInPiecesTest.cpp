#include "Framework/ConvertInPieces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <new>
#include <vector>

using Wendrix::Framework::ConvertInPieces;

TEST(ConvertInPieces, TakesEachRowOnce) {
    for (const size_t rowBytes : {0, 1, 7680, 1000000})
        for (const int height : {0, 1, 17, 18, 1080}) {
            std::vector<int> conversions(size_t(height), 0);
            EXPECT_TRUE(ConvertInPieces(rowBytes, height, [&](int first, int rows) {
                for (int y = first; y < first + rows; ++y)
                    ++conversions.at(size_t(y));
                return true;
            }));
            EXPECT_EQ(std::ranges::count(conversions, 1), height) << rowBytes;
        }
}

TEST(ConvertInPieces, TellsOfASinglePieceThatFails) {
    constexpr int kHeight = 1080;
    for (const int failing : {0, 500, kHeight - 1}) {
        const auto isIn = [&](int first, int rows) {
            return first <= failing && failing < first + rows;
        };
        EXPECT_FALSE(ConvertInPieces(7680, kHeight,
                                     [&](int first, int rows) { return !isIn(first, rows); }));
        EXPECT_FALSE(ConvertInPieces(7680, kHeight, [&](int first, int rows) {
            if (isIn(first, rows))
                throw std::bad_alloc();
            return true;
        }));
    }
}
