// The records that callers fill, as settings of the encoders behind them.
#pragma once

#include "MainConceptSDK/SettingsRecords.h"

#include <FFmpegBridge/VideoSettings.h>

namespace MainConceptSDK {

// What a stream can't have is rounded down: odd sizes, and in fields heights that aren't multiples
// of 4. A level that is too low for picture and rates gives way to the one that they need.
// FindFault says whether the rest is sound.
FFmpegBridge::VideoSettings ReadSettings(const h264_v_settings& record);
FFmpegBridge::VideoSettings ReadSettings(const hevc_v_settings& record);

struct DisplaySettings {
    std::optional<FFmpegBridge::MasteringDisplay> mastering;
    std::optional<FFmpegBridge::ContentLight> light;
};
DisplaySettings ReadDisplay(const mc_color_description& color);

} // namespace MainConceptSDK
