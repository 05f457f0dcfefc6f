// A film to test with, of any length: every picture differs from its mirrored, turned and swapped
// self, and shows its number.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

namespace FFmpegBridge {

struct FilmSettings {
    PictureFormat format = kI420; // any layout of Y'CbCr, in video range
    int width = 0;
    int height = 0;
    FieldOrder fieldOrder = FieldOrder::Progressive; // the later field has moved on by half a step
    // Noise over the whole picture, which differs each time, in steps of 8 bits. It makes streams
    // large: encoders can't foresee it.
    int noise = 0;
};

// The number is kept in 16 bits.
FFMPEG_BRIDGE_API Picture DrawMovingPicture(const FilmSettings& film, int number);

// The number back from the picture, also when that was coded, scaled (the whole of it, by any
// factor that leaves 32 columns), or brought to another layout of Y'CbCr.
FFMPEG_BRIDGE_API int ReadPictureNumber(const PictureView& picture);

} // namespace FFmpegBridge
