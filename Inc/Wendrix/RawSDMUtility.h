// The names that a host shows for the colour spaces and curves of RAW clips. Empty for codes
// without one.
#pragma once

#include "Wendrix/Export.h"

#include <cstdint>
#include <string>

namespace Wendrix {

namespace SonyRaw {

enum class GammaCurve : int32_t {
    Rec709 = 0,
    SGamutSLog2 = 1,
    SGamut3SLog3 = 2,
    SGamut3CineSLog3 = 3,
};

} // namespace SonyRaw

namespace RawSDMUtility {

// "DCI-P3/Canon Log3"; the codes are those of CanonRawSettings::Prefs.
WENDRIX_API std::string FromCanonRawColorSpaceToString(int32_t colorSpace, int32_t gamma);
WENDRIX_API std::string FromProResRawColorSpaceToString(int32_t colorSpace);
WENDRIX_API std::string FromREDRawColorSpaceToString(int32_t colorSpace, int32_t gamma);
WENDRIX_API std::string FromSonyRawColorSpaceToString(SonyRaw::GammaCurve gamma);

} // namespace RawSDMUtility
} // namespace Wendrix
