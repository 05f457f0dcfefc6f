#include "Wendrix/RawSDMUtility.h"

#include <gtest/gtest.h>

#include <climits>

using namespace Wendrix::RawSDMUtility;
using Wendrix::SonyRaw::GammaCurve;

TEST(RawSDMUtility, NamesOfCodes) {
    EXPECT_EQ(FromCanonRawColorSpaceToString(1, 5), "CinemaGamut/Canon Log2");
    EXPECT_EQ(FromCanonRawColorSpaceToString(3, 6), "DCI-P3/Canon Log3");
    EXPECT_EQ(FromCanonRawColorSpaceToString(4, 0x20002), "Rec.709/BT.2100 PQ");
    EXPECT_EQ(FromProResRawColorSpaceToString(2), "Rec. 2100 HLG");
    EXPECT_EQ(FromProResRawColorSpaceToString(8), "S-Gamut3.Cine/S-Log3");
    EXPECT_EQ(FromREDRawColorSpaceToString(15, 18), "REDWideGamut/Log3G10");
    EXPECT_EQ(FromREDRawColorSpaceToString(5, 4), "Zavel 1998/PDlog 685");
    EXPECT_EQ(FromREDRawColorSpaceToString(0, 0), "CameraRGB/Linear");
    EXPECT_EQ(FromSonyRawColorSpaceToString(GammaCurve::Rec709), "Rec. 709");
    EXPECT_EQ(FromSonyRawColorSpaceToString(GammaCurve::SGamut3SLog3), "S-Gamut3/S-Log3");
}

TEST(RawSDMUtility, NothingForUnknownCodes) {
    for (const int32_t code : {INT_MIN, -1, 5, 100, INT_MAX})
        EXPECT_EQ(FromCanonRawColorSpaceToString(code, 5), "") << code;
    EXPECT_EQ(FromCanonRawColorSpaceToString(1, 1), "");
    EXPECT_EQ(FromProResRawColorSpaceToString(0), "");
    EXPECT_EQ(FromProResRawColorSpaceToString(9), "");
    for (const int32_t code : {7, 10, 14, 18})
        EXPECT_EQ(FromREDRawColorSpaceToString(code, 0), "") << code;
    for (const int32_t code : {13, 17, 19})
        EXPECT_EQ(FromREDRawColorSpaceToString(0, code), "") << code;
    for (const int32_t code : {-1, 4})
        EXPECT_EQ(FromSonyRawColorSpaceToString(GammaCurve(code)), "") << code;
}
