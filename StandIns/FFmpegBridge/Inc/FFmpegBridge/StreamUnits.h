// Cuts H.264 and HEVC with start codes into its units, for those who get several pictures at once.
#pragma once

#include "FFmpegBridge/Export.h"
#include "FFmpegBridge/VideoSettings.h"

#include <cstdint>
#include <optional>
#include <span>

namespace FFmpegBridge {

enum class UnitRole : uint8_t {
    ParameterSet, // belongs to the next picture, as do headers
    Header,       // delimiters and messages
    FirstSlice,   // of a picture, or of a field
    Other,        // goes on with the picture before
};

struct StreamUnit {
    UnitRole role;
    std::span<const uint8_t> bytes; // with its start code, up to the next
};

class FFMPEG_BRIDGE_API StreamUnits {
public:
    // What stands before the first start code is left out.
    StreamUnits(VideoCodec codec, std::span<const uint8_t> stream);

    std::optional<StreamUnit> Next();

private:
    VideoCodec mCodec;
    std::span<const uint8_t> mRest; // begins with a start code
};

} // namespace FFmpegBridge
