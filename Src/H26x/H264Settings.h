#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/SettingsRecords.h>

namespace Wendrix::H26x {

inline constexpr int32_t kAutomaticLevel = 100; // whatever the stream needs

// The software encoder's settings for an export with such frames. Throws boost::bad_rational for a
// pixel aspect ratio that is none.
h264_v_settings MakeH264Settings(const H26xSettings& settings,
                                 const quonmediatypes::PixelFormat& frames);

// Lets the encoder adjust them; whether that changes the rate or the size of the frames. An odd
// column may go, and rows that fill no group.
bool CheckChangesFrames(const H26xSettings& settings, int32_t rowGroup, h264_v_settings& encoder);

} // namespace Wendrix::H26x
