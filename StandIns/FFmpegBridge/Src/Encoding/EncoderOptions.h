// The settings in libavcodec's words.
#pragma once

#include "FFmpeg/FFmpegObjects.h"
#include "FFmpegBridge/VideoSettings.h"

namespace FFmpegBridge {

// Whether every picture has to be marked as one that decoding can begin with.
bool ForcesKeyPictures(const VideoSettings& settings);

// What a picture must look like for the encoder to read it in place.
PictureFormat EncoderFormat(const VideoSettings& settings);

// A context that only needs to be opened; null when memory is short or libavcodec has no such
// encoder.
CodecContextOwner MakeEncoderContext(const VideoSettings& settings);

// After how many further pictures the first one leaves the encoder.
std::optional<int> PicturesHeldBack(const VideoSettings& settings);

} // namespace FFmpegBridge
