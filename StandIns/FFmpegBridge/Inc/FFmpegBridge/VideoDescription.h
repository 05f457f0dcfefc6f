// What players want to know of a stream before they decode it.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

#include <optional>
#include <span>
#include <vector>

namespace FFmpegBridge {

struct VideoDescription {
    std::vector<uint8_t> parameterSets; // with start codes
    Ratio pixelAspect{1, 1};
    ColorCodes colors;
    FieldOrder fieldOrder = FieldOrder::Progressive;
    // For containers that have a place of their own for them; DescribeVideo leaves them empty.
    std::optional<MasteringDisplay> masteringDisplay{};
    std::optional<ContentLight> contentLight{};
};

// Reads the headers alone. `keyPicture` has start codes, and its parameter sets before it; empty
// without these, and when they are damaged.
FFMPEG_BRIDGE_API std::optional<VideoDescription>
DescribeVideo(VideoCodec codec, std::span<const uint8_t> keyPicture);

// The same picture without delimiter and parameter sets, where these are the known ones.
FFMPEG_BRIDGE_API std::span<const uint8_t> SkipKnownSets(VideoCodec codec,
                                                         std::span<const uint8_t> picture,
                                                         std::span<const uint8_t> knownSets);

} // namespace FFmpegBridge
