#include "SonyRAW/BitStreamTypes.h"

#include <SonyRawSDK/Camera.h>

#include <gtest/gtest.h>

using namespace Wendrix::SonyRaw;

// The SDK has its own table.
TEST(BitStreamTypes, BelongToTheSizesThatTheSDKDecodes) {
    constexpr uint32_t kTypes = 700; // more than there are
    int count = 0;
    for (uint32_t type = 0; type < kTypes; ++type) {
        const auto [width, height] = SonyRawSDK::SizeOfType(type);
        for (const uint32_t camera : {6, 7, 8})
            if (const auto found = FindBitStreamType(camera, uint32_t(width), uint32_t(height))) {
                const auto size = SonyRawSDK::SizeOfType(*found);
                EXPECT_EQ(size.width, width) << *found;
                EXPECT_EQ(size.height, height) << *found;
                count += *found == type;
            }
        if (const int32_t native = NativeWidthOf(type)) {
            EXPECT_EQ(native, width) << type;
        }
    }
    EXPECT_EQ(count, 10 + 11 + 11);
    EXPECT_FALSE(FindBitStreamType(7, 6000, 4000));
    EXPECT_FALSE(FindBitStreamType(5, 4096, 2160));
}

TEST(BitStreamTypes, HaveFamilies) {
    for (const auto& [type, width] : {std::pair{0u, 0},
                                      {17u, 0},
                                      {64u, 4096},
                                      {65u, 2048},
                                      {80u, 4096},
                                      {81u, 2048},
                                      {96u, 3840},
                                      {97u, 3840},
                                      {111u, 0},
                                      {112u, 4096},
                                      {628u, 4096}})
        EXPECT_EQ(FamilyWidthOf(type), width) << type;
}
