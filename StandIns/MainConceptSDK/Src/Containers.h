// Which of libavformat's containers a file becomes.
#pragma once

#include "MainConceptSDK/SettingsRecords.h"

#include <FFmpegBridge/MediaFile.h>

#include <optional>

namespace MainConceptSDK {

// Empty when there is no such container, or when it can't hold one of these tracks.
std::optional<FFmpegBridge::MediaFileSettings>
FindContainer(const mp4mux_settings& settings, std::span<const FFmpegBridge::MediaTrack> tracks);

} // namespace MainConceptSDK
