#pragma once

#include "Framework/PixelRows.h"

#include <Dravik/ProResRawUtils.h>

#include <cstdint>

namespace Wendrix::ProResRaw {

// Writes a developed picture into the host's rows, which hold floats: as it is, or with Rec. 709's
// curve when it is linear light and they aren't. False when something is missing.
bool WriteDeveloped(IMFSample& developed, bool needsCurve, int32_t width, int32_t height,
                    const Framework::PixelRows& rows);

// What the host develops on its GPU.
struct SensorPicture {
    quonmediatypes::PixelFormat format; // that it has asked for
    COM::Ref<IMFSample> sample;
    uint32_t width = 0;
    uint32_t height = 0;
    bool isReducedSize = false;
    ProResRawShared::ProResRawSourceSettingsData settings;
};
// A frame in format '@PRB', whose object is a Dravik::ProResRawBayeredHeader. The caller's; null on
// failure.
KPixHand NewBayeredFrame(const SensorPicture& picture);

} // namespace Wendrix::ProResRaw
