#pragma once

#include <cstdint>

namespace quonmediatypes {

enum class AudioChannelLabel : int32_t {
    Mono,
    Left,
    Right,
    Center,
    LowFrequency,
    LeftSurround,
    RightSurround,
};

// Where the sound of a channel comes from.
struct AudioChannelDescription {
    AudioChannelLabel label = AudioChannelLabel::Mono;

    friend bool operator==(const AudioChannelDescription&,
                           const AudioChannelDescription&) = default;
};

} // namespace quonmediatypes
