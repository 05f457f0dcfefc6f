#pragma once

#include "Wendrix/H26xCodec.h"

#include <Fennick/HEVCModuleLoader.h>
#include <MainConceptSDK/SettingsRecords.h>

#include <memory>

namespace Wendrix::H26x {

// The software encoder's settings for an export with such frames. Throws boost::bad_rational for a
// pixel aspect ratio that is none.
std::unique_ptr<hevc_v_settings> MakeHEVCSettings(const Fennick::HEVCModuleLoader& module,
                                                  const H26xSettings& settings,
                                                  const quonmediatypes::PixelFormat& frames);

// Bits in the decoder's buffer: the limit of ITU-T H.265 for the level, given times ten. 0 for
// levels that the tier doesn't have.
int64_t HEVCBufferSize(int32_t level, int32_t tier);

} // namespace Wendrix::H26x
