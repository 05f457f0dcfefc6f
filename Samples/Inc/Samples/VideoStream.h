#pragma once

#include "Samples/Kind.h"

#include <FFmpegBridge/VideoSettings.h>

namespace Samples {

// The film as H.264 or HEVC: samples with start codes in decoding order, the parameter sets as
// codec parameters. Size, colours and quality are the film's. Throws with the reason.
Stream EncodeVideo(const std::vector<Picture>& film, FFmpegBridge::VideoSettings settings);

} // namespace Samples
