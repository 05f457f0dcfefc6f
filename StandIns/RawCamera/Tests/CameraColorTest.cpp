/*
 * Checks the colour conversions against OpenColorIO by way of CameraWitness, the curves against
 * their own inverses and a few known values, and whole conversions there and back. The comparison
 * with OpenColorIO is made in linear BT.709, so it covers curve and gamut together.
 */
#include "RawCamera/CameraColor.h"

#include "CameraWitness.h"

#include <gtest/gtest.h>

using namespace RawCamera;

namespace {

struct Camera {
    ColorSpace colors;
    const char* witness;
};

constexpr Camera kCameras[] = {
    {kArriLogC, "ARRI_ALEXA-LOGC-EI800-AWG_to_ACES2065-1"},
    {kCanonLog2, "CANON_CLOG2-CGAMUT_to_ACES2065-1"},
    {kCanonLog3, "CANON_CLOG3-CGAMUT_to_ACES2065-1"},
    {kSonySLog3, "SONY_SLOG3-SGAMUT3_to_ACES2065-1"},
    {{Gamut::SonySGamut3Cine, Curve::SonySLog3}, "SONY_SLOG3-SGAMUT3.CINE_to_ACES2065-1"},
    {{Gamut::VGamut, Curve::VLog}, "PANASONIC_VLOG-VGAMUT_to_ACES2065-1"},
};

} // namespace

TEST(CameraColor, EqualsThePublishedColors) {
    for (const Camera& camera : kCameras) {
        const CameraWitness witness(camera.witness);
        const ColorConversion conversion(camera.colors, kLinearRec709);
        for (int i = 0; i <= 1000; ++i) {
            // Steps of 7 and 31 pull the channels apart, so that the gamut matters too: i = 200
            // gives 0.2, 0.399 and 0.194.
            const std::array<float, 3> code{float(i) / 1000, float(i * 7 % 1001) / 1000,
                                            float(i * 31 % 1001) / 1000};
            const std::array<float, 3> expected = witness.LinearRec709(code);
            std::array<float, 3> got = code;
            conversion.Convert(got.data(), 1);
            // The tolerance follows the largest channel, because a gamut matrix carries its error
            // into the smaller ones. The floor of 0.01 keeps it from shrinking to nothing near
            // black.
            const float light = std::max(
                {std::abs(expected[0]), std::abs(expected[1]), std::abs(expected[2]), 0.01f});
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(got[channel], expected[channel], 1e-3f * light)
                    << camera.witness << ", code " << i;
        }
    }
}

TEST(CameraColor, CurvesGoBothWays) {
    for (const Curve curve :
         {Curve::Linear, Curve::Rec709, Curve::ArriLogC, Curve::CanonLog2, Curve::CanonLog3,
          Curve::SonySLog3, Curve::PQ, Curve::HLG, Curve::VLog, Curve::DLog, Curve::NLog})
        for (int i = 0; i <= 1000; ++i)
            ASSERT_NEAR(FromLinear(curve, ToLinear(curve, i / 1000.)), i / 1000., 1e-6)
                << int(curve);
    // A wrong curve with a matching inverse would pass the loop above; these fixed values would
    // catch it.
    EXPECT_NEAR(FromLinear(Curve::PQ, 1), 0.508078, 1e-5); // 100 cd/m² in ST 2084
    EXPECT_NEAR(FromLinear(Curve::Rec709, 0.18), 0.409, 1e-3);
    EXPECT_NEAR(FromLinear(Curve::HLG, 1), 0.75, 1e-6);
    EXPECT_NEAR(FromLinear(Curve::HLG, 0.18), 0.378, 1e-3);
    EXPECT_NEAR(FromLinear(Curve::DLog, 0.18), 0.399, 1e-3);
    EXPECT_NEAR(FromLinear(Curve::NLog, 0.18), 0.364, 1e-3);
}

// The tables of a conversion against the formulas, and there and back.
TEST(CameraColor, ConversionsGoBothWays) {
    for (const ColorSpace& camera :
         {kArriLogC, kCanonLog2, kCanonLog3, kSonySLog3, ColorSpace{Gamut::Rec2020, Curve::PQ},
          ColorSpace{Gamut::DisplayP3, Curve::Rec709}}) {
        const ColorConversion there(kRec709, camera), back(camera, kRec709);
        for (int i = 0; i <= 255; ++i) {
            const float grey = float(i) / 255;
            // The first pixel is grey and stays grey in the other gamut, so the curves alone give
            // its expected value. The second is coloured and is checked only after the way back,
            // where the matrices must cancel out.
            std::array<float, 6> rgb{grey, grey, grey, grey, float(i * 7 % 256) / 255, 0.5f};
            const std::array<float, 6> before = rgb;
            there.Convert(rgb.data(), 2);
            const double expected = FromLinear(camera.curve, ToLinear(Curve::Rec709, grey));
            // One channel of the grey pixel is enough here; the loop below looks at all six
            // values.
            ASSERT_NEAR(rgb[1], expected, 1e-4) << int(camera.curve) << ", " << i;
            back.Convert(rgb.data(), 2);
            for (int value = 0; value < 6; ++value)
                ASSERT_NEAR(rgb[value], before[value], 1e-3) << int(camera.curve) << ", " << i;
        }
    }
}
