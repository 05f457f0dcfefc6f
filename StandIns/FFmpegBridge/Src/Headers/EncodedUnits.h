// What an encoder has written, cut into its units.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

#include <span>
#include <vector>

namespace FFmpegBridge {

// Without start codes, and without the zeros that may stand before them.
std::vector<std::span<const uint8_t>> SplitEncoded(std::span<const uint8_t> stream);

bool IsParameterSet(VideoCodec codec, std::span<const uint8_t> unit);
// Of H.264: a message that only names the encoder and its settings.
bool IsGreeting(std::span<const uint8_t> unit);

} // namespace FFmpegBridge
