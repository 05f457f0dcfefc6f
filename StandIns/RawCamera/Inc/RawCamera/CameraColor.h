// Cameras' colours, as their makers publish them: what primaries the numbers mean, and what curve
// they went through.
#pragma once

#include "RawCamera/Mosaic.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace RawCamera {

enum class Gamut : uint8_t {
    Rec709,
    Rec2020,
    DisplayP3, // DCI-P3's primaries, white as in the others
    AlexaWideGamut,
    CanonCinemaGamut,
    SonySGamut3,
    SonySGamut3Cine,
    VGamut,
    DGamut,
};

// Linear light: 1 is a white surface in the scene. Logarithmic curves go far beyond.
enum class Curve : uint8_t {
    Linear,
    Rec709,   // BT.709's camera curve
    ArriLogC, // at exposure index 800
    CanonLog2,
    CanonLog3,
    SonySLog3,
    PQ,  // ST 2084, 1 is 100 cd/m²
    HLG, // BT.2100's camera curve, with 1 at 75 % signal
    VLog,
    DLog,
    NLog,
};

struct ColorSpace {
    Gamut gamut = Gamut::Rec709;
    Curve curve = Curve::Rec709;

    bool operator==(const ColorSpace&) const = default;
};

inline constexpr ColorSpace kRec709{Gamut::Rec709, Curve::Rec709};
inline constexpr ColorSpace kLinearRec709{Gamut::Rec709, Curve::Linear};
inline constexpr ColorSpace kArriLogC{Gamut::AlexaWideGamut, Curve::ArriLogC};
inline constexpr ColorSpace kCanonLog2{Gamut::CanonCinemaGamut, Curve::CanonLog2};
inline constexpr ColorSpace kCanonLog3{Gamut::CanonCinemaGamut, Curve::CanonLog3};
inline constexpr ColorSpace kSonySLog3{Gamut::SonySGamut3, Curve::SonySLog3};

RAWCAMERA_API double ToLinear(Curve curve, double code);
RAWCAMERA_API double FromLinear(Curve curve, double light);

using Matrix = std::array<double, 9>; // row after row, times the column R G B

// For linear light. White stays white.
RAWCAMERA_API Matrix GamutMatrix(Gamut from, Gamut to);

// Costs some milliseconds to make: keep it. Any number of threads may use one.
class RAWCAMERA_API ColorConversion {
public:
    ColorConversion(const ColorSpace& from, const ColorSpace& to);

    // `rgb` holds R G B for each pixel. Codes are limited to 0 to 1 on the way in, unless they are
    // linear light; nothing is on the way out.
    void Convert(float* rgb, size_t pixelCount) const;

    struct Step { // of a table: on to the next value
        float value, slope;
    };

private:
    std::vector<Step> mLightOfCodes; // empty for linear light, as the next
    std::vector<Step> mCodesOfLight;
    std::array<float, 9> mMatrix;
};

} // namespace RawCamera
