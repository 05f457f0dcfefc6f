// What the encoder library's records say, in the terms of the encoder behind it.
#pragma once

#include "NvidiaVideoSDK/nvEncodeAPI.h"

#include <FFmpegBridge/VideoSettings.h>

#include <optional>

namespace NvidiaVideoSDK {

std::optional<FFmpegBridge::VideoCodec> FindCodec(const NV_ENC_GUID& codec);

// Empty for a preset that doesn't exist.
std::optional<NV_ENC_CONFIG> MakePreset(const NV_ENC_GUID& preset);

// Empty for what the card doesn't do. `parameters.encodeConfig` isn't null. H.264 has 8 bits here:
// its records don't tell.
std::optional<FFmpegBridge::VideoSettings>
ToVideoSettings(const NV_ENC_INITIALIZE_PARAMS& parameters, const NV_ENC_VERSIONS& versions);

} // namespace NvidiaVideoSDK
