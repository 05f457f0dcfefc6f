// What a level of H.264 (table A-1) or HEVC (tables A.8 and A.9) allows.
#pragma once

#include "FFmpegBridge/Export.h"
#include "FFmpegBridge/VideoSettings.h"

#include <cstdint>
#include <optional>

namespace FFmpegBridge {

struct LevelLimits {
    int64_t pictureSamples; // luma samples of a picture: whole macroblocks in H.264
    int64_t samplesPerSecond;
    int64_t longestSide;
    int64_t bitRate;    // bits per second
    int64_t bufferSize; // bits
};

// The level is given times ten. Nothing comes back for a level that the format doesn't have, or not
// in this tier.
FFMPEG_BRIDGE_API std::optional<LevelLimits> FindLevelLimits(VideoCodec codec, int32_t level,
                                                             VideoProfile profile, bool highTier);

} // namespace FFmpegBridge
