#pragma once

#include <FFmpegBridge/VideoSettings.h>
#include <Wendrix/CodecTypes.h>

// Prints how fast a vendor's hardware decoder is at 1920 x 1080 and 15 Mbit/s, twelve samples a
// run, beside libavcodec alone with the same threads, which keeps its pictures where they are. The
// machine is installed, and the session has started.
void CompareDecoder(Wendrix::CodecVendor vendor, FFmpegBridge::VideoCodec codec, int bits = 8);
