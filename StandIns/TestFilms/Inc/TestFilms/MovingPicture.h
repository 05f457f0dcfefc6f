// A film to test with, of any length: every picture differs from its mirrored, turned and swapped
// self, and shows its number.
#pragma once

#include <FFmpegBridge/VideoSettings.h>

namespace TestFilms {

struct FilmSettings {
    FFmpegBridge::PictureFormat format =
        FFmpegBridge::kI420; // any layout of Y'CbCr, in video range
    int width = 0;
    int height = 0;
    // The later field has moved on by half a step.
    FFmpegBridge::FieldOrder fieldOrder = FFmpegBridge::FieldOrder::Progressive;
    // Noise over the whole picture, which differs each time, in steps of 8 bits. It makes streams
    // large: encoders can't foresee it.
    int noise = 0;
};

// The number is kept in 16 bits.
FFmpegBridge::Picture DrawMovingPicture(const FilmSettings& film, int number);

// The number back from the picture, also when that was coded, scaled (the whole of it, by any
// factor that leaves 32 columns), or brought to another layout of Y'CbCr.
int ReadPictureNumber(const FFmpegBridge::PictureView& picture);

} // namespace TestFilms
