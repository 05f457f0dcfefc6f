#pragma once

#include <FFmpegBridge/VideoSettings.h>
#include <Wendrix/Encoder.h>

// Prints how fast a vendor's hardware encoder is at 1920 x 1080 beside libx264 or libx265 alone.
// Both read pictures in memory, code them in a thread that begins with the film, and write a file.
// `speed` is what the hardware has. The machine is installed, and the session has started.
void CompareEncoder(Wendrix::CodecVendor vendor, Wendrix::HwAccCodecType codec,
                    FFmpegBridge::EncoderSpeed speed);
