#include "Wendrix/CanonRaw.h"

#include <CanonRawSDK/Camera.h>

#include <gtest/gtest.h>

#include <cstring>

using namespace Wendrix;
using namespace CanonRawSettings;
using quonmediatypes::PixelFormat;

namespace {

bool Read(const CanonRawSDK::Clip& clip, Prefs& settings) {
    return GetCanonAsShotSettings(clip.header1.data(), clip.header1.size(), clip.header2.data(),
                                  clip.header2.size(), clip.frameHeader.data(),
                                  clip.frameHeader.size(), settings);
}

Prefs AsShot(const CanonRawSDK::CameraSettings& camera) {
    Prefs settings;
    EXPECT_TRUE(Read(CanonRawSDK::DescribeClip(1920, 1080, camera), settings));
    return settings;
}

krSEIColorCodesRec CodesOf(uint32_t colorSpace, uint32_t gamma,
                           const PixelFormat& format = quonmediatypes::kPixelFormat_bgrx) {
    const Prefs settings{.colorSpace = ColorSpace(colorSpace), .gamma = Gamma(gamma)};
    return GetSEIColorCodesFromOpaqueData(&settings, format);
}

} // namespace

TEST(CanonRawMetadata, HowTheCameraWasSet) {
    const Prefs settings = AsShot({.colorTemperature = 3200, .info60007 = 800});
    EXPECT_EQ(settings.asShotColorTemperature, 3200u);
    EXPECT_EQ(settings.asShotInfo60007, 800);
    EXPECT_EQ(settings.colorTemperature, Prefs().colorTemperature) << "the host's own";
    EXPECT_EQ(AsShot({.colorTemperature = 65535}).asShotColorTemperature, 5600u);

    for (const auto& [code, value] : {std::pair<uint8_t, float>{107, 0},
                                      {108, -10},
                                      {127, -0.5},
                                      {128, 0},
                                      {148, 10},
                                      {149, 0},
                                      {0, 0}})
        EXPECT_EQ(AsShot({.adjustment = code}).asShotAdjustment, value) << int(code);
    constexpr int kGammas[] = {5, 5, 3, 3, 3, 3, 3, 2, 3, 6, 5};
    for (uint8_t code = 0; code < std::size(kGammas); ++code)
        EXPECT_EQ(int(AsShot({.gamma = code}).asShotGamma), kGammas[code]) << int(code);
    constexpr int kColorSpaces[] = {4, 2, 3, 1, 1};
    for (uint8_t code = 0; code < std::size(kColorSpaces); ++code)
        EXPECT_EQ(int(AsShot({.colorSpace = code}).asShotColorSpace), kColorSpaces[code])
            << int(code);
    EXPECT_EQ(int(AsShot({.colorSpace = 200}).asShotColorSpace), 1);
}

TEST(CanonRawMetadata, NothingWithoutAClip) {
    Prefs settings;
    std::memset(static_cast<void*>(&settings), 0x5A, sizeof(settings));
    const Prefs before = settings;
    EXPECT_FALSE(Read({}, settings));
    EXPECT_FALSE(Read(CanonRawSDK::DescribeClip(1920, 1080, {.colorTemperature = 0}), settings));
    CanonRawSDK::Clip clip = CanonRawSDK::DescribeClip(1920, 1080);
    clip.frameHeader.resize(170);
    EXPECT_FALSE(Read(clip, settings));
    clip = CanonRawSDK::DescribeClip(1920, 1080);
    clip.header1[0] ^= 1;
    EXPECT_FALSE(Read(clip, settings));
    EXPECT_EQ(std::memcmp(&settings, &before, sizeof(settings)), 0);
}

TEST(CanonRawMetadata, BoxOfAnMP4File) {
    EXPECT_EQ(std::memcmp(GetCanonMetadataBoxUuid(),
                          "\x85\xC0\xB6\x87\x82\x0F\x11\xE0\x81\x11\xF4\xCE\x46\x2B\x6A\x48", 16),
              0);
}

TEST(CanonRawMetadata, ColorCodesOfStreams) {
    using quonmediatypes::kPixelFormat_Bgrx;
    using quonmediatypes::kPixelFormat_v210;
    EXPECT_EQ(CodesOf(4, 2), (krSEIColorCodesRec{1, 1, 0, 8, 1, 1, 1}));
    EXPECT_EQ(CodesOf(1, 5, kPixelFormat_Bgrx), (krSEIColorCodesRec{1030, 1020, 0, 16, 1, 1, 1}));
    EXPECT_EQ(CodesOf(2, 6, kPixelFormat_v210), (krSEIColorCodesRec{9, 1021, 0, 10, 0, 0, 1}));
    EXPECT_EQ(CodesOf(2, 3), (krSEIColorCodesRec{1, 1, 0, 8, 1, 1, 1}));
    EXPECT_EQ(CodesOf(2, 4), (krSEIColorCodesRec{1, 1, 0, 8, 1, 1, 1}));
    EXPECT_EQ(CodesOf(3, 0x20001), (krSEIColorCodesRec{11, 16, 0, 8, 1, 1, 1}));
    EXPECT_EQ(CodesOf(3, 0x20002), (krSEIColorCodesRec{11, 16, 0, 8, 1, 1, 0}));
    EXPECT_EQ(CodesOf(0, 1, {}), (krSEIColorCodesRec{2, 2, 0, 0, 1, 1, 1}));
    EXPECT_EQ(GetSEIColorCodesFromOpaqueData(nullptr, kPixelFormat_Bgrx),
              (krSEIColorCodesRec{2, 2, 0, 16, 1, 1, 1}));
}
