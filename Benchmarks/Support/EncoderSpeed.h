#pragma once

#include <FFmpegBridge/VideoSettings.h>
#include <Wendrix/Encoder.h>

struct EncoderFilm {
    int width = 1920;
    int height = 1080;
    int bPictures = 0; // that the hardware makes between two others
    int pictures = 12;
};

// Prints how fast a vendor's hardware encoder is beside libx264 or libx265 alone. Both read
// pictures in memory, code them in a thread that begins with the film, and write a file. `speed` is
// what the hardware has. The machine is installed, and the session has started.
void CompareEncoder(Wendrix::CodecVendor vendor, Wendrix::HwAccCodecType codec,
                    FFmpegBridge::EncoderSpeed speed, const EncoderFilm& film = {});
