// Cuts H.264 and HEVC with start codes into its units, for those who get several pictures at once.
#pragma once

#include "FFmpegBridge/Export.h"
#include "FFmpegBridge/VideoSettings.h"

#include <compare>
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

// A set replaces the one before it with the same type and number. In this order each stands behind
// those that it refers to.
struct SetPlace {
    int type = 0; // the standard's number
    uint32_t number = 0;

    friend constexpr auto operator<=>(const SetPlace&, const SetPlace&) = default;
};

struct StreamUnit {
    UnitRole role;
    std::span<const uint8_t> bytes; // with its start code, up to the next
    std::optional<SetPlace> set;    // of parameter sets whose number streams may have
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
